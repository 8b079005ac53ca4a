#include <atomic>

#include "base/ids.h"
#include "base/queue.h"
#include "base/text.h"
#include "core/json_child.h"
#include "core/models/credentials.h"
#include "core/settings/settings.h"
#include "core/sign_in/flows.h"

extern "C" const char corvid_sign_in_helper[], corvid_sign_in_helper_end[];

namespace corvid {
namespace {

// By which some providers know this computer again. Made when it is first needed.
std::string device_id(const AgentPaths& paths) {
  std::string id;
  (void)change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    if (!settings.contains("deviceId")) settings["deviceId"] = random_uuid();
    id = trim(string_member(settings, "deviceId").value_or(""));
    return {};
  });
  return id;
}

// The helper does what the engine does, so it gets what the engine gets, but for the way in to this server.
Environment helper_environment(const AgentPaths& paths) {
  Environment environment = current_environment();
  environment.erase("NIMBO_WEB_PASSWORD");
  if (const std::string id = device_id(paths); !id.empty()) environment["CORVID_DEVICE_ID"] = id;
  return environment;
}

Result<> save_account(const AgentPaths& paths, const std::string& provider, const Json& event) {
  const Json* credential = find_member(event, "credential");
  if (!credential || !credential->is_object()) return fail("The OAuth provider returned no credential");
  JsonObject account = credential->get_object();
  account["type"] = "oauth";
  return save_credential(paths, provider, std::move(account));
}

class Helper {
 public:
  Helper(const SignInContext& context, const std::string& provider)
      : context_(context), provider_(provider) {}

  Result<> run(const TellSignInEvent& tell, const CancelToken& cancel) {
    TRY(start());
    while (const auto event = events_->pop(cancel)) {
      const std::string_view type = string_member(*event, "type").value_or("");
      if (type == "success") return save_account(context_.paths, provider_, *event);
      if (type == "error") return fail("{}", string_member(*event, "message").value_or(""));
      if (!tell(with_question(*event))) return fail(ErrorKind::cancelled, "");
    }
    if (cancel.cancelled()) return fail(ErrorKind::cancelled, "");
    return fail("OAuth login ended unexpectedly");
  }

 private:
  Result<> start() {
    const std::string script(corvid_sign_in_helper, corvid_sign_in_helper_end);
    auto child = JsonChild::start(
        {.program = context_.helper->node,
         .arguments = {"--input-type=module", "-e", script, provider_},
         .directory = context_.helper->package,
         .environment = helper_environment(context_.paths)},
        {.on_message = [events = events_](Json message, size_t) { events->push(std::move(message)); },
         .on_end = [events = events_](const Result<int>&) { events->close(); },
         .longest_line = 1 << 20,
         .on_long_line = [events = events_] { events->close(); }});
    if (!child) return fail("Could not start OAuth login for {}: {}", provider_, child.error().message);
    child_ = *std::move(child);
    return {};
  }

  // Two helpers count their questions alike, so a question gets a number that no other has.
  Json with_question(Json event) {
    const std::string_view type = string_member(event, "type").value_or("");
    const auto own_token = string_member(event, "token");
    if ((type != "prompt_request" && type != "select_request") || !own_token) return event;
    static std::atomic<uint64_t> last_number = 0;
    const std::weak_ptr<JsonChild> child = child_;
    questions_.push_back(context_.questions.ask(
        fmt::format("oauth-{}-{}", provider_, ++last_number),
        [child, own_token = std::string(*own_token)](const std::string& answer) {
          const auto running = child.lock();
          return running && !running->over() && running->send({{"token", own_token}, {"code", answer}});
        }));
    event.get_object()["token"] = questions_.back()->token();
    return event;
  }

  const SignInContext& context_;
  const std::string& provider_;
  const std::shared_ptr<Queue<Json>> events_ = std::make_shared<Queue<Json>>();
  std::shared_ptr<JsonChild> child_;
  std::vector<std::unique_ptr<SignInQuestions::Question>> questions_;
};

}  // namespace

Result<> sign_in_with_helper(const SignInContext& context, const std::string& provider,
                             const TellSignInEvent& tell, const CancelToken& cancel) {
  return Helper(context, provider).run(tell, cancel);
}

}  // namespace corvid
