#include "ai/frames.h"

#include <gmock/gmock.h>

#include "ai/json_parse.h"
#include "ai/providers/faux.h"

namespace corvid {
namespace {

using enum AssistantEventKind;

AssistantMessageEvent event(AssistantEventKind kind, std::vector<Content> content, std::string_view text = "",
                            size_t index = 0) {
  AssistantMessageEvent event{.kind = kind, .content_index = index, .text = text};
  if (kind == toolcall_end) event.tool_call = std::get<ToolCall>(content.at(index));
  event.message = std::make_shared<const AssistantMessage>(AssistantMessage{.content = std::move(content)});
  return event;
}

// The frames of some events in short, or the error of the last one.
std::string encode(const std::vector<AssistantMessageEvent>& events) {
  FrameEncoder encoder;
  std::string written;
  for (const AssistantMessageEvent& event : events) {
    const auto frame = encoder.encode_assistant_event(event);
    if (!frame) return frame.error().message;
    if (*frame && (*frame)->kind != AssistantFrameKind::start)
      written += fmt::format("{}:{} ", find_member((*frame)->to_json(), "type")->get_string().c_str(),
                             (*frame)->text.view());
  }
  return written;
}

TEST(Frames, CarryOnlyWhatIsNew) {
  const auto text = [](const char* text) { return std::vector<Content>{TextContent{.text = text}}; };
  const auto call = [](const char* arguments) {
    return std::vector<Content>{ToolCall{.arguments = parse_json(arguments).value()}};
  };
  const std::pair<std::vector<AssistantMessageEvent>, const char*> cases[] = {
      {{event(text_start, text("Hel")), event(text_delta, text("Hel"), "Hel"),
        event(text_delta, text("Hello"), "lo")},
       "text_start: text_delta:lo "},
      {{event(text_start, text("Hel")), event(text_delta, text("Hello"), "lo"),
        event(text_end, text("Hello"), "Hello")},
       "text_start: text_delta:lo text_end: "},
      {{event(toolcall_start, call("{}")), event(toolcall_delta, call("{}"), ""),
        event(toolcall_delta, call("{}"), R"({"a")")},
       R"(toolcall_start: toolcall_delta:{"a" )"},
      {{event(toolcall_start, call(R"({"a":"xy"})")), event(toolcall_delta, call("{}"), R"({"a":"x)"),
        event(toolcall_delta, call("{}"), "yz"), event(toolcall_delta, call("{}"), "!")},
       R"(toolcall_start: toolcall_checkpoint:{"a":"xyz toolcall_delta:! )"},
  };
  for (auto [events, expected] : cases) {
    events.insert(events.begin(), event(start, {}));
    EXPECT_EQ(encode(events), expected);
  }
}

TEST(Frames, EventsOutOfOrderAreRefused) {
  const std::vector<Content> text{TextContent()}, image{ImageContent()};
  const std::pair<std::vector<AssistantMessageEvent>, const char*> cases[] = {
      {{event(error, {}), event(start, {})}, "Assistant message event start follows a terminal event"},
      {{event(done, {})}, "Assistant message done event appears before start"},
      {{event(text_start, text)}, "Assistant message text_start event appears before start"},
      {{event(start, {}), event(start, {})}, "Assistant message stream contains more than one start event"},
      {{event(start, {}), event(text_start, {})}, "text_start event has no content block at index 0"},
      {{event(start, {}), event(text_start, image)}, "text_start event points to image block at index 0"},
      {{event(start, {}), event(text_start, text), event(text_start, text)},
       "Assistant message block 0 starts more than once"},
      {{event(start, {}), event(text_start, text), event(text_end, text), event(text_end, text)},
       "Assistant message text block 0 has not started"},
      {{event(start, {}), event(text_start, text), event(toolcall_delta, text)},
       "Assistant message block 0 is text, not toolCall"},
  };
  for (const auto& [events, expected] : cases) EXPECT_EQ(encode(events), expected);
}

// A reply that breaks off after any event, and whose frames were stored and read again.
TEST(Frames, GiveTheReplyAsItStoodWhereverItBrokeOff) {
  ScriptedProvider provider;
  provider.add_response(AssistantMessage{
      .content = {ThinkingContent{
                      .thinking = "Ünïcödé, and what else?", .thinking_signature = "s", .redacted = true},
                  TextContent{.text = "I will read the file now."},
                  ToolCall{.id = "1",
                           .name = "read",
                           .arguments = parse_json(R"({"path":"/etc/hosts"})").value()}},
      .stop_reason = StopReason::tool_use});
  auto stream = provider.stream({.id = "m"}, {}, {});
  FrameEncoder encoder;
  std::vector<AssistantMessageFrame> frames;
  std::string arguments;
  while (const auto event = stream.next_event()) {
    const auto frame = encoder.encode_assistant_event(*event).value();
    if (frame) {
      const std::string stored = write_json(frame->to_json());
      frames.push_back(AssistantMessageFrame::from_json(parse_json(stored).value()).value());
      EXPECT_EQ(write_json(frames.back().to_json()), stored);
    }
    if (event->terminal()) break;
    AssistantMessage expected = *event->message;
    if (event->kind == toolcall_delta) {
      arguments += event->text;
      std::get<ToolCall>(expected.content.back()).arguments = parse_partial_json(arguments);
    }
    EXPECT_EQ(replay_assistant_frames(frames).value(), expected) << enum_text(event->kind);
  }
  EXPECT_GT(frames.size(), 10u);
}

TEST(Frames, ThatDoNotFitTogetherAreRefused) {
  const auto replay = [](const std::vector<const char*>& texts) -> std::string {
    std::vector<AssistantMessageFrame> frames;
    for (const std::string text : texts) {
      auto frame = AssistantMessageFrame::from_json(parse_json(text).value());
      if (!frame) return frame.error().message;
      frames.push_back(*std::move(frame));
    }
    const auto message = replay_assistant_frames(frames);
    if (!message) return message.error().message;
    return *message ? join_text_parts((*message)->content, "|") : "nothing";
  };
  const std::string message = write_json(to_json(AssistantMessage()));
  const std::string begin = R"({"type":"start","partial":)" + message + "}";
  const char* start = begin.c_str();
  const char* text = R"({"contentIndex":0,"content":{"text":"a"},"type":"text_start"})";
  const char* delta = R"({"type":"text_delta","contentIndex":0,"delta":"b"})";
  const char* end = R"({"type":"text_end","contentIndex":0,"content":"abc","textSignature":null})";
  const std::pair<std::vector<const char*>, const char*> cases[] = {
      {{start, text, delta}, "ab"},
      {{start, text, delta, end}, "abc"},
      {{text, delta}, "nothing"},
      {{text, start}, "text_start frame appears before the start frame"},
      {{start, start}, "Assistant message frame sequence contains more than one start frame"},
      {{start, text, text}, "Cannot start assistant message block at index 0: already exists"},
      {{start, R"({"type":"text_start","contentIndex":1,"content":{"text":""}})"},
       "Cannot start assistant message block at index 1: would leave a gap"},
      {{start, delta}, "text_delta frame has no started block at index 0"},
      {{start, text, end, delta}, "text_delta frame follows the end of block at index 0"},
      {{start, text, R"({"type":"toolcall_delta","contentIndex":0,"delta":""})"},
       "toolcall_delta frame expected toolCall block at index 0, found text"},
      {{R"({"type":"text_delta","delta":""})"}, "missing field `contentIndex`"},
      {{R"({"type":"text_delta","contentIndex":-1,"delta":""})"},
       "contentIndex: invalid value: integer `-1`, expected u64"},
      {{R"({"type":"text_start","contentIndex":0,"content":{"type":"image","text":""}})"},
       R"(content: expected "text", got "image")"},
  };
  for (const auto& [texts, expected] : cases) EXPECT_EQ(replay(texts), expected);
}

}  // namespace
}  // namespace corvid
