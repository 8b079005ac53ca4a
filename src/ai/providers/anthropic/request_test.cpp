/*
 * Checks what make_request writes, by comparing the body's JSON, the headers or the error with
 * what is expected. Small builders make a model and messages; request_for passes them on with a
 * fixed key, body_of parses the body, and messages_of narrows it to the conversation. Many
 * expectations are whole JSON texts, so a new order of members fails them even where the meaning
 * stays the same. Nothing is sent over a network.
 */
#include "ai/providers/anthropic/request.h"

#include <gmock/gmock.h>

namespace corvid::anthropic {
namespace {

using testing::HasSubstr;
using testing::Not;

// The two slashes that end the base URL have to go before "/v1/messages" is added. The window of
// 200,000 and the limit of 64,000 are the bounds from which the tests below work out their output
// limits.
Model a_model() {
  return {.id = "m",
          .api = "anthropic-messages",
          .provider = "p",
          .base_url = "http://host/base//",
          .reasoning = true,
          .input = {InputModality::text, InputModality::image},
          .context_window = 200'000,
          .max_tokens = 64'000};
}

SharedMessage message(AgentMessage message) {
  return std::make_shared<const AgentMessage>(std::move(message));
}
SharedMessage user(std::string_view text) {
  return message(UserMessage{.content = SharedText(text)});
}
// Provider and API match a_model(), and so does the model unless a test names another. That match
// decides whether thinking goes back signed or as plain text.
SharedMessage reply(std::vector<Content> content, std::string_view model = "m",
                    StopReason stop_reason = StopReason::stop) {
  return message(AssistantMessage{.content = std::move(content),
                                  .api = "anthropic-messages",
                                  .provider = "p",
                                  .model = std::string(model),
                                  .stop_reason = stop_reason});
}
// `tools` are the names a result brings in, which can make the tools of those names load late.
SharedMessage result(std::string_view id, std::vector<Content> content, std::vector<std::string> tools = {}) {
  return message(ToolResultMessage{
      .tool_call_id = std::string(id), .content = std::move(content), .added_tool_names = std::move(tools)});
}

// value() presumes success, so the tests of errors call make_request themselves.
http::ClientRequest request_for(const Model& model, const ProviderContext& context,
                                const StreamOptions& options = {}) {
  return make_request(model, context, options, "key", nullptr).value();
}
Json body_of(const Model& model, const ProviderContext& context, const StreamOptions& options = {}) {
  return parse_json(*request_for(model, context, options).body).value();
}
// Caching is off here because a cache mark turns the last user text from a plain string into an
// array with one block, which would clutter each expected text.
std::string messages_of(const ProviderContext& context, const Model& model = a_model()) {
  return write_json(body_of(model, context, {.cache_retention = CacheRetention::none}).at("messages"));
}

// What only the maker's own service understands.
TEST(AnthropicRequest, TellsItsMakerOfTokensAndMarksResultsThere) {
  const ProviderContext context{.messages = {reply({ToolCall{"1", "ls"}}), result("1", {TextContent{"x"}})}};
  const StreamOptions options{.headers = {{"Anthropic-Beta", "mine"}},
                              .api_key_is_token = true,
                              .cache_retention = CacheRetention::long_};
  Model model = a_model();
  // The key is a token here too, but this host isn't Anthropic's own, so the caller's value stays
  // as it is.
  EXPECT_EQ(request_for(model, context, options).headers.get("anthropic-beta"), "mine");
  EXPECT_FALSE(find_member(body_of(model, context, options), "cache_control"));

  model.base_url = "https://api.anthropic.com";
  // The token's flag follows the caller's value after a comma and doesn't replace it. The lookup
  // also shows that the case of header names makes no difference.
  EXPECT_EQ(request_for(model, context, options).headers.get("anthropic-beta"), "mine,oauth-2025-04-20");
  EXPECT_EQ(write_json(body_of(model, context, options).at("cache_control")),
            R"({"type":"ephemeral","ttl":"1h"})");
  // The mark on the whole body needs a tool result in the conversation as well as caching: a lone
  // user text goes without it, and so does retention `none`.
  EXPECT_FALSE(find_member(body_of(model, {.messages = {user("Hi")}}, options), "cache_control"));
  EXPECT_FALSE(
      find_member(body_of(model, context, {.cache_retention = CacheRetention::none}), "cache_control"));
}

TEST(AnthropicRequest, WritesAConversation) {
  // Holds one of each awkward thing: a blank user message and a blank text block, which both
  // vanish, a call id with a colon, a result of texts only, and one with an image. The tools are
  // given as "read", "ls" to show that they are written sorted by name.
  const ProviderContext context{
      .system_prompt = "Be \"brief\".",
      .messages = {user("Hi"), user(" "),
                   reply({ThinkingContent{"Hm", "sig"}, ThinkingContent{"?", "data", true}, TextContent{"I"},
                          TextContent{"\n"}, ToolCall{"1", "read", Json{{"a", 1.0}}},
                          ToolCall{"ls:2", "ls"}}),
                   result("1", {TextContent{"x"}, TextContent{"y"}}),
                   result("ls:2", {TextContent{"x"}, ImageContent{"AA", "image/png"}}), user("Go on")},
      .tools = {{.name = "read",
                 .description = "Reads",
                 .parameters = parse_json(R"({"properties":{},"x":1})").value()},
                {.name = "ls"}}};
  const auto request = request_for(a_model(), context, {.metadata = {{"user_id", "u"}}, .temperature = 1});
  EXPECT_EQ(request.url, "http://host/base/v1/messages");
  // "ls:2" becomes "ls_2" in the call and in its result alike, or the two would no longer match.
  // Both results share one user message, as they answer the same reply. Texts alone are joined by
  // a line break into a string, while an image calls for an array. The schema loses its "x" and
  // gains "type" and "required". Cache marks stand on the system prompt, the last tool and the
  // last user block.
  EXPECT_EQ(
      *request.body,
      R"({"model":"m","messages":[{"role":"user","content":"Hi"},{"role":"assistant","content":[)"
      R"({"type":"thinking","thinking":"Hm","signature":"sig"},{"type":"redacted_thinking","data":"data"},)"
      R"({"type":"text","text":"I"},{"type":"tool_use","id":"1","name":"read","input":{"a":1.0}},)"
      R"({"type":"tool_use","id":"ls_2","name":"ls","input":{}}]},{"role":"user","content":[)"
      R"({"type":"tool_result","tool_use_id":"1","content":"x\ny","is_error":false},)"
      R"({"type":"tool_result","tool_use_id":"ls_2","content":[{"type":"text","text":"x"},{"type":"image",)"
      R"("source":{"type":"base64","media_type":"image/png","data":"AA"}}],"is_error":false}]},)"
      R"({"role":"user","content":[{"type":"text","text":"Go on","cache_control":{"type":"ephemeral"}}]}],)"
      R"("max_tokens":64000,"stream":true,"system":[{"type":"text","text":"Be \"brief\".",)"
      R"("cache_control":{"type":"ephemeral"}}],"temperature":1.0,"tools":[{"name":"ls","description":"",)"
      R"("eager_input_streaming":true,"input_schema":{"type":"object","properties":{},"required":[]}},)"
      R"({"name":"read","description":"Reads","eager_input_streaming":true,"input_schema":{"type":"object",)"
      R"("properties":{},"required":[]},"cache_control":{"type":"ephemeral"}}],"metadata":{"user_id":"u"}})");
}

TEST(AnthropicRequest, MakesOtherModelsRepliesReadable) {
  // The reply names the model "other", so its signature is of no use to "m": thinking turns into
  // plain text, and redacted thinking, which has no readable text, is dropped.
  const ProviderContext context{
      .messages = {reply({ThinkingContent{"Hm", "sig"}, ThinkingContent{"?", "data", true},
                          ToolCall{"call:\xC3\xA9|1", "ls"}},
                         "other"),
                   result("call:\xC3\xA9|1", {TextContent{"x"}})}};
  // Three characters of the id are replaced, ":", "é" and "|", which makes three underscores. The
  // two bytes of "é" count as one character.
  EXPECT_EQ(messages_of(context),
            R"([{"role":"assistant","content":[{"type":"text","text":"Hm"},)"
            R"({"type":"tool_use","id":"call___1","name":"ls","input":{}}]},{"role":"user","content":[)"
            R"({"type":"tool_result","tool_use_id":"call___1","content":"x","is_error":false}]}])");
}

// The service refuses a reply that ends with thinking, and with it the whole conversation.
TEST(AnthropicRequest, EndsNoReplyWithThinking) {
  // In the first reply the blank text is dropped, which would leave the thinking last, so it is
  // written as text without its signature. In the second the redacted block at the end is left
  // out.
  const ProviderContext context{.messages = {reply({ThinkingContent{"Hm", "sig"}, TextContent{" "}}),
                                             reply({TextContent{"I"}, ThinkingContent{"?", "data", true}})}};
  EXPECT_EQ(messages_of(context), R"([{"role":"assistant","content":[{"type":"text","text":"Hm"}]},)"
                                  R"({"role":"assistant","content":[{"type":"text","text":"I"}]}])");
}

TEST(AnthropicRequest, GivesEachCallItsResultAndEachResultItsCall) {
  const std::string missing =
      R"({"type":"tool_result","tool_use_id":"2","content":"No result provided","is_error":true})";
  // Call "2" has no result before the next reply, so an error result is made up for it, and the
  // real one that comes later is dropped. The aborted reply goes, and the result of its call "3"
  // with it. An empty result is still a result: "1" gets an empty string and no error.
  const ProviderContext context{.messages = {reply({ToolCall{"1", "ls"}, ToolCall{"2", "ls"}}),
                                             result("1", {}),
                                             reply({ToolCall{"3", "ls"}}, "m", StopReason::aborted),
                                             result("3", {}), result("2", {}), user("Hi")}};
  EXPECT_EQ(messages_of(context),
            R"([{"role":"assistant","content":[{"type":"tool_use","id":"1","name":"ls","input":{}},)"
            R"({"type":"tool_use","id":"2","name":"ls","input":{}}]},{"role":"user","content":[)"
            R"({"type":"tool_result","tool_use_id":"1","content":"","is_error":false},)" +
                missing + R"(]},{"role":"user","content":"Hi"}])");
}

TEST(AnthropicRequest, PutsNotesWhereAModelCantSeeImages) {
  Model blind = a_model();
  blind.input = {InputModality::text};
  const ImageContent image{"AA", "image/png"};
  const ProviderContext context{
      .messages = {message(UserMessage{std::vector<Content>{image, image, TextContent{"?"}}}),
                   reply({ToolCall{"1", "ls"}}), result("1", {TextContent{"x"}, image})}};
  const Json messages = parse_json(messages_of(context, blind)).value();
  EXPECT_EQ(write_json(messages.at(0).at("content").at(0).at("text")),
            "\"(image omitted: model does not support images)\"");
  // Two images in a row leave a single note, so with "?" there are two blocks and not three.
  EXPECT_EQ(messages.at(0).at("content").as_array().size(), 2u);
  // In a tool result the note is joined to the text, which keeps the content a plain string.
  EXPECT_EQ(messages.at(2).at("content").at(0).at("content"),
            "x\n(tool image omitted: model does not support images)");
}

TEST(AnthropicRequest, LoadsToolsWhereAResultBroughtThem) {
  // "find" is already called when result "1" names it, so it doesn't count as brought in. "new"
  // does, and its tool is deferred.
  ProviderContext context{.messages = {reply({ToolCall{"1", "find"}, ToolCall{"2", "find"}}),
                                       result("1", {TextContent{"found"}}, {"new", "find"}),
                                       result("2", {TextContent{"x"}}, {"new"})},
                          .tools = {{.name = "new"}, {.name = "find"}}};
  const Json body = body_of(a_model(), context);
  // The first result that names "new" holds the reference in place of its text, and "found" moves
  // behind all results as a block of its own. Result "2" names "new" again but keeps its text, as
  // one reference is enough.
  EXPECT_EQ(
      write_json(body.at("messages").at(1).at("content")),
      R"([{"type":"tool_result","tool_use_id":"1","content":[{"type":"tool_reference","tool_name":"new"}],)"
      R"("is_error":false},{"type":"tool_result","tool_use_id":"2","content":"x","is_error":false},)"
      R"({"type":"text","text":"found","cache_control":{"type":"ephemeral"}}])");
  EXPECT_EQ(body.at("tools").at(0).at("name"), "find");
  EXPECT_EQ(body.at("tools").at(1).at("defer_loading"), true);

  // Without "find", "new" is the only tool left. It is then loaded from the start, and a reference
  // to it would have no purpose.
  context.tools.pop_back();  // one must be there from the start
  EXPECT_THAT(write_json(body_of(a_model(), context)), Not(HasSubstr("tool_reference")));
}

// Each expected text is a pair of "max_tokens" and "thinking", with null where no thinking is
// written.
TEST(AnthropicRequest, SharesTheOutputLimitWithThinking) {
  struct Case {
    std::optional<ThinkingLevel> level;
    std::optional<uint64_t> wanted;
    uint64_t model_limit;
    std::string expected;
  };
  using enum ThinkingLevel;
  // The wanted output is raised by the level's budget, and at least 1,024 tokens stay free for the
  // answer. High with 1,000 gives 1,000 + 16,384 = 17,384, of which 17,384 - 1,024 = 16,360 go to
  // thinking; low with 900 gives 900 + 2,048 = 2,948 and 1,924. A budget below 1,024 switches
  // thinking off: a limit of 2,048 just allows it, 2,047 doesn't. A wanted 0 becomes 1.
  const Case cases[] = {
      {high, 1000, 64'000, R"([17384,{"type":"enabled","budget_tokens":16360,"display":"summarized"}])"},
      {high, {}, 8192, R"([8192,{"type":"enabled","budget_tokens":7168,"display":"summarized"}])"},
      {max, {}, 64'000, R"([64000,{"type":"enabled","budget_tokens":16384,"display":"summarized"}])"},
      {high, {}, 2048, R"([2048,{"type":"enabled","budget_tokens":1024,"display":"summarized"}])"},
      {high, {}, 2047, "[2047,null]"},
      {minimal, 900, 64'000, "[900,null]"},
      {low, 900, 64'000, R"([2948,{"type":"enabled","budget_tokens":1924,"display":"summarized"}])"},
      {off, 1000, 64'000, R"([1000,{"type":"disabled"}])"},
      {{}, 0, 64'000, "[1,null]"},
  };
  for (const auto& [level, wanted, model_limit, expected] : cases) {
    Model model = a_model();
    model.max_tokens = model_limit;
    const Json body = body_of(model, {.messages = {user("Hi")}}, {.max_tokens = wanted, .reasoning = level});
    const Json* thinking = find_member(body, "thinking");
    EXPECT_EQ(write_json(JsonArray{body.at("max_tokens"), thinking ? *thinking : Json()}), expected);
  }
  // What the conversation takes of the window is no longer there for the answer.
  const std::string long_text(780'000, 'x');
  // The figure fits four characters to a token and 4,096 tokens held back: 780,000 / 4 = 195,000,
  // and 200,000 - 195,000 - 4,096 = 904.
  EXPECT_EQ(body_of(a_model(), {.messages = {user(long_text)}}).at("max_tokens"), 904);
}

TEST(AnthropicRequest, SaysNoToModelsThatThinkByThemselves) {
  Model model = a_model();
  AnthropicMessagesCompat compat;
  compat.force_adaptive_thinking = true;
  model.compat = compat;
  const auto thinking = [&] {
    return write_json(member_or_null(body_of(model, {.messages = {user("Hi")}}), "thinking"));
  };
  // No level is asked for, yet thinking is refused in so many words. For a model without this
  // setting, the member is left out in the same case.
  EXPECT_EQ(thinking(), R"({"type":"disabled"})");
  // A level mapped to nothing is one the model doesn't take, so "off" can't be written and the
  // member disappears.
  model.thinking_level_map = {{ThinkingLevel::off, std::nullopt}};  // not even that
  EXPECT_EQ(thinking(), "null");
}

TEST(AnthropicRequest, SendsTheRightHeaders) {
  Model model = a_model();
  // One header of each kind: "User-Agent" from the model is kept, while its "X-Api-Key" has to
  // give way to the key that is passed in.
  model.headers = {{"User-Agent", "mine"}, {"X-Api-Key", "old"}};
  AnthropicMessagesCompat compat;
  compat.send_session_affinity_headers = true;
  compat.supports_eager_tool_input_streaming = false;
  model.compat = compat;
  const auto request = request_for(model, {.tools = {{.name = "ls"}}},
                                   {.cache_key = "session", .reasoning = ThinkingLevel::low});
  const http::Headers& headers = request.headers;
  EXPECT_EQ(headers.get("x-api-key"), "key");
  EXPECT_EQ(headers.get("user-agent"), "mine");
  EXPECT_EQ(headers.get("x-session-affinity"), "session");
  // Both flags share one header, separated by a comma. The tool can't ask for eager streaming
  // itself here, as the model's settings rule that out.
  EXPECT_EQ(headers.get("anthropic-beta"),
            "fine-grained-tool-streaming-2025-05-14,interleaved-thinking-2025-05-14");
  EXPECT_EQ(headers.get("content-type"), "application/json");

  EXPECT_EQ(make_request(a_model(), {}, {}, std::nullopt, nullptr).error().message,
            "No API key for provider: p");
  // A caller who brings an "Authorization" header needs no key, so the same call without one
  // succeeds.
  EXPECT_TRUE(make_request(a_model(), {}, {.headers = {{"Authorization", "x"}}}, std::nullopt, nullptr));
}

}  // namespace
}  // namespace corvid::anthropic
