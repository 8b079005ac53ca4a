#include "ai/providers/http_provider.h"

#include <algorithm>

#include "ai/providers/anthropic/provider.h"
#include "ai/providers/openai/completions.h"
#include "ai/providers/openai/responses.h"

namespace corvid {
namespace {

struct Protocol {
  std::string_view api;
  AssistantEventStream (*stream)(const HttpProviderSettings& settings, const Model& model,
                                 const ProviderContext& context, const StreamOptions& options);
};

constexpr Protocol protocols[] = {
    {model_api::anthropic_messages, anthropic::stream},
    {model_api::openai_completions, openai::stream_completions},
    {model_api::openai_responses, openai::stream_responses},
};

class HttpProvider final : public ModelProvider {
 public:
  HttpProvider(const Protocol& protocol, HttpProviderSettings settings)
      : protocol_(protocol), settings_(std::move(settings)) {}

  const std::string& name() const override { return settings_.name; }
  const std::vector<Model>& models() const override { return settings_.models; }
  AssistantEventStream stream(const Model& model, const ProviderContext& context,
                              const StreamOptions& options) override {
    return protocol_.stream(settings_, model, context, options);
  }

 private:
  const Protocol& protocol_;
  const HttpProviderSettings settings_;
};

}  // namespace

bool speaks_protocol(std::string_view api) {
  return std::ranges::find(protocols, api, &Protocol::api) != std::end(protocols);
}

std::unique_ptr<ModelProvider> new_http_provider(std::string_view api, HttpProviderSettings settings) {
  const auto protocol = std::ranges::find(protocols, api, &Protocol::api);
  if (protocol == std::end(protocols)) return nullptr;
  return std::make_unique<HttpProvider>(*protocol, std::move(settings));
}

}  // namespace corvid
