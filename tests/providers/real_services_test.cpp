// What single services want, each as the scripted server plays it when it is asked in their place.
#include <gmock/gmock.h>

#include "http/proxy.h"
#include "providers/harness.h"

namespace corvid::test {
namespace {

class RealServices : public testing::Test {
 protected:
  ~RealServices() override { http::set_process_http_proxy(std::nullopt); }

  void reach_through(const ModelServer& server) { http::set_process_http_proxy(server.url()); }
};

SharedMessage answer(std::string_view id, std::string_view text) {
  return std::make_shared<const AgentMessage>(
      ToolResultMessage{.tool_call_id = std::string(id), .tool_name = "ls", .content = {TextContent{text}}});
}

TEST_F(RealServices, GetBackWhatTheyWantWithTheirCalls) {
  const std::pair<std::string_view, std::string> services[] = {
      {"google-generative-ai", "http://generativelanguage.googleapis.com/v1beta"},
      {"mistral-conversations", "http://api.mistral.ai"},
      {model_api::openai_completions, "http://openrouter.ai/api/v1"},
  };
  for (const auto& [api, url] : services) {
    SCOPED_TRACE(url);
    ModelScript script({ModelReply{{Call{"ls", "{}"}}}});
    script.set_last_answer(ModelReply{{Say{"done"}}});
    const ModelServer server(script);
    reach_through(server);
    const Model model = as_asked(model_at(api, url));
    ProviderContext context{.messages = {user_says("Hello")}};
    const auto reply = ask(model, context).final_message();
    ASSERT_EQ(reply->stop_reason, StopReason::tool_use) << reply->error_message.value_or("");

    // As it is read from the session's file.
    const auto stored = from_json<AssistantMessage>(to_json(*reply)).value();
    const std::string id = collect_tool_calls(stored.content).at(0).id;
    context.messages.push_back(std::make_shared<const AgentMessage>(stored));
    context.messages.push_back(answer(id, "a"));
    EXPECT_EQ(ask(model, context).final_message()->error_message, std::nullopt);
    context.messages.push_back(user_says("And now?"));
    EXPECT_EQ(ask(model, context).final_message()->error_message, std::nullopt);
  }
}

TEST_F(RealServices, TakeToolsWhateverTheirSchemasSay) {
  const Json odd =
      parse_json(R"({"not":{},"anyOf":[{"properties":{"ids":{"type":"array"}}},{"$ref":"#/$defs/a"}],)"
                 R"("$defs":{"a":{"properties":{"name":{"type":"string"}}}}})")
          .value();
  ModelScript script;
  script.set_last_answer(ModelReply{{Say{"done"}}});
  const ModelServer server(script);
  for (const std::string_view api : all_apis) {
    const ProviderContext context{.messages = {user_says("Hello")},
                                  .tools = {{.name = "odd", .parameters = odd}}};
    EXPECT_EQ(ask(model_at(api, server.url("")), context).final_message()->error_message, std::nullopt)
        << api;
    const auto sent = server.request(server.request_count() - 1);
    EXPECT_THAT(sent->body, testing::AllOf(testing::HasSubstr("ids"), testing::HasSubstr("name")));
  }
}

// Nobody has said that the model reads pictures. Only its service knows.
TEST_F(RealServices, GetNotesInPlaceOfPicturesThatTheyRefuse) {
  std::vector<std::string> asked;
  const ModelServer server([&](const RecordedRequest& request) {
    const bool picture = request.body.contains("image_url");
    EXPECT_THAT(request.body, testing::HasSubstr("tool image omitted"));
    asked.push_back(picture ? "picture" : request.body.contains("(image omitted") ? "note" : "text");
    if (picture) return Reply{.status = 404, .steps = {"No endpoints found that support image input"}};
    return tell({{Say{"fine"}}}, request);
  });
  Model model = model_at(model_api::openai_completions, server.url(""));
  model.input = {InputModality::text};
  const ImageContent picture{"AA", "image/png"};
  const ProviderContext context{
      .messages = {new_user_message("Look", {picture}),
                   std::make_shared<const AgentMessage>(AssistantMessage{.content = {ToolCall{"1", "read"}}}),
                   std::make_shared<const AgentMessage>(
                       ToolResultMessage{.tool_call_id = "1", .content = {picture}})}};
  for (int i = 0; i < 2; ++i) EXPECT_EQ(ask(model, context).final_message()->error_message, std::nullopt);
  EXPECT_THAT(asked, testing::ElementsAre("picture", "note", "note"));
}

// Without them it would have fitted, but that says nothing of what the model can see.
TEST_F(RealServices, SeePicturesAgainAfterAPromptThatWasTooLong) {
  const ModelServer server([&](const RecordedRequest& request) {
    if (request.body.contains("Long") && request.body.contains("image_url"))
      return Reply{.status = 400, .steps = {"maximum context length"}};
    return tell({{Say{"fine"}}}, request);
  });
  Model model = model_at(model_api::openai_completions, server.url(""));
  model.input = {InputModality::text};
  for (const char* text : {"Long", "Look"})
    (void)ask(model, {.messages = {new_user_message(text, {{"AA", "image/png"}})}}).final_message();
  EXPECT_THAT(server.request(server.request_count() - 1)->body, testing::HasSubstr("image_url"));
}

struct Wanted {
  std::string_view api;
  std::string refusal;
  bool (*taken)(const std::string& body);
  uint64_t window = 200'000;
};

// Each says once what it wants, and gets it from then on.
TEST_F(RealServices, GetWhatTheyAskForWhenTheyRefuse) {
  const auto no_limit = [](const std::string& body) {
    return !body.contains("_tokens\":64000") && !body.contains("_tokens\":1");
  };
  const Wanted services[] = {
      {model_api::openai_completions, "The `reasoning_content` in the thinking mode must be passed back",
       [](const std::string& body) { return body.contains(R"("reasoning_content":"Hm")"); }},
      {model_api::openai_completions, "This model's maximum context length is 8192 tokens", no_limit},
      {model_api::openai_responses, "This model's maximum context length is 8192 tokens", no_limit},
      {model_api::openai_responses, "The encrypted content gAAA could not be verified",
       [](const std::string& body) { return !body.contains(R"("encrypted_content":"e")"); }},
      {model_api::anthropic_messages, "input length and `max_tokens` exceed context limit: 9 + 64000 > 8192",
       [](const std::string& body) { return body.contains(R"("max_tokens":4096)"); }},
      {model_api::anthropic_messages, "messages.1.content.0: Invalid `signature` in `thinking` block",
       [](const std::string& body) { return !body.contains("signature") && !body.contains("budget"); }},
      {model_api::anthropic_messages, "tools.0.eager_input_streaming: Extra inputs are not permitted",
       [](const std::string& body) { return !body.contains("eager_input_streaming"); }},
      {model_api::anthropic_messages, "Use \"thinking.type.adaptive\" and \"output_config.effort\"",
       [](const std::string& body) { return body.contains(R"("effort":"high")"); }},
      {model_api::anthropic_messages,
       "input length and `max_tokens` exceed context limit: 40000 + 64000 > 100000",
       [](const std::string& body) { return body.contains(R"("max_tokens":47)"); }, 100'000},
  };
  // Some have sent a good status before they look at the request.
  const auto refuse = [](const std::string& reason, bool late) {
    if (!late) return Reply{.status = 400, .steps = {reason}};
    const Json error{{"error", {{"message", reason}}}};
    return Reply{.steps = {fmt::format("data: {}\n\n", write_json(error))}};
  };
  for (size_t i = 0; i < 2 * std::size(services); ++i) {
    const auto& [api, refusal, taken, window] = services[i / 2];
    const ModelServer server([&](const RecordedRequest& request) {
      return taken(request.body) ? tell({{Say{"fine"}}}, request) : refuse(refusal, /*late=*/i % 2 == 1);
    });
    Model model = model_at(api, server.url(""));
    model.context_window = window;
    const AssistantMessage call{
        .content = {ThinkingContent{"Hm", R"({"type":"reasoning","encrypted_content":"e"})"},
                    ToolCall{"1", "ls"}},
        .api = model.api,
        .provider = model.provider,
        .model = model.id};
    const ProviderContext context{
        .messages = {user_says("Hello"), std::make_shared<const AgentMessage>(call), answer("1", "a")},
        .tools = {{.name = "ls"}}};
    for (int times = 0; times < 2; ++times)
      EXPECT_EQ(ask(model, context, {.reasoning = ThinkingLevel::high}).final_message()->error_message,
                std::nullopt);
    EXPECT_EQ(server.request_count(), 3u) << refusal;
  }
}

TEST_F(RealServices, AreAskedOnceMoreForEachReasonAndNeverWithoutOne) {
  std::string refusal;
  const ModelServer server([&](const RecordedRequest& request) {
    refusal = request.body.contains("image_url")            ? "unknown variant `image_url`"
              : request.body.contains("_tokens\":64000")    ? "maximum context length"
              : !request.body.contains("reasoning_content") ? "reasoning_content is missing"
                                                            : "Your key can't do this";
    return Reply{.status = 400, .steps = {refusal}};
  });
  Model model = model_at(model_api::openai_completions, server.url(""));
  model.input = {InputModality::text};
  ProviderContext context{.messages = {new_user_message("Look", {{"AA", "image/png"}}),
                                       std::make_shared<const AgentMessage>(
                                           AssistantMessage{.content = {TextContent{"I see"}}})}};
  for (const size_t requests : {4, 8}) {  // nothing is learned from what wasn't taken
    EXPECT_THAT(*ask(model, context).final_message()->error_message, testing::HasSubstr("Your key"));
    EXPECT_EQ(server.request_count(), requests);
  }
  model.api = model_api::openai_responses;
  context.messages.resize(1);
  EXPECT_TRUE(ask(model, context).final_message()->error_message);
  EXPECT_EQ(server.request_count(), 10u);
}

// Thoughts can be read only with the key that they were made for.
TEST_F(RealServices, ForgetThoughtsEachTimeTheKeyChanges) {
  const ModelServer server([&](const RecordedRequest& request) {
    const std::string key(request.header("x-api-key"));
    for (const char* other : {"one", "two"})
      if (other != key && request.body.contains(fmt::format(R"("signature":"{}")", other)))
        return Reply{.status = 400, .steps = {"Invalid `signature` in `thinking` block"}};
    return tell({{Think{.text = "Hm", .signature = key}, Say{"fine"}}}, request);
  });
  const Model model = model_at(model_api::anthropic_messages, server.url(""));
  ProviderContext context;
  std::vector<size_t> asked;
  for (const char* key : {"one", "one", "two", "two", "one", "one"}) {
    context.messages.push_back(user_says("Go on"));
    AssistantMessage reply = *ask(model, context, {.api_key = key}).final_message();
    EXPECT_EQ(reply.error_message, std::nullopt);
    reply.timestamp = context.messages.size();
    context.messages.push_back(std::make_shared<const AgentMessage>(std::move(reply)));
    asked.push_back(server.request_count());
  }
  EXPECT_THAT(asked, testing::ElementsAre(1, 2, 4, 5, 7, 8));
  // The newest thoughts go back.
  EXPECT_THAT(server.request(7)->body, testing::HasSubstr(R"("signature":"one")"));
}

// Newer models sign their thoughts over all that stood before them.
TEST_F(RealServices, LeaveOutThoughtsThatAChangedConversationNoLongerFits) {
  std::vector<std::string> asked;
  const ModelServer server([&](const RecordedRequest& request) {
    const Json thinking = member_or_null(parse_json(request.body).value(), "thinking");
    asked.push_back(write_json(thinking));
    const bool leaves_out = find_member(thinking, "block_binding") != nullptr;
    EXPECT_EQ(leaves_out, request.header("anthropic-beta").contains("thinking-binding-controls-2026-08-01"));
    if (leaves_out) return tell({{Say{"fine"}}}, request);
    return Reply{.status = 400, .steps = {"The block is bound to a different conversation"}};
  });
  const Model model = model_at(model_api::anthropic_messages, server.url(""));
  const auto go_on = [&](const char* conversation, std::optional<ThinkingLevel> level) {
    const StreamOptions options{.cache_key = conversation, .reasoning = level};
    EXPECT_EQ(ask(model, {.messages = {user_says("Go on")}}, options).final_message()->error_message,
              std::nullopt);
  };
  go_on("one", std::nullopt);
  go_on("one", ThinkingLevel::low);
  go_on("another", ThinkingLevel::off);
  const std::string binding = R"("block_binding":{"prefix_mismatch_behavior":"drop_block"}})";
  EXPECT_THAT(asked, testing::ElementsAre(
                         "null", R"({"type":"adaptive",)" + binding,
                         R"({"type":"enabled","budget_tokens":2048,"display":"summarized",)" + binding,
                         R"({"type":"disabled"})", R"({"type":"adaptive",)" + binding));
}

TEST_F(RealServices, SayHowLongTheyWantToBeLeftAlone) {
  struct Case {
    http::Headers headers;
    std::string body;
    int64_t ms;
  };
  const Case cases[] = {
      {{{"retry-after", "30"}}, "", 30'000},
      {{{"retry-after", "30"}, {"retry-after-ms", "1500.2"}}, "", 1501},
      {{{"retry-after", "Wed, 21 Oct 2026 07:28:00 GMT"}}, "Please try again in 21.7s", 21'700},
      {{}, "Too many requests", 0},
  };
  for (const std::string_view api : all_apis)
    for (const Case& test_case : cases) {
      const ModelServer server(Reply{.status = 429, .headers = test_case.headers, .steps = {test_case.body}});
      const auto reply =
          ask(model_at(api, server.url("")), {.messages = {user_says("Hello")}}).final_message();
      EXPECT_EQ(reply->asked_wait.count(), test_case.ms) << api << " " << test_case.body;
    }
}

}  // namespace
}  // namespace corvid::test
