// What a conversation's length costs.
#include <boost/json/monotonic_resource.hpp>
#include <boost/json/parser.hpp>

#include "base/text.h"
#include "bench/measurement.h"
#include "harness/session/durable_store.h"
#include "harness/session/entry_line.h"
#include "harness/session_file.h"
#include "os/temporary_folder.h"

namespace corvid::bench {
namespace {

ProvisionedEntry message_entry(std::string id, AgentMessage message) {
  return {std::move(id), MessageEntry{std::make_shared<const AgentMessage>(std::move(message))}};
}

// Turns of an agent at work: a question, a reply with a tool call, its result; now and then an image.
std::string conversation(size_t size) {
  SessionStorage session({});
  const std::string sentence =
      "The parser reads \"one\" line\nafter the other, and gives back what it took.\n";
  std::string prose, lines;
  while (prose.size() < 6'000) prose += sentence;
  const auto add = [&](AgentMessage message) {
    const auto entry = session.append_entry(message_entry(session.next_id(), std::move(message))).value();
    append_json(lines, session_entry_to_file_json(*entry).value());
    lines += '\n';
  };
  for (int turn = 0; lines.size() < size; ++turn) {
    const std::string call = fmt::format("call_{}", turn);
    add(UserMessage{std::string_view(prose).substr(0, 300), 1});
    add(AssistantMessage{
        .content = {ThinkingContent{std::string_view(prose).substr(0, 900)},
                    TextContent{std::string_view(prose).substr(0, 1'500)},
                    ToolCall{call, "edit",
                             Json{{"path", "src/x.cpp"}, {"old", sentence}, {"new", sentence}}}},
        .provider = "p",
        .model = "m",
        .stop_reason = StopReason::tool_use});
    add(ToolResultMessage{call, "edit", {TextContent{prose}}, Json{{"lines", {1, 2, 3, 4.5}}}});
    if (turn % 100 == 0)
      add(ToolResultMessage{call, "read", {ImageContent{std::string(200'000, 'A'), "image/png"}}});
  }
  return lines;
}

double parse_lines(const std::string& text) {
  const Stopwatch watch;
  boost::json::parser parser;
  std::vector<unsigned char> buffer(4 << 20);
  for (const auto line : split(text, '\n')) {
    if (line.empty()) continue;
    boost::json::monotonic_resource memory(buffer.data(), buffer.size());
    parser.reset(&memory);
    parser.write(line.data(), line.size());
    parser.release();
  }
  return watch.milliseconds();
}

Figures measure_opening() {
  const TemporaryFolder folder;
  const std::string lines = conversation(100 << 20);
  create_session_file(folder.path(), {.cwd = "/w", .id = "long", .lines = lines}).value();
  return {.ours = median(7,
                         [&] {
                           const Stopwatch watch;
                           const auto session = open_durable_session_store(folder.path(), "long").value();
                           return watch.milliseconds();
                         }),
          .peer = median(7, [&] { return parse_lines(lines); })};
}

const Registration opening({
    .name = "open-session",
    .work = "opening a session file of 100 MB",
    .unit = "ms",
    .peer = "the JSON library alone parsing its lines",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = measure_opening,
});

// The middle of many appends, each timed alone, to a conversation that has so many entries.
double time_appends(size_t entries) {
  const TemporaryFolder folder;
  std::string lines;
  for (size_t i = 0; i < entries; ++i)
    lines += fmt::format("{{\"type\":\"x\",\"id\":\"{}\",\"parentId\":\"{}\"}}\n", i, i - 1);
  create_session_file(folder.path(), {.cwd = "/w", .id = "any", .lines = lines}).value();
  const auto session = open_durable_session_store(folder.path(), "any").value();
  return median(2'001, [&] {
    const Stopwatch watch;
    session->append_entry(message_entry(session->next_id(), UserMessage{"go on", 1})).value();
    return 1000 * watch.milliseconds();
  });
}

const Registration appending({
    .name = "append",
    .work = "appending to a conversation of 100,000 entries",
    .unit = "µs",
    .peer = "the same with ten entries",
    .aim = {Aim::Kind::at_most_times_peer, 1.2},
    .measure = [] { return Figures{.ours = time_appends(100'000), .peer = time_appends(10)}; },
});

}  // namespace
}  // namespace corvid::bench
