/*
 * Builds requests from a small model and conversation and compares the JSON body, URL and headers
 * with what an endpoint should get. Two tests send the same whole conversation, once with plain
 * settings and once with several switches turned, so their expected bodies show what a switch
 * changes. The others vary the base URL, the writer of a reply, the provider and the credentials.
 * A test that needs another model changes its own copy, so their order doesn't matter.
 */
#include "ai/providers/openai/completions_request.h"

#include <gmock/gmock.h>

namespace corvid::openai {
namespace {

Model a_model() {
  return {.id = "m",
          .api = "openai-completions",
          .provider = "p",
          .base_url = "http://host/v1/",
          .reasoning = true,
          .input = {InputModality::text, InputModality::image},
          .max_tokens = 4096};
}

SharedMessage message(AgentMessage message) {
  return std::make_shared<const AgentMessage>(std::move(message));
}

const ImageContent image{"AA", "image/png"};
// Gathers awkward cases: an empty text, a call with a 50-character id, no name, broken arguments
// and no result, a result that is just an image, and an aborted reply with a call of its own. A
// change here changes two expected bodies, and the Copilot test relies on the first three
// messages.
const ProviderContext conversation{
    .system_prompt = "S",
    .messages = {message(UserMessage{std::vector<Content>{TextContent{"Look"}, TextContent(), image}}),
                 message(AssistantMessage{
                     .content = {ThinkingContent{"Hm"}, ToolCall{"1", "ls", Json{{"a", 1}}},
                                 ToolCall{.id = std::string(50, 'x'), .arguments = Json("{")}}}),
                 message(ToolResultMessage{.tool_call_id = "1", .tool_name = "ls", .content = {image}}),
                 message(UserMessage{SharedText("Go on")}),
                 message(AssistantMessage{.content = {TextContent{"I"}, ToolCall{"2", "ls"}},
                                          .stop_reason = StopReason::aborted})},
    .tools = {{.name = "ls", .description = "Lists", .parameters = Json{{"type", "object"}}}}};

// The key is needed because a request without credentials fails and has no body to give.
std::string body_of(const Model& model, const StreamOptions& options = {}) {
  return *make_completions_request({.api_key = "k"}, model, conversation, options)->body;
}

// The empty text, the thinking and the aborted reply's call are left out. The long id becomes a
// short one that its result shares, and that result is made up ahead of the next user message. The
// image moves out of the tool message into a user message that follows both results.
TEST(CompletionsRequest, WritesAConversation) {
  // Compares text, so the order of members counts too. Level max goes out as "high", and the
  // tool's schema gains an empty "properties".
  EXPECT_EQ(
      body_of(a_model(), {.temperature = 0.5, .reasoning = ThinkingLevel::max}),
      R"({"model":"m","messages":[{"role":"system","content":"S"},{"role":"user","content":[{"type":"text",)"
      R"("text":"Look"},{"type":"image_url","image_url":{"url":"data:image/png;base64,AA"}}]},)"
      R"({"role":"assistant","content":null,"tool_calls":[{"id":"1","type":"function","function":{"name":"ls",)"
      R"("arguments":"{\"a\":1}"}},{"id":"call_m5qwh21sb26kx","type":"function","function":{"name":"unknown",)"
      R"~("arguments":"{}"}}]},{"role":"tool","tool_call_id":"1","content":"(see attached image)"},)~"
      R"({"role":"tool","tool_call_id":"call_m5qwh21sb26kx","content":"No result provided"},)"
      R"({"role":"user","content":[{"type":"text","text":"Attached image(s) from tool result:"},)"
      R"({"type":"image_url","image_url":{"url":"data:image/png;base64,AA"}}]},)"
      R"({"role":"user","content":"Go on"},{"role":"assistant","content":"I"}],"stream":true,)"
      R"("stream_options":{"include_usage":true},"max_completion_tokens":4096,"temperature":0.5,)"
      R"("reasoning_effort":"high","tools":[{"type":"function","function":{"name":"ls","description":"Lists",)"
      R"("parameters":{"type":"object","properties":{}}}}]})");
}

TEST(CompletionsRequest, FollowsTheSwitchesOfAnEndpoint) {
  Model model = a_model();
  OpenaiCompletionsCompat compat;
  // Thinking now goes out both as a text part and as reasoning_content. A reply without thinking
  // gets a single space there, as the one that says "I" shows.
  compat.supports_store = compat.supports_developer_role = compat.requires_tool_result_name =
      compat.requires_assistant_after_tool_result = compat.requires_thinking_as_text =
          compat.requires_reasoning_content = compat.reasoning_counts_toward_max_tokens = true;
  // Takes stream_options and reasoning_effort out of the body.
  compat.supports_usage_in_streaming = compat.supports_reasoning_effort = false;
  // The limit goes under its other name, and because reasoning counts toward it, 4096 grows by
  // 16384 to 20480.
  compat.max_tokens_field = MaxTokensField::max_tokens;
  compat.thinking_format = OpenaiThinkingFormat::deepseek;
  model.compat = compat;
  // The model's temperature of 0.2 wins over the 1 in the options and keeps the usual place, while
  // top_p lands at the end.
  model.sampling_params = {{"top_p", 0.9}, {"temperature", 0.2}};
  // Expected twice: before the user message that carries the result's image, and again after it.
  const std::string replied = R"({"role":"assistant","content":"I have processed the tool results."},)";
  const std::string body = body_of(model, {.temperature = 1, .reasoning = ThinkingLevel::high});
  EXPECT_EQ(
      body,
      R"({"model":"m","messages":[{"role":"developer","content":"S"},{"role":"user","content":[{"type":"text",)"
      R"("text":"Look"},{"type":"image_url","image_url":{"url":"data:image/png;base64,AA"}}]},)"
      R"({"role":"assistant","content":[{"type":"text","text":"Hm"}],"tool_calls":[{"id":"1",)"
      R"("type":"function","function":{"name":"ls","arguments":"{\"a\":1}"}},{"id":"call_m5qwh21sb26kx",)"
      R"("type":"function","function":{"name":"unknown","arguments":"{}"}}],"reasoning_content":"Hm"},)"
      R"~({"role":"tool","tool_call_id":"1","content":"(see attached image)","name":"ls"},)~"
      R"({"role":"tool","tool_call_id":"call_m5qwh21sb26kx","content":"No result provided","name":"unknown"},)" +
          replied +
          R"({"role":"user","content":[{"type":"text","text":"Attached image(s) from tool result:"},)"
          R"({"type":"image_url","image_url":{"url":"data:image/png;base64,AA"}}]},)" +
          replied +
          R"({"role":"user","content":"Go on"},{"role":"assistant","content":[{"type":"text","text":"I"}],)"
          R"("reasoning_content":" "}],"stream":true,"max_tokens":20480,"temperature":0.2,)"
          R"("thinking":{"type":"enabled"},"tools":[{"type":"function","function":{"name":"ls",)"
          R"("description":"Lists","parameters":{"type":"object","properties":{}}}}],"store":false,"top_p":0.9})");
}

// A path part counts as a version when a digit follows the v, so v2beta is kept while vx gets /v1
// added. The same goes for openai unless a version stands before it.
TEST(CompletionsRequest, FindsTheEndpoint) {
  const std::pair<std::string, std::string> cases[] = {
      {"http://host/v1/", "http://host/v1/chat/completions"},
      {"http://host/v2beta", "http://host/v2beta/chat/completions"},
      {"http://host/api", "http://host/api/v1/chat/completions"},
      {"http://host/vx", "http://host/vx/v1/chat/completions"},
      {"http://host/chat/completions/", "http://host/chat/completions"},
      {"http://host/v1beta/openai/", "http://host/v1beta/openai/chat/completions"},
      {"http://host/openai", "http://host/openai/v1/chat/completions"},
  };
  Model model = a_model();
  for (const auto& [base, url] : cases) {
    model.base_url = base;
    EXPECT_EQ(make_completions_request({.api_key = "k"}, model, {}, {})->url, url);
  }
}

// A reply goes back unchanged to the model that wrote it. For another one the id is cut at the bar
// and the dot and colon become underscores, so functions.ls:0|fc_1 turns into functions_ls_0, and
// the signature and reasoning details are dropped. A result must follow its call to the new id.
TEST(CompletionsRequest, GivesBackOnlyItsOwnIdsAndSignatures) {
  const Json details = parse_json(R"([{"type":"reasoning.encrypted","data":"d"}])").value();
  // Puts what matters into one line: the id of each call with its extra_content, the ids of the
  // tool messages, then the reasoning details or null.
  const auto sent_for = [&](std::string_view writer, std::string_view base_url) {
    Model model = a_model();
    model.base_url = base_url;
    const ProviderContext context{
        .messages = {
            message(AssistantMessage{.content = {ToolCall{.id = "functions.ls:0|fc_1",
                                                          .name = "ls",
                                                          .thought_signature = R"({"google":{"a":1}})"},
                                                 ToolCall{"aB3456789", "ls"}},
                                     .api = "openai-completions",
                                     .provider = "p",
                                     .model = std::string(writer),
                                     .reasoning_details = details}),
            message(
                ToolResultMessage{.tool_call_id = "functions.ls:0|fc_1", .content = {TextContent{"x"}}})}};
    const Json messages = parse_json(*make_completions_request({.api_key = "k"}, model, context, {})->body)
                              .value()
                              .at("messages");
    std::string ids;
    for (const Json& call : messages.at(0).at("tool_calls").as_array()) {
      ids.append(call.at("id").as_string()).append(" ");
      if (const Json* extra = find_member(call, "extra_content")) ids += write_json(*extra) + " ";
    }
    // The context has one result; the second tool message is the one added for the unanswered
    // call.
    for (const Json& result : {messages.at(1), messages.at(2)})
      ids.append(result.at("tool_call_id").as_string()).append(" ");
    return ids + write_json(member_or_null(messages.at(0), "reasoning_details"));
  };
  EXPECT_EQ(sent_for("m", "http://host"),
            R"(functions.ls:0|fc_1 {"google":{"a":1}} aB3456789 functions.ls:0|fc_1 aB3456789 )"
            R"([{"type":"reasoning.encrypted","data":"d"}])");
  EXPECT_EQ(sent_for("other", "http://host"), "functions_ls_0 aB3456789 functions_ls_0 aB3456789 null");
  // Ids for this host have nine letters or digits, so aB3456789 fits already and stays.
  EXPECT_THAT(sent_for("other", "http://api.mistral.ai/v1"),
              testing::MatchesRegex("([0-9a-z]{9}) aB3456789 [0-9a-z]{9} aB3456789 null"));
}

// It charges for questions, and refuses pictures that it wasn't told of.
TEST(CompletionsRequest, TellsCopilotWhoAsksAndWhatItHolds) {
  Model model = a_model();
  const auto headers_for = [&](const ProviderContext& context) {
    const auto request = make_completions_request({.api_key = "k"}, model, context, {});
    return fmt::format("{} {}", request->headers.get("x-initiator"),
                       request->headers.get("copilot-vision-request"));
  };
  // The text imitates an image part. The vision header must depend on real images, not on these
  // words turning up in the body.
  const SharedMessage asked = message(UserMessage{SharedText(R"("type":"image_url")")});
  EXPECT_EQ(headers_for({.messages = {asked}}), " ");
  model.provider = "github-copilot";
  EXPECT_EQ(headers_for({.messages = {asked}}), "user ");
  ProviderContext at_work = conversation;
  // Leaves the question with its image, the calls and a tool result. The last message isn't the
  // user's, so the initiator is the agent.
  at_work.messages.resize(3);
  EXPECT_EQ(headers_for(at_work), "agent true");
}

TEST(CompletionsRequest, AsksForCredentials) {
  Model model = a_model();
  EXPECT_EQ(make_completions_request({}, model, {}, {}).error().message, "No API key for provider: p");
  // A key in the model's own headers counts as credentials, so no API key is asked for and no
  // authorization header is made up.
  model.headers = {{"X-API-Key", "mine"}};
  EXPECT_FALSE(make_completions_request({}, model, {}, {})->headers.has("authorization"));
  // The API key wins over an Authorization header from the options.
  const auto request =
      make_completions_request({.api_key = "k"}, model, {}, {.headers = {{"Authorization", "old"}}});
  EXPECT_EQ(request->headers.get("authorization"), "Bearer k");
  EXPECT_TRUE(request->headers.has("user-agent"));
}

}  // namespace
}  // namespace corvid::openai
