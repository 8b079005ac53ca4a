// What it costs to receive a long reply, beside curl, which only reads the bytes.
#include "ai/providers/http_provider.h"
#include "bench/scripted_model.h"

namespace corvid::bench {
namespace {

// The server must know its reply before the request goes out, so say_next() comes first. The
// figure covers making the provider, sending the request and taking in every event.
double receive(const ScriptedModel& server, const Protocol& protocol, const Json& part) {
  server.say_next(part);
  const Model model{
      .id = "m", .api = std::string(protocol.api), .base_url = server.url(), .max_tokens = 1000};
  const double before = own_cpu_milliseconds();
  auto stream = new_http_provider(model.api, {.api_key = "k"})->stream(model, {}, {});
  // Reads until no event is left, so the whole reply is counted. An error event throws, since a
  // reply that broke off would look cheap.
  while (const auto event = stream.next_event())
    if (event->kind == AssistantEventKind::error) throw std::runtime_error(*event->message->error_message);
  return own_cpu_milliseconds() - before;
}

Figures measure_text(const Protocol& protocol) {
  const ScriptedModel server;
  // Built once and used by both sides, so making the text isn't part of any figure and both
  // receive the same pieces.
  const Json text = text_of_pieces(100'000);
  return {.ours = median(3, [&] { return receive(server, protocol, text); }),
          .peer = median(3, [&] { return receive_with_curl(server, protocol, text); })};
}

// This row and the next two differ only in the protocol. `measure` is a plain function pointer, so
// the lambda can't capture and names the protocol itself.
const Registration anthropic_reply({
    .name = "reply-anthropic",
    .work = "receiving 100,000 pieces of text by Anthropic Messages",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 2},
    .measure = [] { return measure_text(anthropic); },
});

const Registration completions_reply({
    .name = "reply-completions",
    .work = "receiving 100,000 pieces of text by chat completions",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 2},
    .measure = [] { return measure_text(completions); },
});

const Registration responses_reply({
    .name = "reply-responses",
    .work = "receiving 100,000 pieces of text by Responses",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 2},
    .measure = [] { return measure_text(responses); },
});

// The peer is the program itself with half the work. Time that grows with the length gives a ratio
// near 2, while time that grows with its square would give 4, so 2.5 tells the two apart.
const Registration growth({
    .name = "reply-growth",
    .work = "receiving 400,000 pieces of text",
    .unit = "ms of CPU",
    .peer = "half as many",
    .aim = {Aim::Kind::at_most_times_peer, 2.5},
    .measure =
        [] {
          const ScriptedModel server;
          // The text is made outside the measured part, and both lengths use the same server and
          // protocol.
          const auto measure = [&](size_t count) {
            const Json text = text_of_pieces(count);
            return median(3, [&] { return receive(server, anthropic, text); });
          };
          return Figures{.ours = measure(400'000), .peer = measure(200'000)};
        },
});

// There's no peer, so the limit is a fixed 5,000 ms. Going through all that has arrived again with
// each piece would be very costly here, as there are about 250,000 pieces.
const Registration arguments({
    .name = "reply-arguments",
    .work = "receiving a tool argument of 1 MB in pieces of 4 bytes",
    .unit = "ms of CPU",
    .aim = {Aim::Kind::at_most, 5000},
    .measure =
        [] {
          const ScriptedModel server;
          // Doubled braces stand for single ones in the format, so this is an object with one long
          // string: 1,000,011 bytes, or 250,003 pieces of at most 4.
          const std::string text = fmt::format(R"({{"text":"{}"}})", std::string(1'000'000, 'x'));
          const Json call{{"call", "write"}, {"arguments", text}, {"piece", 4}};
          return Figures{.ours = median(3, [&] { return receive(server, anthropic, call); })};
        },
});

}  // namespace
}  // namespace corvid::bench
