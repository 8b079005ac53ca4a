/*
 * Pins the exact JSON of messages, content blocks and tools, down to key order and the wording of
 * errors. The message tests send text through a helper that parses, converts and writes it again,
 * then compare strings. The others build values in code and check equality, joined texts or the
 * written form.
 */
#include "ai/message.h"

#include <gmock/gmock.h>

#include <limits>

#include "ai/tool.h"

namespace corvid {
namespace {

// Gives the rewritten JSON, or the message of the error if the conversion fails, so one string
// comparison covers both outcomes. The parse is unwrapped at once: `text` has to be well-formed
// JSON.
template <class T>
std::string read_and_write(std::string_view text) {
  const auto value = from_json<T>(parse_json(text).value());
  return value ? write_json(to_json(*value)) : value.error().message;
}

// A bare key and value without outer braces or commas, to be spliced into the objects below.
constexpr std::string_view usage =
    R"("usage":{"input":1,"output":2,"cacheRead":3,"cacheWrite":4,"reasoning":0,"totalTokens":10,)"
    R"("cost":{"input":0.0,"output":0.5,"cacheRead":0.0,"cacheWrite":0.0,"total":0.5}})";

// Input and expected output are the same string, so each text must already have the written form:
// keys in table order, no spaces, absent optionals left out. The cases keep apart what could
// easily merge: "" and [] as content, an empty `responseModel` and a missing one. Keys within
// `arguments` and `details` keep their order, b before a and z before a.
TEST(Message, WhatIsWrittenReadsBack) {
  const std::string texts[] = {
      R"({"kind":"user","role":"user","content":"","timestamp":-3})",
      R"({"kind":"user","role":"user","content":[],"timestamp":3})",
      R"({"kind":"user","role":"user","content":[{"type":"text","text":"hi"},)"
      R"({"type":"image","data":"AAAA","mimeType":"image/png"}],"timestamp":3})",
      R"({"kind":"assistant","role":"assistant","content":[],"api":"faux","provider":"p","model":"m",)" +
          std::string(usage) + R"(,"stopReason":"tooluse","timestamp":3})",
      R"({"kind":"assistant","role":"assistant","content":[)"
      R"({"type":"thinking","thinking":"","thinkingSignature":"","redacted":true},)"
      R"({"type":"toolCall","id":"1","name":"read","arguments":{"b":1,"a":null},"thoughtSignature":"s",)"
      R"("namespace":"n"}],"api":"My-API","provider":"p","model":"m","responseModel":"","responseId":"r",)" +
          std::string(usage) +
          R"(,"stopReason":"deferred","deferred":{"provider":"p","modelId":"m","api":"a","id":"i",)"
          R"("expiresAt":5,"data":[1]},"errorMessage":"e","rawStopReason":"x","endTurn":false,"timestamp":3})",
      R"({"kind":"tool_result","role":"toolResult","toolCallId":"1","toolName":"read","content":[],)"
      R"("isError":true,"timestamp":3})",
      R"({"kind":"tool_result","role":"toolResult","toolCallId":"1","toolName":"read","content":[],)"
      R"("details":{"z":1,"a":2},)" +
          std::string(usage) + R"(,"addedToolNames":["x"],"isError":false,"timestamp":3})",
      R"({"kind":"custom","role":"anything","content":[],"data":null,"timestamp":3})",
  };
  for (const std::string& text : texts) EXPECT_EQ(read_and_write<AgentMessage>(text), text);
}

// Each pair holds an input and what the helper returns for it. Nearly every one is an error; the
// last succeeds, showing that unknown keys are dropped and the rest is put in table order. A tool
// result has the kind `tool_result` but the role `toolResult`, and neither spelling stands in for
// the other. A timestamp of 1.0 is refused although its value is whole.
TEST(Message, ReadsOnlyItsForm) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"role":"user","content":"a","timestamp":1})", "missing field `kind`"},
      {R"({"kind":"toolResult"})",
       "unknown variant `toolResult`, expected one of `user`, `assistant`, `tool_result`, `custom`"},
      {R"({"kind":"user","role":"assistant","content":"a","timestamp":1})",
       R"(expected "user", got "assistant")"},
      {R"({"kind":"user","role":"user"})", "missing field `content`"},
      {R"({"kind":"user","role":"user","content":[{"text":"a"}],"timestamp":1})",
       "content: data did not match any variant of untagged enum UserContent"},
      {R"({"kind":"user","role":"user","content":"a","timestamp":1.0})",
       "timestamp: invalid type: floating point `1.0`, expected i64"},
      {R"({"kind":"custom","role":"x","content":[],"timestamp":1})", "missing field `data`"},
      {R"({"timestamp":1,"extra":{},"content":[{"extra":1,"type":"text","text":"a"}],"kind":"user","role":"user"})",
       R"({"kind":"user","role":"user","content":[{"type":"text","text":"a"}],"timestamp":1})"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(read_and_write<AgentMessage>(text), expected);

  // A block that stands alone may leave out its type.
  EXPECT_EQ(read_and_write<TextContent>(R"({"text":"a"})"), R"({"type":"text","text":"a"})");
  // A type that is given still has to match.
  EXPECT_EQ(read_and_write<TextContent>(R"({"type":"thinking","text":"a"})"),
            R"(expected "text", got "thinking")");
  // An explicit null isn't taken for false.
  EXPECT_EQ(read_and_write<ThinkingContent>(R"({"thinking":"a","redacted":null})"),
            "redacted: invalid type: null, expected a boolean");
  // The second spelling is accepted when reading, but writing uses the first. It is also missing
  // from the names listed in the error below.
  EXPECT_EQ(read_and_write<StopReason>(R"("toolUse")"), R"("tooluse")");
  EXPECT_EQ(
      read_and_write<StopReason>(R"("Stop")"),
      "unknown variant `Stop`, expected one of `pending`, `stop`, `length`, `tooluse`, `error`, `aborted`, "
      "`deferred`");
}

