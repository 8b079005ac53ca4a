/*
 * Plays the part of a page that keeps its own copy of a reply, applies the changes to it and must
 * end up with the same message as the event. The first test leads one reply through thinking, text
 * and tool arguments, both as our own agent's events and as plain JSON. The others check that a
 * long text costs only its growth, and that a reply which doesn't continue the last one is told
 * whole.
 */
#include "core/agent/reply_growth.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace corvid {
namespace {

// Its first `units`, as browsers count them.
std::string_view first_utf16_units(std::string_view text, size_t units) {
  size_t end = 0;
  while (units > 0 && end < text.size()) {
    const size_t size = first_chars(text.substr(end), 1).size();
    // A character of four bytes takes two units. The count must not end in the middle of one: with
    // 1 left, the subtraction would wrap around.
    units -= size == 4 ? 2 : 1;
    end += size;
  }
  return text.substr(0, end);
}

// What a page does with a change.
void apply(Json& message, const JsonArray& change) {
  // Walks down the path and makes what is missing on the way. An index behind the end appends just
  // one element, so new elements have to come in order.
  Json* place = &message;
  for (const Json& step : change[0].get_array()) {
    if (step.is_string())
      place = &place->get_object()[step.get_string()];
    else if (const size_t index = step.to_number<size_t>(); index < place->get_array().size())
      place = &place->get_array()[index];
    else
      place = &place->get_array().emplace_back(nullptr);
  }
  // Two parts set a value. Three cut the text and put the new end behind it: "abc" with 2 and "x"
  // becomes "abx".
  if (change.size() == 2)
    *place = change[1];
  else
    *place = std::string(first_utf16_units(place->get_string(), change[1].to_number<size_t>())) +
             std::string(change[2].get_string());
}

TEST(ReplyGrowth, LeadsFromEachEventToTheNext) {
  AssistantMessage reply{.timestamp = 7};
  std::vector<SharedSessionEvent> events;
  const auto tell = [&] {
    events.push_back(std::make_shared<const SessionEvent>(
        AgentEvent(MessageUpdateEvent{{.kind = AssistantEventKind::text_delta,
                                       .message = std::make_shared<const AssistantMessage>(reply)}})));
  };
  tell();
  reply.content = {ThinkingContent{"hm"}, TextContent{""}};
  // The pieces split a character of four bytes, bring a byte that is never valid in UTF-8, and
  // begin a character of three bytes that "c" then breaks off.
  const std::string pieces[] = {"a",        "\xF0\x9F", "\x98\x80 b",         "\xFF",
                                "\xE2\x82", "c",        std::string(999, 'd')};
  for (const std::string& piece : pieces) {
    std::get<TextContent>(reply.content[1]).text += piece;
    tell();
  }
  std::get<TextContent>(reply.content[1]).text_signature = "s";
  // Shares no beginning with "hm", so a text that is replaced is covered as well as one that
  // grows.
  std::get<ThinkingContent>(reply.content[0]).thinking = "another thought";
  reply.response_id = "r";
  tell();
  SharedText arguments;
  reply.content.push_back(ToolCall{.id = "1", .name = "write"});
  // One cut in an escape, and one in a key, where nothing can be made of them.
  for (const char* piece : {R"({"text": "one\)", R"(ntwo)", R"(", "pa)", R"(th": ["x)", R"(", {"y": 1}]})"}) {
    arguments += piece;
    // Made from all the arguments so far, not from the last piece.
    std::get<ToolCall>(reply.content[2]).arguments = ToolArguments::unfinished(arguments);
    tell();
  }

  // The second round gives the same events as bare JSON, which takes the other way through
  // ReplyGrowth.
  for (const bool is_engine : {false, true}) {
    ReplyGrowth growth;
    Json shown;
    for (const SharedSessionEvent& event : events) {
      const Json json = event->to_json();
      const auto news =
          growth.take(is_engine ? std::make_shared<const SessionEvent>(SharedJson(json)) : event);
      // Only the first event may be told whole: `shown` is null just until then.
      ASSERT_EQ(news.has_value(), !shown.is_null());
      // Written and parsed again, because a page gets the message as JSON text, where broken UTF-8
      // has been replaced.
      const Json whole = parse_json(write_json(json.at("message"))).value();
      if (!news) shown = whole;
      // Whoever has come in between gets the last one again.
      for (int times = 0; news && times < 2; ++times) {
        const Json told = parse_json(write_json(*news)).value();
        for (const Json& change : told.get_array()) apply(shown, change.get_array());
      }
      EXPECT_EQ(shown, whole);
    }
  }
}

TEST(ReplyGrowth, CostsWhatIsAdded) {
  AssistantMessage reply{.content = {TextContent{std::string(100'000, 'x')}}, .timestamp = 7};
  ReplyGrowth growth;
  for (int i = 0; i < 3; ++i) {
    std::get<TextContent>(reply.content[0]).text += "more";
    const auto news = growth.take(std::make_shared<const SessionEvent>(
        AgentEvent(MessageUpdateEvent{{.message = std::make_shared<const AssistantMessage>(reply)}})));
    // Nothing came before the first event, so it has no changes.
    if (i == 0) continue;
    // In round 1 the text grows from 100,004 to 100,008 units, so the change keeps 100,000 + 4 * 1
    // and adds "more".
    EXPECT_EQ(write_json(news.value()),
              fmt::format(R"([[["content",0,"text"],{},"more"]])", 100'000 + 4 * i));
  }
}

TEST(ReplyGrowth, TellsAnotherReplyWhole) {
  ReplyGrowth growth;
  const auto takes = [&](AssistantMessage reply) {
    return growth
        .take(std::make_shared<const SessionEvent>(AgentEvent(
            MessageUpdateEvent{{.message = std::make_shared<const AssistantMessage>(std::move(reply))}})))
        .has_value();
  };
  EXPECT_FALSE(takes({.timestamp = 1}));
  EXPECT_TRUE(takes({.content = {TextContent{"a"}, TextContent{"b"}}, .timestamp = 1}));
  EXPECT_FALSE(takes({.content = {TextContent{"a"}}, .timestamp = 1})) << "it has lost something";
  // The content is the same as before, but another timestamp means another reply.
  EXPECT_FALSE(takes({.content = {TextContent{"a"}}, .timestamp = 2}));
}

}  // namespace
}  // namespace corvid
