/*
 * Carries a run from its messages to a recorded outcome. start_run claims the operation and fits
 * images, and execute_run hands both to a Run, which stores the messages, compacts the
 * conversation if needed and lets RunHooks and the agent loop talk with the model. Failed replies
 * send the loop round again until the hooks give up. Messages taken from queues stay in unstored_
 * until they are entries, so that the rest can go back when the run ends. The newest reply decides
 * the outcome, which is written to the journal before the lane is drained, unless the run is
 * parked.
 */
#include "harness/run/run.h"

#include <algorithm>

#include "harness/compaction/compact.h"
#include "harness/journal/operations.h"
#include "harness/journal/recovery.h"
#include "harness/run/context_messages.h"
#include "harness/run/run_hooks.h"

namespace corvid {
namespace {

// Without a list of active names every tool is offered; an empty list offers none. Names that
// match no tool are passed over, and the order is that of settings.tools.
std::vector<SharedTool> select_tools(const HarnessSettings& settings) {
  const auto& active = settings.active_tool_names;
  std::vector<SharedTool> tools;
  for (const SharedTool& tool : settings.tools)
    if (!active || std::ranges::find(*active, tool->name()) != active->end())
      tools.push_back(fit_images_of_tool(tool, settings.fit_images));
  return tools;
}

RunOutcome failed(std::string code, std::string message, SharedMessage reply = {}) {
  return {.end = RunEnd::failed,
          .reply = std::move(reply),
          .error = OperationError{std::move(code), std::move(message)}};
}

// `continued`: the reply that the run has gone on with, if there was one.
RunOutcome run_outcome_of(const LoopResult& result, const SharedMessage& continued) {
  // A continued run that is stopped during its tool calls has no new reply, so the one it went on
  // with decides the outcome.
  const SharedMessage newest = find_last_reply(result.new_messages);
  const SharedMessage& message = newest ? newest : continued;
  if (!message) return failed("no_assistant", "Run ended without producing an assistant message");
  RunOutcome outcome = outcome_of_reply(message);
  // It may have been stopped between two replies.
  if (result.outcome == LoopOutcome::aborted && outcome.end != RunEnd::failed) outcome.end = RunEnd::aborted;
  return outcome;
}

// A last word within the limit is no stop, and what somebody has stopped isn't the limit's.
bool wanted_to_go_on(const LoopResult& result) {
  return result.outcome == LoopOutcome::completed && !result.new_messages.empty() &&
         std::holds_alternative<ToolResultMessage>(*result.new_messages.back());
}

class Run {
 public:
  Run(AgentHarness& harness, AgentHarness::Operation operation, RunRequest request)
      : harness_(harness),
        session_(harness.session()),
        operation_(std::move(operation)),
        request_(std::move(request)),
        unstored_(std::move(request_.queued)) {}
  // Covers the early returns of TRY. After end() the list is empty already and nothing happens
  // here.
  ~Run() { return_unstored(); }

  Result<RunOutcome> execute() {
    TRY(close_interrupted_operation(harness_));
    // The tool calls that it continues with must stay the newest entry; the first request stores the rest.
    if (!request_.continues_reply) TRY(flush_pending_context(harness_));
    harness_.notify(RunStartNotice{operation_.id()});
    TRY(begin());
    harness_.prepare_run(operation_.token());
    // One copy serves the whole run. The hooks notice choices made later and then leave queued
    // messages for another run.
    const HarnessSettings settings = TRY(harness_.settings());
    if (settings.providers.empty()) return end(failed("no_provider", "No models/providers configured"));
    SessionContext context = TRY(session_.branch_context());
    const auto compacted = TRY(
        compact_if_needed(harness_, operation_, settings, settings.model.context_window, context.messages));
    // A cancelled compaction can report an error too, so this is asked before the error counts as
    // a failure.
    if (compacted.error && operation_.token().cancelled()) return end({.end = RunEnd::aborted});
    // The question may fit all the same, so whoever asks again gets an answer without one.
    const bool lacked_summary = harness_.exchange_lacks_summary(compacted.error.has_value());
    if (compacted.error && !lacked_summary) return end({.end = RunEnd::failed, .error = compacted.error});
    if (compacted.entry) context = TRY(session_.branch_context());
    return converse(settings, std::move(context.messages));
  }

