/*
 * Writes the request while the caller waits, then leaves sending and reading to a function that
 * the event stream runs. That function owns copies of all it needs, since the caller's references
 * may be gone by then. A request that couldn't be written is therefore reported through the
 * stream, like a refusal by the service.
 */
#include "ai/providers/anthropic/provider.h"

#include "ai/providers/adaptable_request.h"
#include "ai/providers/anthropic/request.h"
#include "ai/providers/anthropic/stream.h"

namespace corvid::anthropic {

AssistantEventStream stream(const HttpProviderSettings& settings, const Model& model,
                            const ProviderContext& context, const StreamOptions& options) {
  auto diagnostics = Diagnostics::begin();
  // Kept by the request for writing it anew, with the same key each time. The bare pointer stays
  // good when the unique_ptr moves into receive, as the object itself doesn't move.
  const auto write = [key = options.api_key ? options.api_key : settings.api_key,
                      diagnostics = diagnostics.get()](const Inquiry& inquiry) {
    const FigureTimer building(diagnostics, Diagnostics::params_build_ns);
    return make_request(inquiry.model, inquiry.context, inquiry.options, key, diagnostics);
  };
  SendOptions send = send_options(options);
  send.names_lost_body = true;

  auto receive = [=, request = AdaptableRequest({model, context, options}, write, std::move(send)),
                  diagnostics = std::move(diagnostics)](AssistantEventSender& sender) mutable {
    // Begins with the sending, so the first writing of the request isn't part of the total.
    const FigureTimer total(diagnostics.get(), Diagnostics::total_ns);
    Reply reply(sender, model, model.api);
    if (!request.written()) return reply.fail(request.written().error());
    reply.hide_credentials_of(request.written()->headers);

    FigureTimer waiting(diagnostics.get(), Diagnostics::http_wait_ns);
    auto response = request.send(sender.token());
    waiting.stop();
    if (!response && response.error().kind == ErrorKind::invalid)
      return reply.fail({"failed to serialize request body: " + response.error().message});
    if (!response) return reply.fail(response.error(), response.error().asked_wait);
    if (streaming_disabled()) {
      // No SseReader gets the request on this path, so what helped is remembered here.
      request.remember_wishes();
      return read_whole(reply, *response);
    }
    SseReader events(request, *std::move(response), reply, sender.token());
    read_stream(reply, model.cost, events, diagnostics.get());
  };
  return start_assistant_event_stream("anthropic reply", options.cancel, std::move(receive));
}

}  // namespace corvid::anthropic
