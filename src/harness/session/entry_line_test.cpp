/*
 * Checks the conversion between session entries and the JSON lines of a session file, in both
 * directions. Writing is compared as exact text, so the order of members counts too. Reading is
 * checked through tables of small inputs: one compares the type an entry gets or the error it
 * gives, the other follows a message on into the JSON a model is given. The helpers turn failures
 * and raw entries into plain strings, so that one table can hold good and bad cases side by side.
 */
#include "harness/session/entry_line.h"

#include <gtest/gtest.h>

#include "harness/session/engine_message.h"

namespace corvid {
namespace {

// Milliseconds since 1970, the same moment as the 2024-01-02T03:04:05.678Z in the expected lines.
// The odd 678 at the end would show a loss of the milliseconds.
constexpr int64_t time = 1704164645678;

// What the file gets, from `type` on; id, parent and time are always the same.
std::string line_of(EntryContent content) {
  // No `seq` is given here, since a line doesn't hold one.
  const auto json = session_entry_to_file_json(
      {.id = "i", .content = std::move(content), .parent_id = "p", .timestamp = time});
  // A failure comes back as its message, so a case can expect an error in the place of a line.
  return json ? write_json(*json) : json.error().message;
}

// An entry shares its message as a constant, so the helper has to move it to the heap first.
EntryContent message(AgentMessage message) {
  return MessageEntry{std::make_shared<const AgentMessage>(std::move(message))};
}

TEST(EntryLine, IsWrittenAsOtherProgramsReadIt) {
  // Put in for the `@` of each expected line, which keeps the cases down to what differs between
  // them.
  const std::string place = R"("id":"i","parentId":"p","timestamp":"2024-01-02T03:04:05.678Z")";
  // Some cases hold rules that are easy to break. Thinking is left out of a custom message. The
  // name bashExecution becomes the role, with null for an output or exit code that isn't there.
  // The marker is dropped when real tools stand beside it. A compaction that names no first kept
  // entry names itself, here "i". Details that are null are written, while a custom entry without
  // data gets no such member.
  const std::pair<EntryContent, std::string> cases[] = {
      {message(UserMessage{"hi", 7}),
       R"({"type":"message",@,"message":{"kind":"user","role":"user","content":"hi","timestamp":7}})"},
      {message(CustomMessage{"note", {TextContent{"a"}, ThinkingContent{"b"}}, Json(1), 7}),
       R"({"type":"message",@,"message":{"role":"custom","customType":"note","content":[{"type":"text","text":"a"}],)"
       R"("display":true,"details":1,"timestamp":7}})"},
      {message(CustomMessage{"bashExecution", {}, Json{{"command", "ls"}, {"cancelled", true}}, 7}),
       R"({"type":"message",@,"message":{"role":"bashExecution","command":"ls","output":null,"exitCode":null,)"
       R"("timestamp":7}})"},
      {ModelChangeEntry{"a", "b"}, R"({"type":"model_change",@,"provider":"a","modelId":"b"})"},
      {ThinkingLevelEntry{"low"}, R"({"type":"thinking_level_change",@,"thinkingLevel":"low"})"},
      {ActiveToolsEntry{{"read", "__corvid_no_tools__", "bash"}},
       R"({"type":"custom",@,"customType":"corvid:tool-selection","data":{"version":1,"tools":["read","bash"]}})"},
      {CompactionEntry{.summary = "S", .tokens_before = 5, .details = Json(nullptr), .from_hook = false},
       R"({"type":"compaction",@,"summary":"S","firstKeptEntryId":"i","tokensBefore":5,"details":null,)"
       R"("fromHook":false})"},
      {BranchSummaryEntry{.from_id = "f", .summary = "S"},
       R"({"type":"branch_summary",@,"fromId":"f","summary":"S"})"},
      {CustomEntry{"note"}, R"({"type":"custom",@,"customType":"note"})"},
      {RawEntry{Json(7)}, "raw entry is not an object"},
  };
  for (const auto& [content, expected] : cases) {
    std::string text = expected;
    // The error text of the last case has no `@` and is compared as it stands.
    if (const size_t at = text.find('@'); at != text.npos) text.replace(at, 1, place);
    EXPECT_EQ(line_of(content), text);
  }
  // A raw entry keeps its unknown members, but its place comes from the entry around it: id "x"
  // gives way to "i", parentId 1 to "p", and `seq` is dropped.
  EXPECT_EQ(line_of(RawEntry{Json{{"type", "label"}, {"id", "x"}, {"seq", 9}, {"parentId", 1}, {"more", 2}}}),
            R"({"type":"label","id":"i","more":2,"parentId":"p","timestamp":"2024-01-02T03:04:05.678Z"})");
}

// Shows where the border lies between an error, a raw entry and a known one. A message with an
// unknown role or an unreadable block becomes raw, but an entry with no message at all fails. Odd
// values in optional places, such as a usage that is text, don't stop a compaction from being
// read. A tool selection without its list stays an ordinary custom entry.
TEST(EntryLine, ReadsWhatItCanAndSaysWhatIsMissing) {
  // The members behind the id, and the type of the entry or the error
  const std::pair<std::string, std::string> cases[] = {
      {R"("type":"message","message":{"role":"user","content":"x","timestamp":1})", "message"},
      {R"("type":"message","message":{"role":"user","kind":"other","content":"x","timestamp":1})", "message"},
      {R"("type":"message","message":{"role":"custom"},"terminate":"yes")", "message"},
      {R"("type":"message","message":{"role":"system","content":"x"})", "raw"},
      {R"("type":"message","message":{"role":"custom","content":[1]})", "raw"},
      {R"("type":"message")", "message entry missing \"message\""},
      {R"("type":"model_change","modelId":"x")", "model_change missing \"provider\""},
      {R"("type":"model_change","provider":"x")", "model_change missing \"modelId\""},
      {R"("type":"model_change","provider":5,"modelId":"x")", "invalid type: integer `5`, expected a string"},
      {R"("type":"thinking_level_change")", "thinking_level_change missing \"thinkingLevel\""},
      {R"("type":"active_tools_change")", "active_tools_change missing \"activeToolNames\""},
      {R"("type":"compaction","tokensBefore":1)", "compaction missing \"summary\""},
      {R"("type":"compaction","summary":"")", "compaction missing \"tokensBefore\""},
      {R"("type":"compaction","summary":"","tokensBefore":-1,"usage":"x","firstKeptEntryId":7)",
       "compaction"},
      {R"("type":"branch_summary","summary":"")", "branch_summary missing \"fromId\""},
      {R"("type":"custom")", "custom missing \"customType\""},
      {R"("type":"custom","customType":"corvid:tool-selection","data":{"version":1,"tools":["__corvid_no_tools__"]})",
       "active_tools_change"},
      {R"("type":"custom","customType":"corvid:tool-selection","data":{})", "custom"},
      {R"("type":"anything")", "raw"},
      {R"("type":7)", "session entry missing type"},
      {R"("type":"anything","id":7)", "missing id"},
  };
  for (const auto& [members, expected] : cases) {
    // The members follow an id that is already there. In the last case a second id, 7, comes
    // behind it and counts instead of the first, hence "missing id".
    const auto entry = entry_from_session_file_json(parse_json("{\"id\":\"i\"," + members + "}").value());
    EXPECT_EQ(entry ? enum_text(entry->type()) : entry.error().message, expected) << members;
  }
  // Without an object there are no members to look for, so this has an error of its own.
  EXPECT_EQ(entry_from_session_file_json(JsonArray()).error().message, "session entry is not an object");
}

// What a model is told of it, or nothing.
std::string read_message_line(const std::string& message) {
  const auto json = parse_json(R"({"type":"message","id":"i","message":)" + message + "}").value();
  const auto entry = entry_from_session_file_json(json).value();
  // A raw entry holds no message, so an empty string in the table below means that the message was
  // kept raw.
  const auto* held = entry.as<MessageEntry>();
  return held ? write_json(message_to_engine_json(*held->message)) : "";
}

// A damaged detail must not cost the text beside it. Unreadable numbers and times become 0, an
// unknown stop reason becomes "stop", and blocks that can't be read are left out. But where the
// only block is unreadable, or there is no content, the whole entry stays raw. Tool calls and
// images are also taken in a second spelling, such as `toolName` and `input`.
TEST(EntryLine, KeepsWhatWasSaidWhenSomethingBesideItIsOdd) {
  const std::pair<std::string, std::string> cases[] = {
      {R"({"role":"user","content":"hi","timestamp":"2025-01-01T00:00:00Z"})",
       R"({"role":"user","content":[{"type":"text","text":"hi"}],"timestamp":0})"},
      {R"({"role":"user","content":[{"type":"file"},{"type":"text","text":"hi"},{"type":"text","text":null}],"timestamp":7})",
       R"({"role":"user","content":[{"type":"text","text":"hi"}],"timestamp":7})"},
      // A price that isn't known
      {R"({"role":"assistant","content":[{"type":"thinking","thinking":"hm","redacted":null},)"
       R"({"type":"toolCall","toolCallId":"c","toolName":"read","input":{"path":"x"}},{"type":"toolCall"}],)"
       R"("api":"a","provider":"p","model":"m","usage":{"input":1,"output":2.5,"cacheRead":0,"cacheWrite":0,)"
       R"("totalTokens":3,"cost":{"input":null,"total":2}},"stopReason":"new","timestamp":7})",
       R"({"role":"assistant","content":[{"type":"thinking","thinking":"hm"},)"
       R"({"type":"toolCall","id":"c","name":"read","arguments":{"path":"x"}}],)"
       R"("api":"a","provider":"p","model":"m","usage":{"input":1,"output":0,"cacheRead":0,"cacheWrite":0,)"
       R"("totalTokens":3,"cost":{"input":0.0,"output":0.0,"cacheRead":0.0,"cacheWrite":0.0,"total":2.0}},)"
       R"("stopReason":"stop","timestamp":7})"},
      {R"({"role":"toolResult","toolCallId":"c","content":[{"type":"image","source":{"type":"base64",)"
       R"("media_type":"image/png","data":"aGk="}}],"isError":null,"timestamp":7})",
       R"({"role":"toolResult","toolCallId":"c","toolName":"","content":[{"type":"image","data":"aGk=",)"
       R"("mimeType":"image/png"}],"isError":false,"timestamp":7})"},
      {R"({"role":"toolResult","toolCallId":"c","toolName":"t","content":null,"isError":true,"timestamp":7})",
       R"({"role":"toolResult","toolCallId":"c","toolName":"t","content":[],"isError":true,"timestamp":7})"},
      {R"({"role":"assistant","content":[{"type":"file"}]})", ""},
      {R"({"role":"user"})", ""},
  };
  for (const auto& [message, expected] : cases) {
    std::string read = read_message_line(message);
    // Cuts whatever stands between the opening brace and the role, so the cases needn't repeat it.
    // With `{"kind":"user","role"` the role is found at 15, and the 14 characters from 1 on go.
    if (const size_t kind = read.find("\"role\""); kind != read.npos) read.replace(1, kind - 1, "");
    EXPECT_EQ(read, expected) << message;
  }
}

}  // namespace
}  // namespace corvid
