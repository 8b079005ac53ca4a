/*
 * Puts one question to a model and waits for the complete reply. The model comes by value because
 * choosing a provider may change its protocol, and the stream has to be opened with that same
 * changed copy. The end of the stream is then sorted into text with usage, a cancellation or an
 * error.
 */
#include "core/one_shot.h"

#include "ai/providers/http_provider.h"
#include "base/time.h"
#include "core/models/registry.h"

namespace corvid {
namespace {

// Where no provider knows the model's own protocol, `model.api` is rewritten along with the
// choice, so that the model and the provider agree on it.
std::unique_ptr<ModelProvider> provider_of(Model& model) {
  if (auto provider = new_http_provider(model.api, {.name = model.provider})) return provider;
  // Most services understand chat completions beside their own protocol.
  model.api = model_api::openai_completions;
  return new_http_provider(model.api, {.name = model.provider});
}

}  // namespace

Result<OneShotAnswer> ask_model(const AgentPaths& paths, Model model, const OneShotQuestion& question,
                                const CancelToken& cancel) {
  // Thinking would otherwise use up the room for the answer: with `max_tokens` 500, a reasoning
  // model is granted 2548 and any other 500.
  constexpr uint64_t room_for_thinking = 2048;
  const std::unique_ptr<ModelProvider> provider = provider_of(model);
  const UserMessage message{.content = SharedText(question.text), .timestamp = now_ms()};
  AssistantEventStream stream =
      provider->stream(model,
                       {.system_prompt = SharedText(question.system_prompt),
                        .messages = {std::make_shared<const AgentMessage>(message)}},
                       {.max_tokens = question.max_tokens + (model.reasoning ? room_for_thinking : 0),
                        .api_key = model_api_key(paths, model.provider, model.id),
                        .cancel = cancel,
                        .cache_retention = CacheRetention::none});
  const auto reply = stream.final_message();
  if (!reply) return fail("{}", unfinished_stream_error);
  // A reply can exist and still have ended badly, so its stop reason is looked at before its text
  // counts as an answer.
  if (reply->stop_reason == StopReason::aborted) return fail_cancelled();
  if (reply->stop_reason == StopReason::error)
    return fail("{}", reply->error_message.value_or("The model gave no answer"));
  return OneShotAnswer{join_text_parts(reply->content, ""), reply->usage};
}

}  // namespace corvid
