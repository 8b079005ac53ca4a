// What holds for every protocol.
#include <gmock/gmock.h>

#include "harness/run/retry.h"
#include "providers/harness.h"

namespace corvid::test {
namespace {

using namespace std::literals;
using enum AssistantEventKind;
using testing::HasSubstr;
using testing::StartsWith;

class Protocol : public testing::TestWithParam<std::string_view> {
 protected:
  Model model(const std::string& url) const { return model_at(GetParam(), url); }
};
INSTANTIATE_TEST_SUITE_P(All, Protocol, testing::ValuesIn(all_apis), [](const auto& info) {
  std::string name(info.param);
  std::ranges::replace(name, '-', '_');
  return name;
});

const ProviderContext greeting{.messages = {user_says("Hello")}};

TEST_P(Protocol, StreamsAReplyWhileItIsBeingWritten) {
  const Gate gate;
  const ModelScript script({ModelReply{{Think{"Let me see.", 4}, Say{"I'll look", 3}, gate, More{" it up."},
                                        Call{"read", R"({"path":"a"})", 5}, Call{"ls", "{}"}}}});
  const ModelServer server(script);
  auto stream = ask(model(server.url("")), greeting);
  std::string kinds, thinking, text, arguments;
  int ended = 0;  // some protocols tell the end of a block only with that of the reply
  while (const auto event = stream.next_event()) {
    const std::string_view kind = enum_text(event->kind);
    if (kind.ends_with("_end"))
      ++ended;
    else if (!kinds.ends_with(kind))
      kinds.append(" ").append(kind);
    if (event->kind == thinking_delta) thinking += event->text;
    if (event->kind == toolcall_delta) arguments += event->text;
    if (event->kind == text_start) gate.open();  // nothing after it was sent yet
    if (event->kind != text_delta) continue;
    text += event->text;
    EXPECT_EQ(std::get<TextContent>(event->message->content[1]).text, text);
  }
  EXPECT_EQ(kinds,
            " start thinking_start thinking_delta text_start text_delta toolcall_start toolcall_delta "
            "toolcall_start toolcall_delta done");
  EXPECT_EQ(ended, 4);
  EXPECT_EQ(thinking, "Let me see.");
  EXPECT_EQ(text, "I'll look it up.");
  EXPECT_EQ(arguments, R"({"path":"a"}{})");

  const auto message = stream.final_message();
  ASSERT_EQ(message->content.size(), 4u);
  EXPECT_EQ(std::get<ToolCall>(message->content[2]).arguments.value(), parse_json(R"({"path":"a"})").value());
  EXPECT_EQ(message->stop_reason, StopReason::tool_use);
  EXPECT_EQ(message->usage.input, 80);
  EXPECT_EQ(message->usage.cache_read, 20);
  EXPECT_EQ(message->usage.output, 10);
  EXPECT_EQ(message->usage.total_tokens, 110);
  EXPECT_NEAR(message->usage.cost.total, (80 * 3 + 20 * 0.3 + 10 * 15) / 1e6, 1e-9);
}

TEST_P(Protocol, ShowsTheLastWordsBeforeAPause) {
  const ModelServer server(ModelScript({ModelReply{{Say{"One moment, please.", 1}, Silence{}}}}));
  auto stream = ask(model(server.url("")), greeting, {.stream_idle_timeout = 10s});
  std::string text;
  while (text != "One moment, please.") {
    const auto event = stream.next_event();
    ASSERT_TRUE(event && !event->terminal());
    if (event->kind == text_delta) text += event->text;
  }
}

TEST_P(Protocol, HandsAConversationOnToTheOthers) {
  const ModelScript script;
  const ModelServer server(script);
  const ImageContent image{"AAAA", "image/png"};
  ProviderContext context{.system_prompt = "Be brief.", .tools = {{.name = "read"}}};
  const auto add = [&](AgentMessage message) {
    context.messages.push_back(std::make_shared<const AgentMessage>(std::move(message)));
  };
  const auto reply = [&](std::string_view api, const ModelReply& answer) {
    script.add(answer);
    const auto message = ask(model_at(api, server.url("")), context).final_message();
    add(*message);
    return *message;
  };
  std::vector<std::string_view> apis{GetParam()};
  for (const std::string_view api : all_apis)
    if (api != GetParam()) apis.push_back(api);
  apis.push_back(GetParam());
  for (const std::string_view api : apis) {
    add(UserMessage{std::vector<Content>{TextContent{"What is this?"}, image}});
    const AssistantMessage looking = reply(
        api, {{Think{"Hm.", SIZE_MAX, fmt::format("signed by {}", api)}, Say{"Let me see."},
               Call{"read", R"({"path":"a"})", SIZE_MAX, fmt::format("call_{}", context.messages.size())},
               Call{"read", "{}", SIZE_MAX, fmt::format("toolu_{}", context.messages.size())}}});
    ASSERT_EQ(looking.stop_reason, StopReason::tool_use) << looking.error_message.value_or("");
    const auto calls = collect_tool_calls(looking.content);
    add(ToolResultMessage{.tool_call_id = calls[0].id, .tool_name = "read", .content = {image}});

    const AssistantMessage broken = reply(api, {{Say{"It is"}, Call{"read", "{\"pa"}, Cut{}}});
    EXPECT_THAT(broken.error_message, testing::Optional(HasSubstr("connection lost")));
    EXPECT_EQ(broken.content.size(), 2u);
  }
  // Back where it began, the service gets its own thinking as it was.
  if (GetParam() != model_api::openai_completions) {
    const std::string body = server.request(server.request_count() - 1)->body;
    EXPECT_THAT(body, HasSubstr(fmt::format("signed by {}", GetParam())));
  }
}

TEST_P(Protocol, SaysWhyARequestFailed) {
  const Reply refused{.status = 401, .steps = {"bad key \xFF"}};
  const Reply silent{.steps = {Silence{}}};
  const ModelReply falls_silent{{Say{"Hello"}, Silence{}}};
  const ModelReply breaks_off{{Say{"Hello"}, Cut{}}};
  struct Case {
    ModelScript::Answer answer;
    std::string error;
    StreamOptions options = {};
  };
  const Case cases[] = {
      {refused, "http error 401: bad key \uFFFD"},
      {silent,
       "http error: http transport error: timed out waiting for the server's answer",
       {.request_timeout = 300ms}},
      {falls_silent,
       "http error 408: stream idle timeout: no response bytes received; retry the request or increase "
       "--stream-idle-timeout",
       {.stream_idle_timeout = 500ms}},
      {breaks_off, "sse error: error reading sse body: connection lost"},
  };
  for (const auto& [answer, error, options] : cases) {
    const ModelServer server(ModelScript({answer}));
    const auto message = ask(model(server.url("")), greeting, options).final_message();
    EXPECT_EQ(message->stop_reason, StopReason::error);
    EXPECT_THAT(message->error_message, testing::Optional(StartsWith(error)));
    EXPECT_EQ(message->content.size(), std::holds_alternative<ModelReply>(answer) ? 1u : 0u);
  }
  ModelServer server(Reply{});
  server.refuse_connections();
  EXPECT_THAT(ask(model(server.url("")), greeting).final_message()->error_message,
              testing::Optional(HasSubstr("connection refused")));
  EXPECT_THAT(ask(model("nowhere"), greeting).final_message()->error_message,
              testing::Optional(StartsWith("failed to ")));
}

TEST_P(Protocol, StopsAtOnceWithWhatHasArrived) {
  const Reply busy{.status = 503, .steps = {"busy"}};
  const ModelScript::Answer answers[] = {
      Reply{.steps = {Silence{}}},
      ModelReply{{Say{std::string(100, 'x')}, Silence{}}},
      busy,
  };
  for (const auto& answer : answers) {
    const ModelServer server(ModelScript({answer}));
    const CancelToken cancel;
    auto stream = ask(model(server.url("")), greeting, {.max_retries = 9, .cancel = cancel});
    const bool speaks = std::holds_alternative<ModelReply>(answer);
    while (speaks && stream.next_event()->kind != text_delta) continue;
    const auto request = server.request(0);
    cancel.cancel();
    const auto message = stream.final_message();
    EXPECT_EQ(message->stop_reason, StopReason::aborted);
    EXPECT_THAT(message->error_message, testing::Optional(StartsWith("abort error: Request ")));
    ASSERT_EQ(message->content.size(), speaks ? 1u : 0u);
    if (speaks) {
      EXPECT_EQ(std::get<TextContent>(message->content[0]).text.size(), 100u);
    }
  }
}

TEST_P(Protocol, HidesAKeyThatTheServiceRepeats) {
  const ModelServer server(Reply{.steps = {"data: {\"error\":{\"message\":\"bad key top-secret\"}}\n\n"}});
  const auto message = ask(model(server.url("")), greeting, {.api_key = "top-secret"}).final_message();
  EXPECT_EQ(message->error_message, "bad key ***");
}

TEST_P(Protocol, LetsGoOfAServiceThatNobodyListensTo) {
  const ModelServer server(ModelScript({ModelReply{{Say{"Hello"}, Silence{}}}}));
  {
    auto stream = ask(model(server.url("")), greeting);
    stream.next_event();
  }
  EXPECT_TRUE(server.request(0)->hung_up());
}

const std::string long_piece = fmt::format("data: {{\"choices\":[{{\"delta\":{{\"content\":\"{}\"}}}}]}}\n\n",
                                           std::string(64 << 10, 'x'));

TEST(ModelStream, AsksABusyServiceAgain) {
  const Reply busy{.status = 503, .steps = {"busy"}};
  const ModelServer server(ModelScript({busy, busy, ModelReply{{Say{"Hello"}}}, busy}));
  const Model model = model_at(model_api::anthropic_messages, server.url(""));
  const auto message = ask(model, greeting, {.max_retries = 2}).final_message();
  EXPECT_EQ(message->stop_reason, StopReason::stop);
  EXPECT_GE(server.request(1)->time - server.request(0)->time, 500ms);
  EXPECT_GE(server.request(2)->time - server.request(1)->time, 1000ms);
  EXPECT_EQ(server.request(2)->body, server.request(0)->body);
  EXPECT_EQ(ask(model, greeting).final_message()->error_message, "http error 503: busy");
}

TEST(ModelStream, TellsOfAServiceThatWantsToWaitForLong) {
  const ModelServer server(
      Reply{.status = 429, .headers = {{"Retry-After", "120"}}, .steps = {"Too many tokens"}});
  const Model model = model_at(model_api::openai_responses, server.url(""));
  const auto message = ask(model, greeting, {.max_retries = 2}).final_message();
  EXPECT_EQ(message->error_message,
            "provider error [retry_after_exceeds_cap]: Server requested 120s retry delay (max: 60s). Too "
            "many tokens");
  EXPECT_EQ(message->asked_wait, 120s);
  EXPECT_TRUE(is_retryable_assistant_error(*message));
  EXPECT_EQ(server.request_count(), 1);
}

TEST(ModelStream, GivesUpAReplyThatDoesNotEnd) {
  const ModelServer server(Reply{.steps = {Repeat{long_piece, 10'000}}});
  const auto message = ask(model_at(model_api::openai_completions, server.url("")), greeting).final_message();
  EXPECT_EQ(message->error_message, "the reply doesn't end: it was given up after 16 MiB");
  EXPECT_GE(std::get<TextContent>(message->content.at(0)).text.size(), 16u << 20);
}

TEST(ModelStream, MakesTheServiceWaitForASlowListener) {
  const ModelServer server(Reply{.steps = {Repeat{long_piece, 10'000}}});
  const auto stream = ask(model_at(model_api::openai_completions, server.url("")), greeting);
  EXPECT_TRUE(server.request(0)->stopped_reading());
  EXPECT_LT(server.request(0)->bytes_sent(), 30 << 20);
}

}  // namespace
}  // namespace corvid::test