 private:
  // Notes the run down and stores the messages that it begins with.
  Result<> begin() {
    // A run without messages of its own, such as one that only continues tool calls, leaves those
    // for the next run waiting. Otherwise they come first: with A waiting for the next run, B
    // queued and C in the request, the order is A, B, C.
    if (!request_.messages.empty() || !unstored_.empty()) {
      auto waiting = harness_.queues(harness_.lock_admission()).take(QueueKind::next_run);
      unstored_.insert(unstored_.begin(), std::move_iterator(waiting.begin()),
                       std::move_iterator(waiting.end()));
    }
    RunIntent intent{.resume = request_.resume};
    // Copied before storing begins, which empties both lists. The journal then knows the whole
    // prompt even if the run breaks off before the first entry.
    for (const QueuedMessage& item : unstored_) intent.original_prompt.push_back(item.message);
    for (const SharedMessage& message : request_.messages) intent.original_prompt.push_back(message);
    TRY(append_operation_started(session_, operation_.id(), std::move(intent)));

    std::vector<SharedMessage> stored;
    std::optional<Error> error;
    // Returns whether the message became an entry, and erase_if removes those that did. A failure
    // doesn't stop the others: if the second of three fails, the first and third are stored and
    // the second stays in its list.
    const auto store = [&](const std::string& id, const SharedMessage& message) {
      auto entry = session_.append_entry({id, MessageEntry{message}});
      if (!entry) {
        error = std::move(entry).error();
        return false;
      }
      stored.push_back(message);
      return true;
    };
    std::erase_if(unstored_, [&](const QueuedMessage& item) { return store(item.id, item.message); });
    std::erase_if(request_.messages,
                  [&](const SharedMessage& message) { return store(session_.next_id(), message); });
    harness_.announce(stored);
    if (!error) return {};
    // With nothing stored there is no new question to answer, so the error ends the run. If a part
    // was stored, the run answers that and warns of the rest.
    if (stored.empty()) return std::unexpected(*std::move(error));
    for (const QueuedMessage& item : unstored_) warn_unsent(*error, item.message);
    for (const SharedMessage& message : request_.messages) warn_unsent(*error, message);
    return {};
  }

  void warn_unsent(const Error& error, const SharedMessage& message) {
    harness_.warn({.subject = "a message you sent", .message = error.message, .unsent = message});
  }

  Result<RunOutcome> converse(const HarnessSettings& settings, std::vector<SharedMessage> messages) {
    // Without retries the hooks can still ask again after a reply that was too long, as that
    // doesn't depend on the retry policy.
    RunHooks hooks(harness_, operation_, settings,
                   request_.continues_reply ? RetryPolicy{.enabled = false} : settings.retry);
    const auto loop = request_.continues_reply ? continue_agent_loop : start_agent_loop;
    // Looked up before the messages are moved into the loop.
    const SharedMessage continued = request_.continues_reply ? find_last_reply(messages) : nullptr;
    const std::vector<SharedTool> tools = select_tools(settings);
    auto result = loop({settings.system_prompt, std::move(messages), tools}, hooks, operation_.token());
    // Each round reads the branch anew: finished tool results are in it, while the failed reply
    // was held back. So a retry uses start_agent_loop even where the first attempt continued a
    // reply.
    while (result && !hooks.storage_error() && hooks.wait_for_retry(result->new_messages)) {
      SessionContext context = TRY(session_.branch_context());
      result = start_agent_loop({settings.system_prompt, std::move(context.messages), tools}, hooks,
                                operation_.token());
    }
    // Taken over before the checks below, so that these messages also return to their queue after
    // a storage error or a broken loop.
    std::ranges::move(hooks.settled().take_unstored(), std::back_inserter(unstored_));
    if (hooks.storage_error()) return std::unexpected(*hooks.storage_error());
    if (!result) {
      salvage();
      return end(failed("agent_error", result.error().text()));
    }
    // A failure held back for a retry that won't come is stored now.
    TRY(hooks.settled().settle_held_back());
    if (const auto notice = hooks.budget().stop_notice(); notice && wanted_to_go_on(*result))
      store_stop_notice(*notice);
    return end(run_outcome_of(*result, continued));
  }

