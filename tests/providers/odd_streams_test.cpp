// What becomes of streams that the scripted model would never send.
#include <gmock/gmock.h>

#include <regex>

#include "harness/run/retry.h"
#include "providers/harness.h"

namespace corvid::test {
namespace {

using namespace std::literals;

// Feeds hand-written event streams to the provider of each protocol and checks both the events
// that come out and the finished message. A case holds the raw events and the two expected
// results. The parameterized test wraps the events as a server-sent event body, has a local server
// send it, folds what the provider tells into one line with tell(), and only then takes the final
// message for its content. The tests after the table look at the error message: which words it
// holds, and whether the failure is one to try again.
struct Case {
  std::string_view api;
  // Becomes part of the test's name, so it has to consist of letters and digits and be unique
  // within its protocol; OneNumberForAll may stand under two of them.
  std::string name;
  // Each string goes into the body just as it stands, so broken JSON and `[DONE]` can be sent as
  // well.
  std::vector<std::string> events;  // in JSON, named by their type where the protocol wants it
  // In these cases a completions or Responses stream tells `start` even when no event came, while
  // an Anthropic one that brought only a ping goes straight to its error.
  std::string steps;                // see tell()
  // Compared as text, so the order of the keys counts too. What arrived before an error is kept:
  // ErrorInAText still ends with `Hi`.
  std::string content;              // of the finished message
};

// GoogleTest finds this through the argument's namespace, so it has to stay beside Case; otherwise
// a failure would print the raw bytes of the struct.
void PrintTo(const Case& test_case, std::ostream* out) {
  *out << test_case.name;
}

/// The kinds of the events and their texts, with what came in pieces put together.
std::string tell(AssistantEventStream& stream) {
  // Deltas are told by their text, other events by their kind. The start of a text, the deltas `a`
  // and `b` and its end come out as `text_start ab text_end`, so a case does not depend on how the
  // provider divides its text.
  std::string told;
  auto last = AssistantEventKind::start;
  while (const auto event = stream.next_event()) {
    const std::string_view kind = enum_text(event->kind);
    if (!kind.ends_with("_delta"))
      told.append(told.empty() ? "" : " ").append(kind);
    else if (event->kind != last)
      told += ' ';
    // Deltas of one kind in a row run together, and a change of kind puts a space between them. In
    // OneBlockOfEachKind the texts b and d and then the thinking c arrive while both blocks are
    // open, which gives `bd c`.
    if (kind.ends_with("_delta")) told += event->text;
    last = event->kind;
    // The last event is followed by its reason: the error message where there is one, as in `error
    // No.`, otherwise the stop reason, as in `done stop`.
    if (event->terminal())
      told.append(" ").append(
          event->message->error_message.value_or(std::string(enum_text(event->message->stop_reason))));
  }
  return told;
}

class OddStream : public testing::TestWithParam<Case> {};

TEST_P(OddStream, IsTakenAsItIs) {
  const Case& test_case = GetParam();
  std::string body;
  for (const std::string& event : test_case.events) {
    // Broken JSON becomes null here, has no type and so goes out as content_block_delta; the error
    // text expected in NotJson names that event.
    const Json json = parse_json(event).value_or(nullptr);
    if (test_case.api == model_api::anthropic_messages)
      body.append("event: ").append(string_member(json, "type").value_or("content_block_delta")).append("\n");
    // The blank line ends an event. Those after `[DONE]` are sent too: CallsInPieces puts words
    // there that are no JSON, which shows that reading stops at the mark.
    body.append("data: ").append(event).append("\n\n");
  }
  const ModelServer server(Reply{.steps = {body}});
  Model model = model_at(test_case.api, server.url(""));
  // Lets the patch tool go to the Responses protocol as a grammar tool, whose input is plain text
  // instead of JSON. The case PlainInput depends on it.
  OpenaiResponsesCompat compat;
  compat.supports_openai_grammar_tools = true;
  if (test_case.api == model_api::openai_responses) model.compat = compat;
  // The tool has a single required string, `text`, and that is where plain input ends up. In
  // PlainInput the deltas bring a quote, an a and a line break; the b comes only with the finished
  // input and still has to be told.
  const ProviderContext context{
      .messages = {user_says("Hello")},
      .tools = {{.name = "patch",
                 .parameters = parse_json(R"({"type":"object","required":["text"],)"
                                          R"("properties":{"text":{"type":"string"}}})")
                                   .value(),
                 .constrained_sampling = GrammarSampling{{{GrammarSyntax::openai_lark, "start: /a/"}}}}}};
  auto stream = ask(model, context);
  // Reads the stream to its end, so the final message below is complete.
  EXPECT_EQ(tell(stream), test_case.steps);
  // Where a service gives a call no id or an empty one, the provider makes one that differs from
  // run to run, hence the replacement. An id of blanks counts as given, as BlankIdOfACall shows.
  std::string content = write_json(to_json(*stream.final_message()).at("content"));
  content = std::regex_replace(content, std::regex("call_[0-9a-f]{16}"), "call_*");  // ids of ours
  EXPECT_EQ(content, test_case.content);
}

constexpr std::string_view anthropic = model_api::anthropic_messages;
constexpr std::string_view completions = model_api::openai_completions;
constexpr std::string_view responses = model_api::openai_responses;

// Completions calls are sorted out by index, id and name. A new id begins a new call even under an
// index already used, and so does a name that comes with neither. Arguments with nothing else go
// to the latest call. Pieces of a name are joined, `l` and `s` to `ls`, but `bash` sent again with
// its id stays `bash`. Blocks there stay open until the finish, so text_end can follow the start
// of a call. In ArgumentsTwice the finished arguments only add what the pieces left out: after
// `{"a` and `":` that is `1}`.
const Case cases[] = {
    {anthropic,
     "RedactedThinking",
     {R"({"type":"content_block_start","index":4,"content_block":{"type":"redacted_thinking","data":"d"}})",
      R"({"type":"content_block_delta","index":4,"delta":{"type":"thinking_delta","thinking":"x"}})",
      R"({"type":"content_block_stop","index":4})", R"({"type":"content_block_stop","index":5})",
      R"({"type":"message_stop"})"},
     "start thinking_start thinking_end done stop",
     R"([{"type":"thinking","thinking":"[Reasoning redacted]","thinkingSignature":"d","redacted":true}])"},
    {anthropic,
     "InputAtOnce",
     {R"({"type":"content_block_start","content_block":{"type":"tool_use","id":"1","name":"ls","input":{"a":1}}})",
      R"({"type":"content_block_stop"})", R"({"type":"message_delta","delta":{"stop_reason":"tool_use"}})"},
     "start toolcall_start toolcall_end done tooluse",
     R"([{"type":"toolCall","id":"1","name":"ls","arguments":{"a":1}}])"},
    {anthropic,
     "OneNumberForAll",
     {R"({"type":"content_block_start","content_block":{"type":"text","text":"a"}})",
      R"({"type":"content_block_stop"})",
      R"({"type":"content_block_start","content_block":{"type":"tool_use","id":"1","name":"ls","input":{}}})",
      R"({"type":"content_block_delta","delta":{"type":"input_json_delta","partial_json":"{\"a\":1}"}})",
      R"({"type":"content_block_stop"})", R"({"type":"message_delta","delta":{"stop_reason":"tool_use"}})"},
     R"(start text_start text_end toolcall_start {"a":1} toolcall_end done tooluse)",
     R"([{"type":"text","text":"a"},{"type":"toolCall","id":"1","name":"ls","arguments":{"a":1}}])"},
    {anthropic,
     "Refusal",
     {R"({"type":"message_start"})",
      R"({"type":"message_delta","delta":{"stop_reason":"refusal","stop_details":{"explanation":"No."}}})",
      R"({"type":"message_stop"})"},
     "start error No.",
     "[]"},
    {anthropic,
     "FullWindow",
     {R"({"type":"content_block_start","content_block":{"type":"text","text":"a"}})",
      R"({"type":"content_block_stop"})",
      R"({"type":"message_delta","delta":{"stop_reason":"model_context_window_exceeded"}})"},
     "start text_start text_end done length",
     R"([{"type":"text","text":"a"}])"},
    {anthropic,
     "UnknownStopReason",
     {R"({"type":"message_delta","delta":{"stop_reason":"bored"}})", R"({"type":"message_stop"})"},
     "error provider error [unhandled_stop_reason]: Unhandled stop reason: bored",
     "[]"},
    {anthropic,
     "ErrorInAText",
     {R"({"type":"content_block_start","index":0,"content_block":{"type":"text","text":"H"}})",
      R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"i"}})",
      R"({"type":"error","error":{}})", R"({"type":"message_stop"})"},
     R"(start text_start i error provider error [sse_error]: {"type":"error","error":{}})",
     R"([{"type":"text","text":"Hi"}])"},
    {anthropic,
     "NotJson",
     {"{"},
     R"(error sse error: Could not parse Anthropic SSE event content_block_delta: EOF while parsing an object at )"
     R"(line 1 column 1; data={; raw=event: content_block_delta\ndata: {)",
     "[]"},
    {anthropic,
     "Nothing",
     {R"({"type":"ping"})"},
     "error Anthropic stream ended without a stop reason",
     "[]"},

    {completions,
     "CallsInPieces",
     {R"({"choices":[{"delta":{"tool_calls":[{"index":1,"id":"b","function":{"name":"l","arguments":""}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"id":"a"},{"index":1,"function":{"name":"s","arguments":"{}"}}]}}]})",
      R"({"choices":[{"delta":{},"finish_reason":"stop"}]})", "[DONE]", "never read"},
     "start toolcall_start toolcall_start {} toolcall_end toolcall_end done stop",
     R"([{"type":"toolCall","id":"b","name":"ls","arguments":{}},{"type":"toolCall","id":"a","name":"","arguments":{}}])"},
    {completions,
     "NamesAndIdsWithEveryPiece",
     {R"({"choices":[{"delta":{"tool_calls":[{"id":"a","function":{"name":"bash","arguments":"{\"a\""}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"id":"a","function":{"name":"bash","arguments":":1}"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"id":"b","function":{"name":"bash","arguments":"{}"}}]}}]})",
      R"({"choices":[{"delta":{},"finish_reason":"tool_calls"}]})"},
     R"(start toolcall_start {"a":1} toolcall_start {} toolcall_end toolcall_end done tooluse)",
     R"([{"type":"toolCall","id":"a","name":"bash","arguments":{"a":1}},{"type":"toolCall","id":"b","name":"bash","arguments":{}}])"},
    {completions,
     "OneNumberForAll",
     {R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"ls","arguments":"{}"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"b","function":{"name":"ls","arguments":"{"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"arguments":"}"}}]},"finish_reason":"stop"}]})"},
     "start toolcall_start {} toolcall_start {} toolcall_end toolcall_end done stop",
     R"([{"type":"toolCall","id":"a","name":"ls","arguments":{}},{"type":"toolCall","id":"b","name":"ls","arguments":{}}])"},
    {completions,
     "NeitherNumbersNorIds",
     {R"({"choices":[{"delta":{"tool_calls":[{"function":{"name":"ls","arguments":"{}"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"function":{"name":"ls","arguments":"{}"}}]},"finish_reason":"stop"}]})"},
     "start toolcall_start {} toolcall_start {} toolcall_end toolcall_end done stop",
     R"([{"type":"toolCall","id":"call_*","name":"ls","arguments":{}},{"type":"toolCall","id":"call_*","name":"ls","arguments":{}}])"},
    {completions,
     "OneNumberAndNoIds",
     {R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"","function":{"name":"read","arguments":"{}"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"index":0,"id":"","function":{"name":"bash","arguments":"{"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"index":0,"function":{"name":"bash","arguments":"}"}}]},"finish_reason":"stop"}]})"},
     "start toolcall_start {} toolcall_start {} toolcall_end toolcall_end done stop",
     R"([{"type":"toolCall","id":"call_*","name":"read","arguments":{}},{"type":"toolCall","id":"call_*","name":"bash","arguments":{}}])"},
    {completions,
     "HalvesOfCharacters",
     {R"({"choices":[{"delta":{"content":"a\ud83d"}}]})", R"({"choices":[{"delta":{"content":"\ude00b"}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"id":"1","function":{"name":"ls","arguments":"{\"a\":\"\ud83d"}}]}}]})",
      R"({"choices":[{"delta":{"tool_calls":[{"function":{"arguments":"\ude00\"}"}}]},"finish_reason":"stop"}]})"},
     "start text_start a\U0001F600b toolcall_start {\"a\":\"\U0001F600\"} text_end toolcall_end done stop",
     "[{\"type\":\"text\",\"text\":\"a\U0001F600b\"},"
     "{\"type\":\"toolCall\",\"id\":\"1\",\"name\":\"ls\",\"arguments\":{\"a\":\"\U0001F600\"}}]"},
    {completions,
     "Refusal",
     {R"({"choices":[{"delta":{"content":null,"refusal":"No."},"finish_reason":"stop"}]})"},
     "start text_start No. text_end done stop",
     R"([{"type":"text","text":"No."}])"},
    {completions,
     "ListsOfParts",
     {R"({"choices":[{"delta":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"Hm"}]}]}}]})",
      R"({"choices":[{"delta":{"content":[{"type":"text","text":"Yes"}]},"finish_reason":"stop"}]})"},
     "start thinking_start Hm text_start Yes text_end thinking_end done stop",
     R"([{"type":"thinking","thinking":"Hm"},{"type":"text","text":"Yes"}])"},
    {completions,
     "OneBlockOfEachKind",
     {R"({"choices":[{"delta":{"reasoning":"a"}}]})", R"({"choices":[{"delta":{"content":"b"}}]})",
      R"({"choices":[{"delta":{"reasoning_content":null,"reasoning":"hidden"}}]})",
      R"({"choices":[{"delta":{"reasoning_text":"c","content":"d"},"finish_reason":"length"}]})"},
     "start thinking_start a text_start bd c text_end thinking_end done length",
     R"([{"type":"thinking","thinking":"ac"},{"type":"text","text":"bd"}])"},
    {completions,
     "UnknownFinishReason",
     {R"({"choices":[{"delta":{"content":"b"},"finish_reason":"content_filter"}]})"},
     "start text_start b text_end error Provider finish_reason: content_filter",
     R"([{"type":"text","text":"b"}])"},
    {completions,
     "EmptyFinishReasons",
     {R"({"choices":[{"delta":{"content":"b"},"finish_reason":""}]})",
      R"({"choices":[{"delta":{},"finish_reason":"stop"}]})"},
     "start text_start b text_end done stop",
     R"([{"type":"text","text":"b"}])"},
    {completions, "Nothing", {}, "start error Stream ended without finish_reason", "[]"},
    {completions, "Error", {R"({"error":{"message":"Overloaded"}})"}, "start error Overloaded", "[]"},
    {completions,
     "ErrorOfAGateway",
     {R"({"choices":[],"error":{"code":502,"message":"Upstream"}})"},
     "start error Upstream",
     "[]"},
    {completions,
     "ErrorsThatDontCount",
     {R"({"error":"boom"})", R"({"error":{"code":1}})",
      R"({"choices":[{"delta":{"content":"b"},"finish_reason":"stop"}]})"},
     "start text_start b text_end done stop",
     R"([{"type":"text","text":"b"}])"},
    {completions,
     "BlankIdOfACall",
     {R"({"choices":[{"delta":{"tool_calls":[{"id":"  ","function":{"name":"ls","arguments":"{}"}}]},"finish_reason":"stop"}]})"},
     "start toolcall_start {} toolcall_end done stop",
     R"([{"type":"toolCall","id":"  ","name":"ls","arguments":{}}])"},
    {completions,
     "NotJson",
     {"done"},
     "start error failed to parse OpenAI SSE chunk: expected value at line 1 column 1",
     "[]"},

    {responses,
     "RepeatedEvents",
     {R"({"type":"response.output_text.delta","sequence_number":1,"delta":"a"})",
      R"({"type":"response.output_text.delta","sequence_number":1,"delta":"a"})",
      R"({"type":"response.output_text.delta","sequence_number":1,"delta":"b"})",
      R"({"type":"response.output_text.delta","sequence_number":1,"delta":"b"})", "[DONE]"},
     "start text_start abb text_end done stop",
     R"([{"type":"text","text":"abb"}])"},
    {responses,
     "ArgumentsTwice",
     {R"({"type":"response.output_item.added","output_index":0,"item":{"type":"function_call","id":"f","call_id":"c","name":"ls","arguments":"{\"a"}})",
      R"({"type":"response.function_call_arguments.delta","item_id":"f","delta":"\":"})",
      R"({"type":"response.function_call_arguments.done","item_id":"f","arguments":"{\"a\":1}"})",
      R"({"type":"response.completed","response":{"output":[{"type":"function_call","id":"f","call_id":"c","name":"ls","arguments":"{\"a\":1}"}]}})"},
     R"(start toolcall_start {"a":1} toolcall_end done tooluse)",
     R"([{"type":"toolCall","id":"c|f","name":"ls","arguments":{"a":1}}])"},
    {responses,
     "PlainInput",
     {R"({"type":"response.output_item.added","item":{"type":"custom_tool_call","call_id":"c","name":"patch","input":""}})",
      R"({"type":"response.custom_tool_call_input.delta","call_id":"c","delta":"\"a"})",
      R"({"type":"response.custom_tool_call_input.delta","call_id":"c","delta":"\n"})",
      R"({"type":"response.custom_tool_call_input.done","call_id":"c","input":"\"a\nb"})", "[DONE]"},
     R"(start toolcall_start {"text":"\"a\nb"} toolcall_end done tooluse)",
     R"([{"type":"toolCall","id":"c","name":"patch","arguments":{"text":"\"a\nb"}}])"},
    {responses,
     "MessagesWithoutIndex",
     {R"({"type":"response.output_item.done","item":{"type":"message","id":"1","phase":"commentary","content":[{"text":"a"},{"refusal":"b"}]}})",
      R"({"type":"response.output_item.done","item":{"type":"message","id":"2","content":[{"text":"c"}]}})",
      R"({"type":"response.incomplete","response":{}})"},
     "start text_start text_end text_start text_end done length",
     R"([{"type":"text","text":"ab","textSignature":"{\"v\":1,\"id\":\"1\",\"phase\":\"commentary\"}"},{"type":"text","text":"c","textSignature":"{\"v\":1,\"id\":\"2\"}"}])"},
    {responses,
     "Summaries",
     {R"({"type":"response.reasoning_summary_text.delta","output_index":0,"delta":"a"})",
      R"({"type":"response.reasoning_summary_part.done","output_index":0})",
      R"({"type":"response.reasoning_summary_text.delta","output_index":0,"delta":"b"})",
      R"({"type":"response.output_item.done","output_index":0,"item":{"type":"reasoning","id":"r","summary":[{"text":"a"},{"text":"b"}]}})",
      R"({"type":"response.done","response":{"status":"failed"}})"},
     "start thinking_start a\n\nb thinking_end error OpenAI Responses finished with status failed",
     R"([{"type":"thinking","thinking":"a\n\nb","thinkingSignature":"{\"type\":\"reasoning\",\"id\":\"r\",\"summary\":[{\"text\":\"a\"},{\"text\":\"b\"}]}"}])"},
    {responses,
     "Failed",
     {R"({"type":"response.failed","response":{"error":{"code":"server_error","message":"Sorry"}}})"},
     "start error server_error: Sorry",
     "[]"},
    {responses,
     "FailedWithoutAReason",
     {R"({"type":"response.failed","response":{"status":"failed","error":null,"incomplete_details":null}})"},
     "start error Responses API error",
     "[]"},
    {responses,
     "Nothing",
     {},
     "start error OpenAI Responses stream ended before a terminal response event",
     "[]"},
};

