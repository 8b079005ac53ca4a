/*
 * Finds the operation that a session has left open, ends it, stores what can be rebuilt of its
 * replies and tool calls, and decides whether the run is to go on. recover_interrupted_operation
 * does this without a harness and returns a marker; continue_interrupted_run takes a marker from
 * the harness and starts a run with a raised count. close_interrupted_operation tidies up under a
 * live harness without resuming. The order inside matters: frames are read before they are
 * cleared, and the branch is judged after the salvaged messages are on it.
 */
#include "harness/journal/recovery.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/log.h"
#include "base/time.h"
#include "harness/journal/operations.h"
#include "harness/run/context_messages.h"

namespace corvid {
namespace {

constexpr const char* log_target = "corvid_harness::agent_harness";
constexpr uint32_t max_resumes = 3;

constexpr std::string_view interrupted_reply =
    "Assistant request was interrupted. The preceding content is the latest committed partial; newer live "
    "output may be missing and the external outcome is unknown.";
constexpr std::string_view interrupted_tool =
    "Tool execution was interrupted before its result was recorded. The external outcome is unknown: this "
    "tool may or may not have taken effect.";

SharedMessage interrupted_assistant_notice(AssistantMessage partial) {
  // What the model streamed stays; only usage, stop reason and error are overwritten, so that it
  // reads as a failed reply.
  partial.usage = {};
  partial.stop_reason = StopReason::error;
  partial.error_message = interrupted_reply;
  return std::make_shared<const AgentMessage>(std::move(partial));
}

SharedMessage interrupted_tool_result(const ToolCall& call) {
  return std::make_shared<const AgentMessage>(ToolResultMessage{.tool_call_id = call.id,
                                                                .tool_name = call.name,
                                                                .content = {TextContent{interrupted_tool}},
                                                                .is_error = true,
                                                                .timestamp = now_ms()});
}

// The replies that were streamed and never became entries.
std::vector<AssistantMessage> rebuild_replies(const SessionStorage& session, const std::string& run_id) {
  std::vector<AssistantMessage> replies;
  for (const auto& [index, stream] : session.frame_streams(run_id)) {
    const auto is_stored = [&](const std::string& id) { return session.get_entry(id) != nullptr; };
    // A commit record alone doesn't prove that the entry was stored. A stream is left out only if
    // the session really has one of its committed entries; if that write failed, the reply is
    // rebuilt.
    if (std::ranges::any_of(stream.committed_entry_ids, is_stored)) continue;
    auto reply = replay_assistant_frames(stream.frames);
    if (!reply)
      log_warn("corvid_harness::frame_progress",
               "discarding an unreadable assistant frame stream during recovery",
               {{"stream_index", index}, {"error", reply.error().message}});
    else if (*reply)
      replies.push_back(**std::move(reply));
  }
  return replies;
}

// Half replies are dropped when the model is to be asked for the same reply again anyway.
enum class Replies : uint8_t { rebuild, drop };

Result<std::vector<SharedMessage>> salvage(const SessionStorage& session, const std::string& run_id,
                                           Replies replies) {
  // Ids of the calls that have a result anywhere in the session. answer_calls adds to them, so a
  // call gets one made-up result at most.
  std::set<std::string> answered;
  const auto entries = TRY(session.list_entries({.type = EntryType::message}));
  for (const SharedEntry& entry : entries)
    if (const auto* result = entry->message<ToolResultMessage>()) answered.insert(result->tool_call_id);

  std::vector<SharedMessage> salvaged;
  const auto answer_calls = [&](const AssistantMessage& reply) {
    for (const ToolCall& call : collect_tool_calls(reply.content))
      if (answered.insert(call.id).second) salvaged.push_back(interrupted_tool_result(call));
  };
  // The newest entry comes before what was never stored, and so do the results of its calls.
  const auto newest = TRY(session.list_branch_entries({.limit = 1}));
  if (!newest.empty())
    if (const auto* reply = newest[0]->message<AssistantMessage>()) answer_calls(*reply);
  if (replies == Replies::drop) return salvaged;
  for (AssistantMessage& reply : rebuild_replies(session, run_id)) {
    // A stream that held "half" and call 1 gives two messages: the marked reply, then an error
    // result for 1. A result has to follow the reply that called for it.
    salvaged.push_back(interrupted_assistant_notice(reply));
    answer_calls(reply);
  }
  return salvaged;
}

// Answers what couldn't be stored.
std::vector<Error> close_operation(SessionStorage& session, const std::string& id, Replies replies) {
  // The end is recorded first, so that a failure further down doesn't leave the operation open.
  append_operation_finished(
      session, id, OperationOutcome::aborted,
      OperationError{"interrupted", "Operation was interrupted before it could finish"});
  std::vector<Error> errors;
  const auto salvaged = salvage(session, id, replies);
  if (!salvaged)
    log_warn(log_target, "could not salvage assistant frames for an interrupted run",
             {{"error", salvaged.error().message}});
  for (const SharedMessage& message : salvaged.value_or(std::vector<SharedMessage>()))
    if (auto entry = session.append_entry({session.next_id(), MessageEntry{message}}); !entry) {
      log_warn(log_target, "could not persist a salvaged assistant message after an interrupted run",
               {{"error", entry.error().message}});
      // One failure doesn't stop the loop: the messages after it are still tried.
      errors.push_back(std::move(entry).error());
    }
  (void)session.append_record({.content = AssistantFrame{.run_id = id, .op = FrameOp::clear_run}});
  return errors;
}

// Whether a reply was to be asked for again, and never came.
bool awaits_retry(const SessionStorage& session, const std::string& run_id) {
  const auto retries =
      session.list_records({.type = RecordType::retry_pending, .run_id = run_id, .limit = 1});
  if (!retries || retries->empty()) return false;
  // The retry record names the entry that the new reply was to become. The reply is still awaited
  // if that entry doesn't exist and no stream was committed to it.
  const std::string& reply_id = retries->front()->as<RetryPending>()->result_entry_id;
  // It may have arrived in full, and only not have been stored.
  const auto is_reply = [&](const auto& stream) {
    return std::ranges::find(stream.second.committed_entry_ids, reply_id) !=
           stream.second.committed_entry_ids.end();
  };
  return !session.get_entry(reply_id) && std::ranges::none_of(session.frame_streams(run_id), is_reply);
}

// Whether the conversation ends with something that the model hasn't answered.
bool awaits_reply(const SessionStorage& session) {
  const auto path = session.list_branch_entries();
  const auto records = session.list_records({.type = RecordType::queue_enqueued});
  if (!path || !records) return false;
  // The keys are views into the records, so `records` has to outlive the map.
  std::map<std::string_view, QueueKind> queues;
  for (const SharedRecord& record : *records) {
    const auto* enqueued = record->as<QueueEnqueued>();
    queues[enqueued->target.id] = enqueued->queue;
  }
  // Goes from the newest entry back, and the first one that isn't skipped decides. With a tool
  // result followed by a custom notice, the notice is passed over and the result answers true,
  // unless it was to terminate the run. A plain assistant reply answers false.
  for (const SharedEntry& entry : *path) {
    if (entry->as<CustomEntry>()) continue;
    const auto* held = entry->as<MessageEntry>();
    if (!held) return false;
    const auto queue = queues.find(entry->id);
    if (queue != queues.end() && queue->second == QueueKind::context) continue;
    // A queued message of another kind counts as unanswered even with custom or context entries
    // after it; an ordinary user message does so only as the newest entry.
    if (queue != queues.end() && queue->second != QueueKind::next_run) return true;
    if (entry == path->front() && entry->message<UserMessage>()) return true;
    return entry->message<ToolResultMessage>() && !held->terminate.value_or(false);
  }
  return false;
}

ResumeMarker read_resume_marker(const JournalRecord& operation) {
  // A run that was itself a resume passes on its marker, which keeps the first run's id and the
  // count. Otherwise counting begins with this operation.
  const auto* run = std::get_if<RunIntent>(&operation.as<OperationStarted>()->intent);
  return run && run->resume ? *run->resume : ResumeMarker{.resumed_from = operation.id};
}

void record_run_resume_notice(AgentHarness& harness, const std::string& text) {
  if (const auto stored = append_notice(harness, "runResume", text); !stored)
    log_warn(log_target, "could not record the run-resume notice", {{"error", stored.error().message}});
}

}  // namespace

Result<std::vector<SharedMessage>> salvage_interrupted_run(const SessionStorage& session,
                                                           const std::string& run_id) {
  return salvage(session, run_id, Replies::rebuild);
}

Result<> close_interrupted_operation(AgentHarness& harness) {
  const SharedRecord open = harness.session().open_operation();
  if (!open) return {};
  for (Error& error : close_operation(harness.session(), open->id, Replies::rebuild))
    harness.warn({.subject = "a salvaged assistant message from an interrupted run",
                  .message = std::move(error.message)});
  return {};
}

Result<std::optional<ResumeMarker>> recover_interrupted_operation(SessionStorage& session) {
  // Holding the record keeps it readable for the marker after the operation has been closed.
  const SharedRecord open = session.open_operation();
  if (!open) return std::nullopt;
  // Has to be asked before close_operation clears the run's frames, which it looks through.
  // awaits_reply comes afterwards, since the results salvaged there may be what the model has yet
  // to see.
  const bool retry = awaits_retry(session, open->id);
  close_operation(session, open->id, retry ? Replies::drop : Replies::rebuild);
  if (!retry && !awaits_reply(session)) return std::nullopt;
  return read_resume_marker(*open);
}

Result<RunOutcome> continue_interrupted_run(AgentHarness& harness) {
  TRY(harness.require_open());
  const RunOutcome nothing_to_do{.end = RunEnd::nothing_to_do};
  if (!harness.has_interrupted_run()) return nothing_to_do;
  auto operation = TRY(harness.begin_run());
  // Taken only once the operation is held: if begin_run fails, the marker stays for another try.
  // Somebody else may have taken it while this one waited, hence the second check.
  const auto interrupted = harness.take_interrupted_run();
  if (!interrupted) return nothing_to_do;

  SessionStorage& session = harness.session();
  const uint32_t resumes = interrupted->resume_attempt;
  // Counts 0, 1 and 2 go on as resumes 1, 2 and 3; a marker that says 3 is refused.
  if (resumes >= max_resumes) {
    log_warn(log_target, "not resuming the interrupted run again: its resume budget is exhausted",
             {{"run_id", interrupted->resumed_from}, {"attempts", resumes}});
    record_run_resume_notice(
        harness,
        fmt::format("The interrupted run was not resumed again: it has already been resumed {} times, and "
                    "resuming it again could repeat its side effects without making progress.",
                    resumes));
    return nothing_to_do;
  }
  // Checked before the notice is stored, which would itself become the newest entry.
  const auto newest = session.list_branch_entries({.limit = 1});
  if (!newest || (!newest->empty() && newest->front()->message<AssistantMessage>())) {
    log_warn(log_target, "not continuing the interrupted run: the branch ends at an assistant message");
    return nothing_to_do;
  }
  record_run_resume_notice(harness, fmt::format("Continuing the run that was interrupted (resume {} of {}).",
                                                resumes + 1, max_resumes));
  return execute_run(harness, std::move(operation),
                     {.resume = ResumeMarker{interrupted->resumed_from, resumes + 1}});
}

}  // namespace corvid
