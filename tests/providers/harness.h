// A provider and a scripted server that it talks to.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ai/providers/endpoint.h"
#include "ai/providers/http_provider.h"
#include "support/model_script.h"

namespace corvid::test {

// Lets provider tests talk to a scripted server without a whole harness around them. A test takes
// a protocol from this list, makes a model for it with model_at(), and gives that to ask() with
// messages from user_says(); what comes back is the provider's stream of events, from which the
// final message can be taken.
inline constexpr std::string_view all_apis[] = {model_api::anthropic_messages, model_api::openai_completions,
                                                model_api::openai_responses};

// Only the protocol and the address vary, so a difference between two results comes from the
// protocol.
inline Model model_at(std::string_view api, const std::string& url) {
  return {.id = "a-model",
          .api = std::string(api),
          .provider = "a-service",
          .base_url = url,
          .reasoning = true,
          .input = {InputModality::text, InputModality::image},
          .cost = {.rates = {.input = 3, .output = 15, .cache_read = 0.3, .cache_write = 3.75}},
          .context_window = 200'000,
          .max_tokens = 64'000};
}

inline AssistantEventStream ask(const Model& model, const ProviderContext& context,
                                StreamOptions options = {}) {
  // Fills in a key only where the caller gave none.
  if (!options.api_key) options.api_key = "a-key";
  // The stream may outlive the provider.
  return new_http_provider(model.api, {.name = model.provider, .models = {model}})
      ->stream(model, context, options);
}

inline SharedMessage user_says(std::string_view text) {
  return std::make_shared<const AgentMessage>(UserMessage{.content = SharedText(text)});
}

}  // namespace corvid::test
