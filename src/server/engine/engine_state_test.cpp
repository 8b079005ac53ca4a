/*
 * Feeds reports and events as JSON text into an EngineState and checks the value that clients
 * would get, the busy flag and the open questions. Each test starts from a fresh state, which is
 * idle because its constructor takes a report. Within a test the order of the steps matters, since
 * later checks rest on what earlier events left behind.
 */
#include "server/engine/engine_state.h"

#include <gtest/gtest.h>

namespace corvid::server {
namespace {

Json event(std::string_view text) {
  return parse_json(text).value();
}

TEST(EngineState, FollowsRunsAndQueues) {
  EngineState state;
  // "yes" is not true, so the session counts as idle, yet the member itself stays as reported. The
  // odd queuedMessages of 1 stays too, because defaults are added only where a member is missing.
  state.take_report(event(R"({"sessionId":"a","isStreaming":"yes","queuedMessages":1})"));
  EXPECT_EQ(state.value, event(R"({"sessionId":"a","isStreaming":"yes","queuedMessages":1,"running":true,
      "isPromptRunning":false,"isBashRunning":false,"extensionStatuses":[],"extensionWidgets":[],
      "contextUsage":{"percent":null,"contextWindow":0,"tokens":null}})"));
  state.take_event(event(R"({"type":"turn_start"})"));
  EXPECT_TRUE(state.busy && state.value.at("isStreaming").as_bool());
  // The event has no steering list; an empty one must take its place.
  state.take_event(event(R"({"type":"queue_update","followUp":["x"]})"));
  EXPECT_EQ(state.value.at("queuedMessages"), event(R"({"steering":[],"followUp":["x"]})"));
  state.take_event(event(R"({"type":"session_info_changed","name":"Plan"})"));
  EXPECT_EQ(state.value.at("sessionName"), "Plan");
  // A missing name removes the member instead of leaving "Plan".
  state.take_event(event(R"({"type":"session_info_changed"})"));
  EXPECT_FALSE(find_member(state.value, "sessionName"));

  const auto followed_up = [&](std::string_view report) {
    state.take_report(event(report));
    return !list_member(state.value.at("queuedMessages"), "followUp").empty();
  };
  // Same session and still running: the "x" queued by the event above is carried into a report
  // that has no queue. With session b it must not be.
  EXPECT_TRUE(followed_up(R"({"sessionId":"a","isStreaming":true})"));
  EXPECT_FALSE(followed_up(R"({"sessionId":"b","isStreaming":true})"));
}

TEST(EngineState, TellsOnceThatARunWasStopped) {
  EngineState state;
  // Ends a run with the given JSON as its aborted member and returns what clients are told in
  // prompt_done.
  const auto settle = [&](std::string_view aborted) {
    const auto first = state.take_event({{"type", "agent_settled"}, {"aborted", event(aborted)}});
    return first->at("aborted").as_bool();
  };
  EXPECT_FALSE(settle("false"));
  state.abort_requested = true;
  EXPECT_TRUE(settle("false"));
  state.abort_requested = true;
  // Both sources say aborted here. The request must be spent all the same, or the next line would
  // get true.
  EXPECT_TRUE(settle("true"));
  // The text "true" is not the flag true.
  EXPECT_FALSE(settle(R"("true")"));
}

TEST(EngineState, TakesTheFirstAnswerToAQuestion) {
  EngineState state;
  const Json question = event(R"({"type":"extension_ui_request","id":"q","method":"confirm"})");
  state.take_event(question);
  EXPECT_TRUE(state.take_answer("q"));
  // The answer closes the question without an extension_ui_closed event.
  EXPECT_TRUE(state.questions.empty());
  EXPECT_FALSE(state.take_answer("q"));
  state.take_event(question);  // asked anew
  EXPECT_TRUE(state.take_answer("q"));
}

TEST(EngineState, KnowsWhichQuestionsWaitForTheUser) {
  // Method names are compared exactly, so "Confirm" doesn't wait. A custom dialog waits unless
  // closed is literally true.
  const struct {
    std::string_view members;
    bool waits;
  } cases[] = {
      {R"("method":"select")", true},
      {R"("method":"editor")", true},
      {R"("method":"Confirm")", false},
      {R"("method":"notify")", false},
      {R"("title":"no method")", false},
      {R"("method":"custom")", true},
      {R"("method":"custom","closed":"yes")", true},
      {R"("method":"custom","closed":true)", false},
  };
  for (const auto& [members, waits] : cases) {
    EngineState state;
    // Doubled braces are literal ones for fmt::format; the single pair takes the members.
    state.take_event(event(fmt::format(R"({{"type":"extension_ui_request","id":"q",{}}})", members)));
    EXPECT_EQ(state.questions.contains("q"), waits) << members;
    // For the cases that don't wait there is nothing to close, and the event must do no harm.
    state.take_event(event(R"({"type":"extension_ui_closed","id":"q"})"));
    EXPECT_TRUE(state.questions.empty());
  }
}

}  // namespace
}  // namespace corvid::server
