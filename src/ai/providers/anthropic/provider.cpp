#include "ai/providers/anthropic/provider.h"

#include "ai/providers/anthropic/request.h"
#include "ai/providers/anthropic/stream.h"
#include "ai/providers/send.h"

namespace corvid::anthropic {

AssistantEventStream stream(const HttpProviderSettings& settings, const Model& model,
                            const ProviderContext& context, const StreamOptions& options) {
  auto diagnostics = Diagnostics::begin();
  FigureTimer building(diagnostics.get(), Diagnostics::params_build_ns);
  auto request = make_request(model, context, options, options.api_key ? options.api_key : settings.api_key,
                              diagnostics.get());
  building.stop();

  auto receive = [request = std::move(request), model, max_retries = options.max_retries.value_or(0),
                  advice = options.refusal_advice,
                  diagnostics = std::move(diagnostics)](AssistantEventSender& sender) {
    const FigureTimer total(diagnostics.get(), Diagnostics::total_ns);
    Reply reply(sender, model, model.api);
    if (!request) return reply.fail(request.error());
    reply.hide_credentials_of(request->headers);

    FigureTimer waiting(diagnostics.get(), Diagnostics::http_wait_ns);
    auto response = send_with_retry(
        *request, {.max_retries = max_retries, .names_lost_body = true, .refusal_advice = advice},
        sender.token());
    waiting.stop();
    if (!response && response.error().kind == ErrorKind::invalid)
      return reply.fail({"failed to serialize request body: " + response.error().message});
    if (!response) return reply.fail(response.error(), response.error().asked_wait);
    if (streaming_disabled()) return read_whole(reply, *response);
    SseReader events(*std::move(response), reply, sender.token());
    read_stream(reply, model.cost, events, diagnostics.get());
  };
  return start_assistant_event_stream("anthropic reply", options.cancel, std::move(receive));
}

}  // namespace corvid::anthropic