// The error arrives whole before the connection breaks, and its words must not be lost to those
// about the connection. The same form, an error that is a bare string, is passed over in
// ErrorsThatDontCount, where a proper end follows.
TEST(ErrorInAStream, IsToldAlsoWhereTheServiceThenHangsUp) {
  const ModelServer server(Reply{.steps = {"data: {\"error\":\"Too long\"}\n\n", Cut{}}});
  const auto reply =
      ask(model_at(completions, server.url("")), {.messages = {user_says("Hello")}}).final_message();
  EXPECT_THAT(reply->error_message, testing::Optional(testing::HasSubstr("Too long")));
}

// What a service calls its failure tells whether that passes, and never becomes part of its words.
TEST(ErrorInAStream, IsAskedAgainWhereItPasses) {
  // Pairs each error with whether it passes. A server_error counts as code or as type, and so do
  // the numbers 502 and 429, even when the words speak of too many tokens. But insufficient_quota
  // outweighs a 429, and the code "1500" must not pass for containing 500.
  const std::pair<const char*, bool> errors[] = {
      {R"({"message":"Sorry","code":"server_error"})", true},
      {R"({"message":"Sorry","type":"server_error","code":null})", true},
      {R"({"code":502,"message":"Sorry"})", true},
      {R"({"code":429,"message":"Sorry, too many tokens"})", true},
      {R"({"message":"Sorry","type":"insufficient_quota","code":429})", false},
      {R"({"message":"Sorry","type":"invalid_request_error","code":"1500"})", false},
  };
  // Sends each error once alone and once beside an empty list of choices, as in an otherwise
  // ordinary chunk.
  for (const auto& [error, passes] : errors)
    for (const char* form : {R"(data: {{"error":{}}})", R"(data: {{"id":"1","choices":[],"error":{}}})"}) {
      // The form is a variable, so fmt::runtime is needed to leave out the check at compile time.
      // Doubled braces come out single, and the plain pair takes the error:
      // `{"code":502,"message":"Sorry"}` becomes `data: {"error":{"code":502,"message":"Sorry"}}`.
      const ModelServer server(Reply{.steps = {fmt::format(fmt::runtime(form), error) + "\n\n"}});
      const auto reply =
          ask(model_at(completions, server.url("")), {.messages = {user_says("Hello")}}).final_message();
      EXPECT_THAT(reply->error_message, testing::Optional(testing::StartsWith("Sorry"))) << error;
      // The finished message alone decides. `Sorry` stands for lasting and passing failures alike,
      // so their kind has to be kept somewhere other than in these words.
      EXPECT_EQ(is_retryable_assistant_error(*reply), passes) << error;
    }
}

