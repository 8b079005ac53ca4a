// Wherever a run is cut off, the services accept what it leaves behind.
#include <gmock/gmock.h>

#include "agent/conversation_fixture.h"
#include "harness/create.h"
#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "os/full_disk.h"
#include "os/temporary_folder.h"
#include "providers/harness.h"

namespace corvid::test {
namespace {

/// A conversation in a file, with a model that thinks and calls tools.
class Conversation {
  // Members are built in the order they stand in: `file` needs the folder, and the server needs
  // the script. The harness comes last and so goes first, while all that it uses is still there.
  const TemporaryFolder folder_;
  const std::string api_;

 public:
  explicit Conversation(std::string_view api) : api_(api) { open(); }

  const std::string file = create_session_file(folder_.path(), {.cwd = "/w", .id = "s"}).value();
  const ModelScript script;
  // The harness calls this through `this`, so a test can replace it at any time without opening
  // again. It starts as a function that does nothing, because calling an empty one would throw.
  std::function<void(const AgentEvent&)> on_event = [](const AgentEvent&) {};
  HarnessHandle& harness() { return *harness_; }

  /// As after the start of the program.
  void open() {
    // The old harness must go before the session is opened again; the assignment alone would make
    // the new one first, with both on the same file.
    harness_.reset();
    harness_ =
        create_agent_harness({.session = open_durable_session_store(folder_.path(), "s").value(),
                              .settings = settings_for(api_),
                              .sinks = {.events = [this](const AgentEvent& event) { on_event(event); }}})
            .value();
  }

  void run() { (void)harness_->prompt("Look around."); }

  /// Asks a model of each protocol to go on.
  void expect_accepted() {
    // Events of the prompts below must neither strike nor be counted.
    on_event = [](const AgentEvent&) {};
    script.set_last_answer(ModelReply{{Think{"Well."}, Say{"Yes."}}});
    for (const std::string_view api : all_apis) {
      // The conversation stays the same while the protocol changes, so what the cut left behind is
      // sent in the form of each of the three.
      ASSERT_TRUE(harness_->change_settings([&](auto& settings) { settings = settings_for(api); }));
      const auto outcome = harness_->prompt("Go on.");
      ASSERT_TRUE(outcome) << outcome.error().message;
      EXPECT_EQ(outcome->end, RunEnd::completed) << api << ": " << outcome->error->message;
    }
  }

 private:
  // Retries are off so that a cut run ends there instead of being asked anew.
  HarnessSettings settings_for(std::string_view api) {
    const Model model = model_at(api, server_.url(""));
    return {.model = model,
            .thinking_level = ThinkingLevel::low,
            .providers = {new_http_provider(api, {.name = model.provider, .api_key = "a-key"})},
            .tools = {std::make_shared<EchoTool>()},
            .retry = {.enabled = false}};
  }

  const ModelServer server_{script};
  std::optional<HarnessHandle> harness_;
};

// The arguments of the first call come in two pieces, `{"a":` and `1}`, so that a cut can fall
// between them.
const ModelReply looks{
    {Think{"Let me see."}, Say{"I look"}, Call{"echo", R"({"a":)"}, More{"1}"}, Call{"echo", "{}"}}};
const ModelReply tells{{Think{"So."}, Say{"Nothing here."}}};

/// Runs anew for each event, and lets `cut` strike there.
void cut_at_each_event(const std::function<void(Conversation&)>& cut,
                       const std::function<void(Conversation&)>& go_on) {
  // Starts at 1 so that there is a first round, then grows to the most events seen in a run. The
  // loop ends when no run has brought an event beyond the last strike.
  size_t events = 1;
  for (size_t strike = 0; strike < events; ++strike) {
    SCOPED_TRACE(strike);
    // Strikes 0, 1 and 2 take the three protocols in turn, and strike 3 the first again.
    Conversation conversation(all_apis[strike % std::size(all_apis)]);
    for (const ModelReply& reply : {looks, tells}) conversation.script.add(reply);
    size_t event = 0;
    conversation.on_event = [&](const AgentEvent&) {
      if (event++ == strike) cut(conversation);
      events = std::max(events, event);
    };
    conversation.run();
    go_on(conversation);
  }
  // Without this, a run that brings hardly any events would end the loop early and pass.
  EXPECT_GT(events, 30u);
}

// What is in the file at that moment is all that is left.
TEST(CutOff, ByTheEndOfTheProgram) {
  std::string left;
  cut_at_each_event([&](Conversation& conversation) { left = read_file(conversation.file).value(); },
                    [&](Conversation& conversation) {
                      // The run went on to its end after the copy was taken. Putting the copy back
                      // undoes what was written since, and open() then reads it as a new start
                      // would.
                      write_file(conversation.file, left).value();
                      conversation.open();
                      conversation.expect_accepted();
                    });
}

TEST(CutOff, ByAPerson) {
  cut_at_each_event([](Conversation& conversation) { (void)conversation.harness().abort(); },
                    [](Conversation& conversation) { conversation.expect_accepted(); });
}

TEST(CutOff, ByAFullDisk) {
  // Lives outside the callbacks because it is set at the strike and has to last for the rest of
  // the run; it is lifted before the conversation goes on.
  std::optional<FullDisk> full;
  cut_at_each_event(
      [&](Conversation& conversation) { full.emplace(read_file(conversation.file).value().size()); },
      [&](Conversation& conversation) {
        full.reset();
        conversation.expect_accepted();
      });
}

TEST(CutOff, ByABrokenStream) {
  for (const std::string_view api : all_apis)
    for (size_t end = 0; end <= looks.parts.size(); ++end) {
      SCOPED_TRACE(fmt::format("{} {}", api, end));
      Conversation conversation(api);
      ModelReply reply = looks;
      // The cut goes before the part of that number: 0 cuts before anything is said, and 5, the
      // number of parts, after the last one.
      reply.parts.insert(reply.parts.begin() + static_cast<ptrdiff_t>(end), Cut{});
      conversation.script.add(reply);
      conversation.run();
      conversation.expect_accepted();
    }
}

// Some services report a complete call when their limit has cut it off.
TEST(CutOff, ArgumentsOfAToolCall) {
  for (const std::string_view api : all_apis) {
    // The reply claims `tool_use` although the first arguments, `{"a":"b`, lack their end. The
    // second call has none at all, which counts as whole and equals empty arguments.
    const ModelServer server(
        ModelScript({ModelReply{{Call{"echo", R"({"a":"b)"}, Call{"echo", ""}}, "tool_use"}}));
    const auto reply = ask(model_at(api, server.url("")), {.messages = {user_says("Go.")}}).final_message();
    const auto calls = collect_tool_calls(reply->content);
    ASSERT_EQ(calls.size(), 2u);
    EXPECT_FALSE(calls[0].arguments.whole()) << api;
    EXPECT_TRUE(calls[1].arguments.whole()) << api;
    EXPECT_EQ(calls[1].arguments, ToolArguments()) << api;
  }
}

}  // namespace
}  // namespace corvid::test
