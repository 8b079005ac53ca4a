/*
 * Puts one question to a model and returns the text of its answer with the usage. The provider is
 * settled first, which may change the model; headers, token limit and key are then taken from the
 * model as it stands. The answer comes as a stream but is waited for to its end, and errors are
 * reworded on their way to the caller.
 */
#include "core/models/one_shot.h"

#include "ai/http_failure.h"
#include "ai/providers/endpoint.h"
#include "ai/providers/http_provider.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "core/models/registry.h"
#include "http/url.h"
#include "http/wire.h"

namespace corvid {
namespace {

// Changes `model` in place, also its api when the first lookup finds no provider. Call it before
// anything else reads the model, or headers and request would describe different ones.
std::unique_ptr<ModelProvider> provider_of(Model& model) {
  model = as_asked(std::move(model));
  if (auto provider = new_http_provider(model.api, {.name = model.provider})) return provider;
  // Most services understand chat completions beside their own protocol.
  model.api = model_api::openai_completions;
  return new_http_provider(model.api, {.name = model.provider});
}

// One service wants to know which requests belong together. Ours stand alone.
http::Headers own_headers(const Model& model) {
  const std::string provider = to_lower_ascii(trim(model.provider));
  const auto url = http::parse_url(model.base_url);
  const bool wanted = provider == "opencode" || provider == "opencode-go" ||
                      (url && (url->host == "opencode.ai" || url->host.ends_with(".opencode.ai")));
  return wanted ? http::Headers{{"x-opencode-session", random_uuid()}} : http::Headers();
}

// Providers word their errors for the log of an agent's run.
std::string reword(std::string_view error) {
  constexpr std::pair<std::string_view, const char*> causes[] = {
      {"http error: http transport error: ", "request failed"},
      {"failed to encode request: ", "request failed"},
      {"failed to serialize request body: ", "request failed"},
      {"sse error: error reading sse body: ", "stream failed"},
  };
  // The prefixes go first, since they tell at which stage the request broke. What is neither one
  // of them nor an HTTP failure is passed on as it is.
  for (const auto& [prefix, what] : causes)
    if (skip_prefix(error, prefix)) return fmt::format("{}: {}", what, error);
  const auto failure = read_http_failure(error);
  if (!failure) return std::string(error);
  return fmt::format("provider HTTP {} {}: {}", failure->status, http::status_reason(failure->status),
                     first_chars(failure->reason, 2000));
}

}  // namespace

Result<OneShotAnswer> ask_model(const AgentPaths& paths, Model model, const OneShotQuestion& question,
                                const CancelToken& cancel) {
  constexpr uint64_t room_for_thinking = 2048;
  const std::unique_ptr<ModelProvider> provider = provider_of(model);
  // Thinking gets room on top of the answer's limit: with 500 tokens asked for, a reasoning model
  // gets 2548 and another one 500.
  StreamOptions options{.headers = own_headers(model),
                        .max_tokens = question.max_tokens + (model.reasoning ? room_for_thinking : 0),
                        .cancel = cancel,
                        .cache_retention = CacheRetention::none,
                        .asked_by_program = true};
  // Having no key is no failure here. The request goes out without one, and the service decides.
  if (auto key = model_api_key(paths, model, cancel)) use_api_key(options, *std::move(key));
  const UserMessage message{.content = SharedText(question.text), .timestamp = now_ms()};
  AssistantEventStream stream =
      provider->stream(model,
                       {.system_prompt = SharedText(question.system_prompt),
                        .messages = {std::make_shared<const AgentMessage>(message)}},
                       options);
  const auto reply = stream.final_message();
  if (!reply) return fail("{}", unfinished_stream_error);
  // Looked at before the error, so that a cancelled question is reported as cancelled and not as a
  // failure of the model.
  if (reply->stop_reason == StopReason::aborted) return fail_cancelled();
  if (reply->stop_reason == StopReason::error)
    return fail("{}", reword(reply->error_message.value_or("The model gave no answer")));
  return OneShotAnswer{join_text_parts(reply->content, ""), reply->usage};
}

}  // namespace corvid