TEST(JsonInPlaceOfAStream, TellsItsReason) {
  // The reason may stand in error.message, in detail, or in error itself as a string; failing
  // these, the whole body is quoted after fixed words. The second body runs over several lines, so
  // looking at single lines would not do. The last is an event after all, and its error is told as
  // usual, even for Anthropic without an `event:` line.
  const std::pair<const char*, const char*> bodies[] = {
      {R"({"error": {"message": "Model is loading"}})", "Model is loading"},
      {"{\n  \"detail\": \"No such model\"\n}", "No such model"},
      {R"({"error": "Not now"})", "Not now"},
      {R"({"id": 1})", R"(the service sent no stream but: {"id": 1})"},
      {"<html>Sign in</html>", "the service sent no stream but: <html>Sign in</html>"},
      {"No credit left", "the service sent no stream but: No credit left"},
      {"data: {\"error\": {\"message\": \"No credit\"}}\n\n", "No credit"},
  };
  // Makes 21 servers, for 7 bodies by 3 protocols, so no reply carries over to the next question.
  for (const std::string_view api : {anthropic, completions, responses})
    for (const auto& [body, reason] : bodies) {
      const ModelServer server(Reply{.steps = {body}});
      // Compared as a whole: no protocol may add words of its own to the reason.
      EXPECT_EQ(ask(model_at(api, server.url("")), {.messages = {user_says("Hello")}})
                    .final_message()
                    ->error_message,
                reason);
    }
}

// A test is called, for example, Streams/OddStream.IsTakenAsItIs/AnthropicRefusal. The protocol
// has to be part of it, because names such as Refusal and Nothing occur under more than one and
// GoogleTest wants them unique.
INSTANTIATE_TEST_SUITE_P(Streams, OddStream, testing::ValuesIn(cases), [](const auto& info) {
  // Whatever is neither of the first two is called Responses, so a fourth protocol needs a branch
  // of its own here.
  return (info.param.api == anthropic     ? "Anthropic"
          : info.param.api == completions ? "Completions"
                                          : "Responses") +
         info.param.name;
});

}  // namespace
}  // namespace corvid::test