  // Keeps what a reply had said before the loop broke off.
  void salvage() {
    const auto salvaged = salvage_interrupted_run(session_, operation_.id());
    if (!salvaged)
      return harness_.warn({.subject = "a salvaged assistant message", .message = salvaged.error().message});
    for (const SharedMessage& message : *salvaged)
      if (const auto entry = session_.append_entry({session_.next_id(), MessageEntry{message}}); !entry)
        harness_.warn({.subject = "a salvaged assistant message", .message = entry.error().message});
  }

  void store_stop_notice(const std::string& notice) {
    if (const auto stored = append_notice(harness_, "runBudget", notice); !stored)
      harness_.warn({.subject = "the run-budget stop notice", .message = stored.error().message});
  }

  // What came from a queue and didn't become an entry is first in it again.
  void return_unstored() {
    // The exchange leaves an empty list, so a second call can't put the same messages back twice.
    if (!unstored_.empty()) harness_.queues(harness_.lock_admission()).put_back(std::exchange(unstored_, {}));
  }

  Result<RunOutcome> end(RunOutcome outcome) {
    // Done before the lane is drained, so that these messages are in their queues again by then.
    return_unstored();
    (void)session_.append_record(
        {.content = AssistantFrame{.run_id = operation_.id(), .op = FrameOp::clear_run}});
    if (outcome.end == RunEnd::deferred) {  // parked: the operation stays open
      TRY(drain_lane_after_run(harness_, operation_, {}));
      return outcome;
    }
    const OperationOutcome recorded = outcome.end == RunEnd::completed ? OperationOutcome::completed
                                      : outcome.end == RunEnd::aborted ? OperationOutcome::aborted
                                                                       : OperationOutcome::failed;
    append_operation_finished(session_, operation_.id(), recorded, outcome.error);
    TRY(drain_lane_after_run(harness_, operation_, recorded));
    return outcome;
  }

  AgentHarness& harness_;
  SessionStorage& session_;
  AgentHarness::Operation operation_;
  // Declared before unstored_, which is initialised by moving out its queued messages.
  RunRequest request_;
  std::vector<QueuedMessage> unstored_;  // taken from queues and not yet part of the conversation
};

// Replaces the messages in place. If fitting fails, the list is still complete, though some images
// may be fitted already, so start_run can queue all of it.
Result<AgentHarness::Operation> begin_with(AgentHarness& harness, std::vector<SharedMessage>& messages) {
  auto operation = TRY(harness.begin_run());
  const HarnessSettings settings = TRY(harness.settings());
  // Large images take a while, in which the run can be aborted already.
  for (SharedMessage& message : messages)
    message = TRY(fit_images_of_message(message, settings.fit_images, operation.token()));
  return operation;
}

}  // namespace

// The message must hold an assistant reply, or std::get throws. A deferred reply parks the run
// only if it has a handle; without one the run has failed.
RunOutcome outcome_of_reply(const SharedMessage& message) {
  const auto& reply = std::get<AssistantMessage>(*message);
  if (reply.stop_reason == StopReason::error)
    return failed("error", reply.error_message.value_or(""), message);
  if (reply.stop_reason == StopReason::aborted) return {.end = RunEnd::aborted, .reply = message};
  if (reply.stop_reason != StopReason::deferred) return {.end = RunEnd::completed, .reply = message};
  if (reply.deferred) return {.end = RunEnd::deferred, .reply = message};
  return failed("deferred_no_handle", "Assistant returned Deferred stop reason without a handle", message);
}

Result<RunOutcome> execute_run(AgentHarness& harness, AgentHarness::Operation operation, RunRequest request) {
  return Run(harness, std::move(operation), std::move(request)).execute();
}

Result<RunOutcome> start_run(AgentHarness& harness, RunRequest request) {
  auto operation = begin_with(harness, request.messages);
  if (operation) return execute_run(harness, *std::move(operation), std::move(request));
  // Whoever was told that it is busy has the messages still. Else they wait, also for a harness after this.
  if (operation.error().kind != ErrorKind::busy) {
    std::vector<QueuedMessage> waiting;
    for (SharedMessage& message : request.messages)
      waiting.push_back({harness.session().next_id(), std::move(message), QueueKind::follow_up});
    harness.queues(harness.lock_admission()).put_back(std::move(waiting));
  }
  return std::unexpected(std::move(operation).error());
}

}  // namespace corvid
