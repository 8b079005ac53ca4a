#include "ai/providers/openai/responses_request.h"

#include <gmock/gmock.h>

namespace corvid::openai {
namespace {

Model a_model() {
  OpenaiResponsesCompat compat;
  compat.supports_openai_grammar_tools = compat.supports_strict_mode = true;
  return {.id = "m",
          .api = "openai-responses",
          .provider = "p",
          .base_url = "http://host/api/",
          .reasoning = true,
          .input = {InputModality::text, InputModality::image},
          .max_tokens = 4096,
          .sampling_params = {{"store", true}, {"top_p", 0.9}},
          .compat = compat};
}

SharedMessage message(AgentMessage message) {
  return std::make_shared<const AgentMessage>(std::move(message));
}
SharedMessage reply(std::vector<Content> content, std::string_view provider = "p",
                    std::string_view model = "m") {
  return message(AssistantMessage{.content = std::move(content),
                                  .api = "openai-responses",
                                  .provider = std::string(provider),
                                  .model = std::string(model)});
}
SharedMessage result(std::string_view id, std::vector<Content> content) {
  return message(ToolResultMessage{.tool_call_id = std::string(id), .content = std::move(content)});
}

const Json text_schema =
    parse_json(R"({"type":"object","required":["text"],"properties":{"text":{"type":"string"}}})").value();
const std::vector<Tool> tools{
    {.name = "patch",
     .parameters = text_schema,
     .constrained_sampling =
         GrammarSampling{{{GrammarSyntax::openai_lark, " "}, {GrammarSyntax::openai_regex, "a+"}}}},
    {.name = "ls", .parameters = text_schema, .constrained_sampling = JsonSchemaSampling()}};

TEST(ResponsesRequest, WritesAConversation) {
  const ImageContent image{"AA", "image/png"};
  const ProviderContext context{
      .system_prompt = "S",
      .messages = {message(UserMessage{std::vector<Content>{TextContent{"Look"}, TextContent(), image}}),
                   reply({ThinkingContent{"Hm", R"({"type":"reasoning","id":"rs"})"},
                          TextContent{"I", R"({"v":1,"id":"msg","phase":"commentary"})"}, TextContent{"we"},
                          ToolCall{"call_1|ctc_1", "patch", Json{{"text", "aa"}}},
                          ToolCall{"call_2|fc_2", "ls"}}),
                   result("call_1|ctc_1", {TextContent{"x"}, TextContent{"y"}, image})},
      .tools = tools};
  const auto request =
      make_responses_request({.api_key = "k"}, a_model(), context,
                             {.max_tokens = 5, .cache_key = "c", .reasoning = ThinkingLevel::low});
  EXPECT_EQ(request->url, "http://host/api/v1/responses");
  EXPECT_EQ(
      *request->body,
      R"({"model":"m","input":[{"role":"user","content":[{"type":"input_text","text":"Look"},)"
      R"({"type":"input_image","detail":"auto","image_url":"data:image/png;base64,AA"}]},)"
      R"({"type":"reasoning","id":"rs"},{"type":"message","role":"assistant","content":[{"type":"output_text",)"
      R"("text":"I","annotations":[]}],"status":"completed","id":"msg","phase":"commentary"},)"
      R"({"type":"message","role":"assistant","content":[{"type":"output_text","text":"we","annotations":[]}],)"
      R"("status":"completed","id":"msg_nimbo_0_1"},{"type":"custom_tool_call","call_id":"call_1",)"
      R"("name":"patch","input":"aa","id":"ctc_1"},{"type":"function_call","call_id":"call_2","name":"ls",)"
      R"("arguments":"{}","id":"fc_2"},{"type":"custom_tool_call_output","call_id":"call_1","output":[)"
      R"({"type":"input_text","text":"x\ny"},{"type":"input_image","detail":"auto",)"
      R"("image_url":"data:image/png;base64,AA"}]},{"type":"function_call_output","call_id":"call_2",)"
      R"("output":"No result provided"}],"stream":true,"store":true,"include":["reasoning.encrypted_content"],"instructions":"S",)"
      R"("prompt_cache_key":"c",)"
      R"("max_output_tokens":16,"reasoning":{"effort":"low"},"tools":[{"type":"custom","name":"patch",)"
      R"("description":"","format":{"type":"grammar","syntax":"regex","definition":"a+"}},{"type":"function",)"
      R"("name":"ls","description":"","parameters":{"type":"object","required":["text"],)"
      R"("properties":{"text":{"type":"string"}},"additionalProperties":false},"strict":true}],"top_p":0.9})");
}

// The service refuses reasoning without what it led to.
TEST(ResponsesRequest, LeavesOutReasoningThatLedToNothing) {
  const std::string item = R"({"type":"reasoning","id":"rs"})";
  const ProviderContext context{.messages = {reply({ThinkingContent{"", item}}),
                                             reply({ThinkingContent{"", item}, ToolCall{"1", "ls"}})}};
  const auto request = make_responses_request({.api_key = "k"}, a_model(), context, {});
  const Json input = parse_json(*request->body).value().at("input");
  EXPECT_EQ(write_json(input.at(0)), item);
  EXPECT_EQ(input.at(1).at("type"), "function_call");
}

// The service knows a text by its id, and refuses it without the reasoning that led to it.
TEST(ResponsesRequest, NamesTextsAnewWithoutTheirReasoning) {
  const auto id_for = [](std::string_view model, std::vector<Content> thinking) {
    thinking.push_back(TextContent{"I", R"({"v":1,"id":"msg"})"});
    const ProviderContext context{.messages = {reply(std::move(thinking), "p", model)}};
    const auto request = make_responses_request({.api_key = "k"}, a_model(), context, {});
    return std::string(parse_json(*request->body).value().at("input").as_array().back().at("id").as_string());
  };
  const ThinkingContent thinking{"", R"({"type":"reasoning","id":"rs"})"};
  EXPECT_EQ(id_for("m", {thinking}), "msg");
  EXPECT_EQ(id_for("other", {thinking}), "msg_nimbo_0");
  EXPECT_EQ(id_for("other", {}), "msg");
}

TEST(ResponsesRequest, NamesNoCallWithoutItsReasoning) {
  Model model = a_model();
  const ThinkingContent thinking{"Hm", R"({"type":"reasoning","id":"rs"})"};
  const ProviderContext context{.messages = {reply({thinking, TextContent{" ", R"({"v":1,"id":"msg"})"}}),
                                             reply({TextContent{"I", R"({"v":1,"id":"msg"})"}, thinking,
                                                    ToolCall{"call_1|fc_1", "ls"}})}};
  const auto ids = [&] {
    std::string ids;
    const auto request = make_responses_request({.api_key = "k"}, model, context, {});
    const Json body = parse_json(*request->body).value();
    for (const Json& item : body.at("input").as_array())
      ids.append(string_member(item, "id").value_or("none")).append(" ");
    return ids;
  };
  EXPECT_EQ(ids(), "msg_nimbo_0 msg_nimbo_0_1 msg rs fc_1 none ");
  model.reasoning = false;  // as far as we know, so that we can't bring it again
  EXPECT_EQ(ids(), "msg_nimbo_0 msg_nimbo_0_1 msg none none ");
}

// Silence means that a tool's schema is strict there, and the model fills in what it would leave out.
TEST(ResponsesRequest, TellsOpenaiWhichToolsAreNotStrict) {
  Model model = a_model();
  const ProviderContext context{.tools = {{.name = "ls"}, tools[0], tools[1]}};
  const auto strict = [&] {
    const auto request = make_responses_request({.api_key = "k"}, model, context, {});
    const Json body = parse_json(*request->body).value();
    std::string told;
    for (const Json& tool : body.at("tools").as_array())
      told += write_json(member_or_null(tool, "strict")) + " ";
    return told;
  };
  EXPECT_EQ(strict(), "null null true ");
  model.base_url = "https://api.openai.com/v1";
  EXPECT_EQ(strict(), "false null true ");
}

TEST(ResponsesRequest, GivesCallsTheIdsThatTheServiceKnows) {
  struct Case {
    std::string id, provider, model, tool, expected;
  };
  const Case cases[] = {
      {"call_a|fc_123", "p", "m", "ls", "call_a fc_123"},
      {"call_a|fc_123", "p", "other", "ls", "call_a "},
      {"call_a|fc_123", "other", "m", "ls", "call_a fc_1rdofl04o64wq"},
      {"call_a|ctc_9", "p", "other", "patch", "call_a ctc_9"},
      {"call_a|ctc_9", "p", "m", "ls", "call_a "},
      {"call_a|fc_1|2", "p", "m", "ls", "call_a_fc_1_2 "},
      {"toolu.1!!", "p", "m", "ls", "toolu_1 "},
      {"\xC3\xA9", "p", "m", "ls", "call_unknown "},
  };
  for (const auto& [id, provider, model, tool, expected] : cases) {
    const ProviderContext context{.messages = {reply({ToolCall{id, tool}}, provider, model)}, .tools = tools};
    const auto request = make_responses_request({.api_key = "k"}, a_model(), context, {});
    const Json input = parse_json(*request->body).value().at("input");
    EXPECT_EQ(std::string(input.at(0).at("call_id").as_string()) + " " +
                  std::string(string_member(input.at(0), "id").value_or("")),
              expected);
    EXPECT_EQ(input.at(0).at("call_id"), input.at(1).at("call_id"));
  }
}

}  // namespace
}  // namespace corvid::openai
