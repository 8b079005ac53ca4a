/*
 * Plays made-up agent turns into a session storage and writes each stored entry out as a line of
 * JSON, until the text reaches the size asked for. Every message goes through the storage before
 * it is written, so ids and form are those of stored entries. The other half puts such lines
 * through Boost.JSON alone and gives the time that this takes.
 */
#include "bench/conversation.h"

#include <boost/json/monotonic_resource.hpp>
#include <boost/json/parser.hpp>

#include "base/text.h"
#include "bench/measurement.h"
#include "harness/session/entry_line.h"

namespace corvid::bench {

ProvisionedEntry message_entry(std::string id, AgentMessage message) {
  return {std::move(id), MessageEntry{std::make_shared<const AgentMessage>(std::move(message))}};
}

std::string conversation(size_t size) {
  SessionStorage session({});
  const std::string sentence =
      "The parser reads \"one\" line\nafter the other, and gives back what it took.\n";
  // Whole sentences are added, so prose ends a little above 6,000 bytes: 82 times 74 are 6,068.
  // The pieces cut from it below therefore have their full length.
  std::string prose, lines;
  while (prose.size() < 6'000) prose += sentence;
  const auto add = [&](AgentMessage message) {
    const auto entry = session.append_entry(message_entry(session.next_id(), std::move(message))).value();
    append_json(lines, session_entry_to_file_json(*entry).value());
    lines += '\n';
  };
  // The size is looked at only between turns, so the last turn is always whole. A size of 0 gives
  // an empty text.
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
    // Turns count from 0, so the images come in turns 99, 199 and so on.
    if (turn % 100 == 99)
      add(ToolResultMessage{call, "read", {ImageContent{std::string(200'000, 'A'), "image/png"}}});
  }
  return lines;
}

double parse_lines(const std::string& lines) {
  const Stopwatch watch;
  boost::json::parser parser;
  std::vector<unsigned char> buffer(4 << 20);
  for (const auto line : split(lines, '\n')) {
    if (line.empty()) continue;
    // Each line starts again at the front of the same 4 MiB, so parsing a usual line allocates
    // nothing from the heap. A line that needs more gets the rest from there.
    boost::json::monotonic_resource memory(buffer.data(), buffer.size());
    parser.reset(&memory);
    parser.write(line.data(), line.size());
    // The value is dropped at once, while the memory that it lies in still exists. A line that
    // isn't complete JSON throws here or in write().
    parser.release();
  }
  return watch.milliseconds();
}

}  // namespace corvid::bench