// JSON has no number for infinity. What is written must still parse and convert, and the cost then
// comes back as 0: the value is lost, but the message stays readable.
TEST(Message, ACostThatIsNotFiniteReadsBack) {
  AssistantMessage message;
  message.usage.cost.total = std::numeric_limits<double>::infinity();
  const std::string text = write_json(to_json(message));
  EXPECT_EQ(from_json<AssistantMessage>(parse_json(text).value())->usage.cost.total, 0);
}

// Key order in the arguments doesn't count for equality, though writing preserves it.
TEST(Content, ToolCallsAreEqualWhateverTheOrderOfTheirArguments) {
  const auto call = [](const char* arguments) {
    return Content(ToolCall{.id = "1", .name = "read", .arguments = parse_json(arguments).value()});
  };
  EXPECT_EQ(call(R"({"a":1,"b":[2]})"), call(R"({"b":[2],"a":1})"));
  EXPECT_NE(call(R"({"a":1})"), call(R"({"a":2})"));
}

TEST(Content, JoinsTheTextsOfItsTextBlocks) {
  const std::vector<Content> content{TextContent{.text = "a"}, ThinkingContent{.thinking = "x"},
                                     ToolCall{.name = "t"}, TextContent{.text = "b"}};
  // Skipped blocks add no separator: two of them lie between a and b, yet there is a single line
  // break.
  EXPECT_EQ(join_text_parts(content, "\n"), "a\nb");
  // The variant for raw JSON passes over what isn't a text block with a string in it: the image,
  // the bare "c" and the text that is a number.
  const Json json = parse_json(R"([{"type":"text","text":"a"},{"type":"image"},"c",{"type":"text","text":1},
                                   {"type":"text","text":"b"}])")
                        .value();
  EXPECT_EQ(join_json_text_parts(json.get_array()), "ab");
}

TEST(Tool, IsWrittenWithItsGrammarsInOrder) {
  const Tool plain{.name = "n", .description = "d", .parameters = Json(true)};
  EXPECT_EQ(write_json(to_json(plain)), R"({"name":"n","description":"d","parameters":true})");
  Tool grammar = plain;
  // Given with the regex first, but written with `openai_lark` first, so the output doesn't depend
  // on the order of the list. The plain tool above has no `constrainedSampling` key at all.
  grammar.constrained_sampling =
      GrammarSampling{{{GrammarSyntax::openai_regex, "r"}, {GrammarSyntax::openai_lark, "l"}}};
  EXPECT_EQ(write_json(to_json(grammar)),
            R"({"name":"n","description":"d","parameters":true,"constrainedSampling":)"
            R"({"type":"grammar","variants":{"openai_lark":"l","openai_regex":"r"}}})");
}

}  // namespace
}  // namespace corvid
