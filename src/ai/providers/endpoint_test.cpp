/*
 * Runs `as_asked` on models with hand-written protocols and addresses and compares what comes out.
 * One test covers the move to chat completions, the other the switches that go with it.
 */
#include "ai/providers/endpoint.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(Endpoint, SpeaksWhatAServiceOffersBesideItsOwnProtocol) {
  struct Case {
    std::string_view api, base_url, sent_api, sent_to;
  };
  // The gateway row has Mistral's protocol on another host and must stay as it is; the last row
  // has a known host whose protocol isn't swapped.
  const Case cases[] = {
      {"google-generative-ai", "https://generativelanguage.googleapis.com/v1beta", "openai-completions",
       "https://generativelanguage.googleapis.com/v1beta/openai"},
      {"mistral-conversations", "https://api.mistral.ai", "openai-completions", "https://api.mistral.ai/v1"},
      {"mistral-conversations", "https://gateway/mistral", "mistral-conversations",
       "https://gateway/mistral"},
      {"anthropic-messages", "https://api.anthropic.com", "anthropic-messages", "https://api.anthropic.com"},
  };
  for (const auto& [api, base_url, sent_api, sent_to] : cases) {
    const Model model = as_asked({.api = std::string(api), .base_url = std::string(base_url)});
    EXPECT_EQ(model.api, sent_api);
    EXPECT_EQ(model.base_url, sent_to);
  }
}

TEST(Endpoint, KeepsWhatAPersonHasSet) {
  OpenaiCompletionsCompat own;
  own.supports_usage_in_streaming = true;
  const Model model =
      as_asked({.api = "openai-completions", .base_url = "https://api.mistral.ai/v1", .compat = own});
  const auto& compat = compat_of<OpenaiCompletionsCompat>(model);
  // Mistral's default for this one is false, so true shows that the set value won; the next was
  // unset and got filled in.
  EXPECT_EQ(compat.supports_usage_in_streaming, true);
  EXPECT_EQ(compat.requires_assistant_after_tool_result, true);
}

}  // namespace
}  // namespace corvid
