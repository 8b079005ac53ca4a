#include "core/agent/session_model.h"

#include "ai/providers/http_provider.h"
#include "base/time.h"
#include "core/json_file.h"
#include "core/settings/settings.h"

namespace corvid {
namespace {

// Only what the user has written into models.json counts so far, with keys as they stand there.
std::optional<Json> provider_entry(const AgentPaths& paths, std::string_view provider) {
  const auto document = read_json_object_file(models_json_path(paths));
  const Json* providers = document ? find_member(*document, "providers") : nullptr;
  const Json* entry = providers ? find_member(*providers, provider) : nullptr;
  return entry ? std::optional(*entry) : std::nullopt;
}

std::string text_of(const Json& json, std::string_view key, std::string_view otherwise) {
  return std::string(string_member(json, key).value_or(otherwise));
}

uint64_t number_of(const Json& json, std::string_view key) {
  const Json* value = find_member(json, key);
  return value && value->is_int64() && value->get_int64() > 0 ? value->get_int64() : 0;
}

class SessionProvider final : public ModelProvider {
 public:
  SessionProvider(const AgentPaths& paths, std::string name) : paths_(paths), name_(std::move(name)) {}

  const std::string& name() const override { return name_; }
  const std::vector<Model>& models() const override { return no_models_; }

  AssistantEventStream stream(const Model& model, const ProviderContext& context,
                              const StreamOptions& options) override {
    const auto client = new_http_provider(model.api, {.name = name_});
    if (!client) return refuse(model, options);
    StreamOptions with_key = options;
    if (const auto entry = provider_entry(paths_, name_))
      if (const auto key = string_member(*entry, "apiKey")) with_key.api_key = std::string(*key);
    return client->stream(model, context, with_key);
  }

 private:
  static AssistantEventStream refuse(const Model& model, const StreamOptions& options) {
    const std::string reason =
        fmt::format("{}/{} speaks \"{}\", which isn't supported", model.provider, model.id, model.api);
    return start_assistant_event_stream(
        "refused request", options.cancel, [model, reason](AssistantEventSender& sender) {
          sender.push_event(terminal_event(new_failed_assistant_message(
              model.api, model.provider, model.id, StopReason::error, reason, now_ms())));
        });
  }

  const AgentPaths paths_;
  const std::string name_;
  const std::vector<Model> no_models_;
};

}  // namespace

std::optional<Model> find_model(const AgentPaths& paths, std::string_view provider, std::string_view id) {
  const auto entry = provider_entry(paths, provider);
  const Json* models = entry ? find_member(*entry, "models") : nullptr;
  if (!models || !models->is_array()) return std::nullopt;
  for (const Json& model : models->get_array()) {
    if (string_member(model, "id") != id) continue;
    return Model{.id = std::string(id),
                 .name = text_of(model, "name", id),
                 .api = text_of(model, "api", text_of(*entry, "api", "")),
                 .provider = std::string(provider),
                 .base_url = text_of(model, "baseUrl", text_of(*entry, "baseUrl", "")),
                 .input = {InputModality::text},
                 .context_window = number_of(model, "contextWindow"),
                 .max_tokens = number_of(model, "maxTokens")};
  }
  return std::nullopt;
}

std::optional<Model> find_default_model(const AgentPaths& paths) {
  const Settings settings = load_settings(paths);
  if (!settings.default_provider || !settings.default_model) return std::nullopt;
  return find_model(paths, *settings.default_provider, *settings.default_model);
}

std::shared_ptr<ModelProvider> new_session_provider(const AgentPaths& paths, std::string name) {
  return std::make_shared<SessionProvider>(paths, std::move(name));
}

}  // namespace corvid
