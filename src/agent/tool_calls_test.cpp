/*
 * Runs execute_tool_calls against tools whose bodies are lambdas, and checks the events it emits
 * and the results it returns. The tests steer threads with OneShot values: a body blocks until
 * another point has been reached, so a wrong order shows as a hang or a failed expectation and
 * doesn't hinge on timing. Recorder shortens events to strings such as "start a", and its on_end
 * hook lets a test act in the middle of a run.
 */
#include "agent/tool_calls.h"

#include <gmock/gmock.h>

#include "base/queue.h"
#include "base/task.h"

namespace corvid {
namespace {

using testing::ElementsAre;

using Execute =
    std::function<Result<AgentToolResult, AgentLoopError>(const CancelToken&, const ToolUpdateSink&)>;

class TestTool : public AgentTool {
 public:
  TestTool(std::string name, Execute execute, bool concurrent = true, ToolReach reach = {})
      : definition_{.name = std::move(name), .parameters = parameters()},
        execute_(std::move(execute)),
        concurrent_(concurrent),
        reach_(std::move(reach)) {}

  const Tool& definition() const override { return definition_; }
  bool may_run_concurrently() const override { return concurrent_; }
  ToolReach reach(const Json&) const override { return reach_; }
  // Refuses whatever is no object, and leaves the types of members to the schema check. So 3 fails
  // here, while {"count": "many"} gets through and fails against parameters().
  Result<Json, AgentLoopError> prepare_arguments(Json arguments) const override {
    if (arguments.is_object()) return arguments;
    return std::unexpected(AgentLoopError{AgentLoopErrorKind::validation, "not an object"});
  }
  Result<AgentToolResult, AgentLoopError> execute(const std::string&, const Json&, const CancelToken& cancel,
                                                  const ToolUpdateSink& on_update) const override {
    return execute_(cancel, on_update);
  }

 private:
  // count isn't required, so a call() without arguments passes and its body runs.
  static Json parameters() {
    return parse_json(R"({"type":"object","properties":{"count":{"type":"integer"}}})").value();
  }

  const Tool definition_;
  const Execute execute_;
  const bool concurrent_;
  const ToolReach reach_;
};

AgentToolResult say(std::string_view text) {
  return {.content = {TextContent{.text = text}}};
}

SharedTool tool(std::string name, Execute execute, bool concurrent = true) {
  return std::make_shared<TestTool>(std::move(name), std::move(execute), concurrent);
}

// The initializers run in order, so the id is built before name is moved from.
ToolCall call(std::string name) {
  return {.id = "id-" + name, .name = std::move(name)};
}

std::string text_of(const AgentToolResult& result) {
  return join_text_parts(result.content, "|");
}

// Events in short, in the order in which they came.
struct Recorder {
  std::vector<std::string> events;
  // Does nothing by default, since calling an empty std::function would throw.
  std::function<void(const ToolEndEvent&)> on_end = [](const ToolEndEvent&) {};

