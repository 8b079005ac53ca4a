#include "core/agent/session_model.h"

#include "ai/providers/endpoint.h"
#include "ai/providers/faux.h"
#include "ai/providers/http_provider.h"
#include "base/guarded.h"
#include "base/time.h"
#include "core/models/registry.h"
#include "core/models/stored_lists.h"
#include "os/file.h"

namespace corvid {
namespace {

// Which version of a file was read.
using Stamp = std::pair<uint64_t, int64_t>;
Stamp stamp_of(const std::string& path) {
  const auto info = file_info(path);
  return info ? Stamp(info->size, info->modified_ms) : Stamp();
}

class SessionProvider final : public ModelProvider {
 public:
  SessionProvider(const AgentPaths& paths, std::string name) : paths_(paths), name_(std::move(name)) {}

  const std::string& name() const override { return name_; }
  const std::vector<Model>& models() const override { return no_models_; }

  AssistantEventStream stream(const Model& model, const ProviderContext& context,
                              const StreamOptions& options) override {
    if (model.api == model_api::faux) return scripted_.stream(model, context, options);
    // People change addresses as well as keys, and a new key must not go to the old server.
    const auto configured = find_today(model.id);
    if (!configured) return refuse(model, options, "isn't configured any more. Choose another model.");
    const Model today = as_asked(*configured);
    const auto client = new_http_provider(today.api, {.name = name_});
    if (!client)
      return refuse(model, options, fmt::format("speaks \"{}\", which isn't supported", today.api));
    auto key = model_api_key(paths_, today, options.cancel);
    if (!key && !takes_account_tokens(today.base_url) && is_account(load_credentials(paths_)[name_]))
      return refuse(model, options,
                    "needs a key: this login works in the external engine only. Choose another model, or add "
                    "a key in Settings › Models.");
    StreamOptions with_key = options;
    if (key) use_api_key(with_key, *std::move(key));
    return client->stream(today, context, with_key);
  }

 private:
  struct Found {
    Stamp models_json, models_store;
    std::optional<Model> model;
  };

  /// As it is configured now. The files are read again only when they have changed.
  std::optional<Model> find_today(const std::string& id) {
    Found found{stamp_of(models_json_path(paths_)), stamp_of(models_store_json_path(paths_)), {}};
    found.model = found_.with([&](const Found& before) {
      const bool holds = before.models_json == found.models_json && before.models_store == found.models_store;
      return holds && before.model && before.model->id == id ? before.model : std::nullopt;
    });
    if (found.model) return found.model;
    found.model = find_model(paths_, name_, id);
    found_.with([&](Found& before) { before = found; });
    return found.model;
  }

  static AssistantEventStream refuse(const Model& model, const StreamOptions& options,
                                     std::string_view fault) {
    const std::string reason = fmt::format("{}/{} {}", model.provider, model.id, fault);
    return start_assistant_event_stream(
        "refused request", options.cancel, [model, reason](AssistantEventSender& sender) {
          sender.push_event(terminal_event(new_failed_assistant_message(
              model.api, model.provider, model.id, StopReason::error, reason, now_ms())));
        });
  }

  const AgentPaths paths_;
  const std::string name_;
  const std::vector<Model> no_models_;
  Guarded<Found> found_;
  ScriptedProvider scripted_;  // says that it has nothing to say
};

}  // namespace

std::optional<Model> find_model(const AgentPaths& paths, std::string_view provider, std::string_view id) {
  const auto definition = resolve_model_reference(paths, provider, id);
  return definition ? std::optional(to_provider_model(*definition)) : std::nullopt;
}

std::optional<Model> find_default_model(const AgentPaths& paths) {
  const auto choice = default_model(paths);
  return choice ? find_model(paths, choice->provider, choice->id) : std::nullopt;
}

std::shared_ptr<ModelProvider> new_session_provider(const AgentPaths& paths, std::string name) {
  return std::make_shared<SessionProvider>(paths, std::move(name));
}

}  // namespace corvid
