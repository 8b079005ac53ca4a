#include "ai/providers/anthropic/provider.h"

#include <set>

#include "ai/providers/anthropic/request.h"
#include "ai/providers/anthropic/stream.h"
#include "ai/providers/send.h"
#include "base/guarded.h"

namespace corvid::anthropic {
namespace {

using enum ThoughtsOutOfPlace;

// Conversations with thoughts that a model has refused, by its address and id, until the program ends.
using Conversation = std::tuple<std::string, std::string, std::string>;
Guarded<std::set<Conversation>>& changed_conversations() {
  static Guarded<std::set<Conversation>> conversations;
  return conversations;
}

bool refuses_thoughts(const SendError& refusal) {
  return refusal.status == 400 && refusal.message.contains("bound to a different conversation");
}

}  // namespace

AssistantEventStream stream(const HttpProviderSettings& settings, const Model& model,
                            const ProviderContext& context, const StreamOptions& options) {
  auto diagnostics = Diagnostics::begin();
  const Conversation conversation(model.base_url, model.id, options.cache_key.value_or(""));
  const bool changed =
      changed_conversations().with([&](const auto& known) { return known.contains(conversation); });
  auto write = [model, context, options, key = options.api_key ? options.api_key : settings.api_key](
                   Diagnostics* diagnostics, ThoughtsOutOfPlace thoughts) {
    const FigureTimer building(diagnostics, Diagnostics::params_build_ns);
    return make_request(model, context, options, key, diagnostics, thoughts);
  };
  auto request = write(diagnostics.get(), changed ? left_out : refused);
  SendOptions send = send_options(options);
  send.names_lost_body = true;

  auto receive = [=, request = std::move(request), write = std::move(write),
                  diagnostics = std::move(diagnostics)](AssistantEventSender& sender) {
    const FigureTimer total(diagnostics.get(), Diagnostics::total_ns);
    Reply reply(sender, model, model.api);
    if (!request) return reply.fail(request.error());
    reply.hide_credentials_of(request->headers);

    FigureTimer waiting(diagnostics.get(), Diagnostics::http_wait_ns);
    auto response = send_with_retry(*request, send, sender.token());
    if (!response && !changed && refuses_thoughts(response.error()))
      if (const auto other = write(diagnostics.get(), left_out)) {
        response = send_with_retry(*other, send, sender.token());
        if (response) changed_conversations().with([&](auto& known) { known.insert(conversation); });
      }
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