  AgentEventSink sink() {
    return [this](const AgentEvent& event) {
      if (const auto* start = std::get_if<ToolStartEvent>(&event))
        events.push_back("start " + start->tool_name);
      if (const auto* update = std::get_if<ToolUpdateEvent>(&event))
        events.push_back("update " + text_of(update->partial_result));
      if (const auto* message = std::get_if<MessageEndEvent>(&event))
        events.push_back("result " + std::get<ToolResultMessage>(*message->message).tool_name);
      if (const auto* end = std::get_if<ToolEndEvent>(&event)) {
        events.push_back("end " + end->tool_name);
        on_end(*end);
      }
    };
  }
};

// The slow call ends only after the fast one has, so calls run one after another would hang here.
// The ends come in the order of finishing, the results in the order of the calls.
TEST(ToolCalls, RunSideBySideAndAnswerInOrder) {
  const OneShot<bool> fast_ended;
  ToolUpdateSink kept;
  const std::vector<SharedTool> tools{tool("slow",
                                           [&](const CancelToken&, const ToolUpdateSink& update) {
                                             update(say("waits"));
                                             fast_ended.wait();
                                             return say("slow done");
                                           }),
                                      tool("fast", [&](const CancelToken&, const ToolUpdateSink& update) {
                                        kept = update;
                                        return say("fast done");
                                      })};
  Recorder recorder;
  recorder.on_end = [&](const ToolEndEvent& end) {
    if (end.tool_name != "fast") return;
    // An update sent after its tool has ended must be dropped: "update too late" isn't among the
    // expected events. It is sent before slow is released, so the run is certainly still going on.
    kept(say("too late"));
    fast_ended.set(true);
  };
  const auto results =
      execute_tool_calls({call("slow"), call("fast")}, tools, CancelToken::none(), recorder.sink());
  std::erase(recorder.events, "update waits");  // may come at any time before the end
  EXPECT_THAT(recorder.events,
              ElementsAre("start slow", "start fast", "end fast", "end slow", "result slow", "result fast"));
  ASSERT_EQ(results.messages.size(), 2u);
  const auto& first = std::get<ToolResultMessage>(*results.messages[0]);
  EXPECT_EQ(first.tool_call_id, "id-slow");
  EXPECT_EQ(join_text_parts(first.content, ""), "slow done");
  EXPECT_LT(first.timestamp, std::get<ToolResultMessage>(*results.messages[1]).timestamp);
  EXPECT_FALSE(results.terminate);
}

// The order within a pair matters: a command after a look needn't wait, but a look after a command
// must.
TEST(ToolCalls, SeeWhatTheReplyDidToFilesBefore) {
  const ToolReach look{ToolReach::Kind::looks_at_files}, command{ToolReach::Kind::runs_command}, other,
      one_file{ToolReach::Kind::changes_file, "one"}, other_file{ToolReach::Kind::changes_file, "other"};
  struct Case {
    ToolReach earlier, later;
    bool waits;
  };
  // A change holds up a later look, command or other tool, and a change of the same file but not
  // of another one. A look or a command holds up a later change, and a command a later look too.
  const Case cases[] = {
      {one_file, one_file, true}, {one_file, look, true},        {one_file, command, true},
      {one_file, other, true},    {look, one_file, true},        {command, look, true},
      {command, one_file, true},  {one_file, other_file, false}, {look, look, false},
      {look, command, false},     {command, command, false},     {command, other, false},
      {other, look, false},       {other, one_file, false},
  };
  for (const auto& [earlier, later, waits] : cases) {
    const OneShot<bool> later_began;
    std::atomic<bool> earlier_ended = false;
    const auto run_earlier = [&](const CancelToken&, const ToolUpdateSink&) {
      // Where no wait is expected, the earlier call stays until the later one has begun, so a
      // needless wait would hang. Where a wait is expected, doing this would deadlock the two.
      if (!waits) later_began.wait();
      earlier_ended = true;
      return say("");
    };
    const auto run_later = [&](const CancelToken&, const ToolUpdateSink&) {
      later_began.set(true);
      EXPECT_TRUE(earlier_ended || !waits);
      return say("");
    };
    const std::vector<SharedTool> tools{std::make_shared<TestTool>("earlier", run_earlier, true, earlier),
                                        std::make_shared<TestTool>("later", run_later, true, later)};
    Recorder recorder;
    execute_tool_calls({call("earlier"), call("later")}, tools, CancelToken::none(), recorder.sink());
    // The second start is reported before the first end, even when the later body is still held
    // back.
    EXPECT_EQ(recorder.events.at(1), "start later");
  }
}

// The second tool has the default reach and so waits for the file change. Cancelling must end that
// wait without running its body, and as the call counts as started it still gets a result.
TEST(ToolCalls, StoppingEndsTheWaitForOthers) {
  const CancelToken cancel;
  const OneShot<bool> both_started;
  const auto write = [&](const CancelToken& own, const ToolUpdateSink&) {
    // Were the token fired before the second call had started, that call would be left out, and
    // messages.at(1) would throw.
    both_started.wait();
    cancel.cancel();
    own.sleep_for(std::chrono::hours(1));
    return say("");
  };
  const std::vector<SharedTool> tools{
      std::make_shared<TestTool>("writes", write, true, ToolReach{ToolReach::Kind::changes_file, "a"}),
      tool("waits", [](const CancelToken&, const ToolUpdateSink&) { return say("ran after the stop"); })};
  const auto results =
      execute_tool_calls({call("writes"), call("waits")}, tools, cancel, [&](const AgentEvent& event) {
        const auto* start = std::get_if<ToolStartEvent>(&event);
        if (start && start->tool_name == "waits") both_started.set(true);
      });
  EXPECT_EQ(join_text_parts(std::get<ToolResultMessage>(*results.messages.at(1)).content, ""),
            "Operation aborted");
}

// Tool a may run beside others, but b may not, and this puts the whole reply in sequence: the
// result of a comes before the start of b, not after both ends.
TEST(ToolCalls, OneThatNeedsToBeAloneMakesAllWaitTheirTurn) {
  const Execute end_run = [](const CancelToken&, const ToolUpdateSink&) {
    AgentToolResult result = say("ok");
    result.terminate = true;
    return result;
  };
  Recorder recorder;
  const auto results = execute_tool_calls({call("a"), call("b")},
                                          {tool("a", end_run), tool("b", end_run, /*concurrent=*/false)},
                                          CancelToken::none(), recorder.sink());
  EXPECT_THAT(recorder.events, ElementsAre("start a", "end a", "result a", "start b", "end b", "result b"));
  EXPECT_TRUE(results.terminate);
}

TEST(ToolCalls, WhateverGoesWrongIsTheCallsOwnAnswer) {
  const std::vector<SharedTool> tools{
      tool("fails",
           [](const CancelToken&, const ToolUpdateSink&) -> Result<AgentToolResult, AgentLoopError> {
             return std::unexpected(AgentLoopError{.message = "No such file"});
           }),
      tool("throws",
           [](const CancelToken&, const ToolUpdateSink&) -> Result<AgentToolResult, AgentLoopError> {
             // The text of the exception doesn't reach the answer, which is just "tool task
             // panicked".
             throw std::runtime_error("a fault");
           })};
  // The three broken calls name a tool that exists, so the lookup succeeds and the arguments
  // decide the answer.
  ToolCall bad_arguments = call("fails");
  bad_arguments.arguments = ToolArguments(Json(3));
  ToolCall unfit_arguments = call("fails");
  unfit_arguments.arguments = ToolArguments(JsonObject{{"count", "many"}});
  ToolCall cut_arguments = call("fails");
  cut_arguments.arguments = ToolArguments::finished(R"({"count": 1)");
  // An id of blanks counts as empty. No tool here is named read, so the id has to be checked
  // before the tool is looked up.
  const std::vector<std::pair<ToolCall, std::string>> cases{
      {{.id = "  ", .name = "read"},
       "Tool call for read was rejected: provider returned an empty tool-call id"},
      {{.id = "1"}, "Tool call was rejected: provider returned an empty tool name"},
      {call("other"), "Tool other not found"},
      {cut_arguments,
       "Tool call fails was not executed: its arguments break off or aren't valid JSON. Re-issue the tool "
       "call "
       "with complete arguments."},
      {bad_arguments, "validation error: not an object"},
      {unfit_arguments,
       "schema error: Validation failed for tool \"fails\":\n  - count: \"many\" is not of type "
       "\"integer\"\n\n"
       "Received arguments:\n{\n  \"count\": \"many\"\n}"},
      {call("fails"), "tool error: No such file"},
      {call("throws"), "tool task panicked"},
  };
  std::vector<ToolCall> calls;
  for (const auto& [call, text] : cases) calls.push_back(call);
  const auto results = execute_tool_calls(calls, tools, CancelToken::none(), [](const AgentEvent&) {});
  ASSERT_EQ(results.messages.size(), cases.size());
  for (size_t i = 0; i < cases.size(); ++i) {
    const auto& message = std::get<ToolResultMessage>(*results.messages[i]);
    EXPECT_EQ(join_text_parts(message.content, ""), cases[i].second);
    EXPECT_EQ(message.tool_call_id, cases[i].first.id);
    EXPECT_TRUE(message.is_error);
  }
}

// The tool ignores its token and waits for released, which is set after execute_tool_calls has
// returned. The run therefore has to give up on the body instead of waiting for it.
TEST(ToolCalls, StoppingLeavesBehindWhatDoesNotEnd) {
  const CancelToken cancel;
  const OneShot<bool> released;
  // Captured by value, as the body may still use these when the test's frame is gone. The copies
  // share their state, so released.set reaches it.
  const std::vector<SharedTool> tools{tool("hangs", [=](const CancelToken&, const ToolUpdateSink&) {
    cancel.cancel();
    released.wait();
    return say("too late");
  })};
  const auto results = execute_tool_calls({call("hangs")}, tools, cancel, [](const AgentEvent&) {});
  EXPECT_THAT(join_text_parts(std::get<ToolResultMessage>(*results.messages.at(0)).content, ""),
              testing::HasSubstr("can't be stopped"));
  EXPECT_EQ(TaskGroup::left_behind(), 1u);
  released.set(true);
}

// The tool may not run beside others, so its second call is still to come when the first fires the
// token. It then has neither events nor a result.
TEST(ToolCalls, StoppingEndsWhatRunsAndStartsNothingMore) {
  const CancelToken cancel;
  const std::vector<SharedTool> tools{tool(
      "stops",
      [&](const CancelToken& own, const ToolUpdateSink&) -> Result<AgentToolResult, AgentLoopError> {
        cancel.cancel();
        own.sleep_for(std::chrono::hours(1));
        return std::unexpected(AgentLoopError{.kind = AgentLoopErrorKind::aborted});
      },
      /*concurrent=*/false)};
  Recorder recorder;
  const auto results = execute_tool_calls({call("stops"), call("stops")}, tools, cancel, recorder.sink());
  EXPECT_THAT(recorder.events, ElementsAre("start stops", "end stops", "result stops"));
  // Lower case, as this stands for the aborted error that the tool returned; a call stopped while
  // it waits answers "Operation aborted".
  EXPECT_EQ(join_text_parts(std::get<ToolResultMessage>(*results.messages[0]).content, ""),
            "operation aborted");
}

}  // namespace
}  // namespace corvid
