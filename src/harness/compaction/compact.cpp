/*
 * Replaces the older part of a conversation with a summary that a model writes. Both entry points
 * end in compact_branch, which reads the branch, chooses the cut, asks a provider and stores the
 * entry. compact_if_needed works inside a run that is already open, while compact opens an
 * operation of its own and journals its start and end. A summary that can't be had is a `failed`
 * outcome; trouble with the session comes back as an error through TRY.
 */
#include "harness/compaction/compact.h"

#include <algorithm>

#include "base/diagnostics.h"
#include "harness/compaction/cut_point.h"
#include "harness/compaction/summary.h"
#include "harness/compaction/window.h"
#include "harness/journal/operations.h"
#include "harness/journal/recovery.h"
#include "harness/run/context_messages.h"

namespace corvid {
namespace {

CompactionOutcome failed(std::string code, std::string message) {
  return {.outcome = OperationOutcome::failed, .error = OperationError{std::move(code), std::move(message)}};
}

Result<std::vector<SharedEntry>> load_lane_branch_path(const SessionStorage& session) {
  const DiagnosticTimer timer;
  auto path = session.list_branch_entries({.forward = true});
  // An empty branch is passed over, but a failed read is noted, with 0 entries.
  if (agent_diagnostics_enabled() && (!path || !path->empty()))
    write_diagnostics(fmt::format("RNIMBO_CONTEXT_DIAGNOSTICS path_load_ns={} path_entries={}",
                                  timer.elapsed_ns(), path ? path->size() : 0));
  return path;
}

// Says that the summary is being written, until it is stored or given up.
class CompactionProgress {
 public:
  CompactionProgress(const AgentHarness& harness, bool requested) : harness_(harness), requested_(requested) {
    harness_.notify(CompactionProgressNotice{.requested = requested_, .active = true});
  }
  // Told from the destructor, so that each way out of compact_branch sends it, also when storing
  // the entry fails.
  ~CompactionProgress() {
    harness_.notify(CompactionProgressNotice{.requested = requested_, .active = false});
  }
  // A copy would tell of the end a second time.
  CompactionProgress(const CompactionProgress&) = delete;
  CompactionProgress& operator=(const CompactionProgress&) = delete;

 private:
  const AgentHarness& harness_;
  const bool requested_;
};

// The one way through a compaction. Its reason says who wants it.
Result<CompactionOutcome> compact_branch(AgentHarness& harness, const AgentHarness::Operation& operation,
                                         const HarnessSettings& settings, uint64_t window,
                                         CompactionReason reason,
                                         const std::optional<std::string>& instructions = {}) {
  const auto path = TRY(load_lane_branch_path(harness.session()));
  CompactionSettings sizes = fit_to_window(settings.compaction, window);
  // Someone who asks may keep again what the last compaction kept; an automatic one moves the cut
  // on to newer entries.
  sizes.keep_recent_again = reason == CompactionReason::manual;
  const auto prepared = prepare_compaction(path, sizes);
  if (!prepared) return CompactionOutcome{OperationOutcome::declined};
  // Checked after the cut, so that a conversation with nothing to summarise is declined even
  // without a provider.
  if (settings.providers.empty()) return failed("no_provider", "No provider for compaction");
  // Providers are matched by name; when none fits the model, the first one steps in.
  const auto own = std::ranges::find(settings.providers, settings.model.provider, &ModelProvider::name);

  const CompactionProgress progress(harness, reason == CompactionReason::manual);
  const auto summary = summarize_compaction(
      *prepared, {.model = settings.model,
                  .provider = own == settings.providers.end() ? settings.providers.front() : *own,
                  .stream = settings.stream,
                  .thinking_level = settings.thinking_level,
                  .retry = settings.retry,
                  .window = window,
                  .reserve_tokens = sizes.reserve_tokens,
                  .instructions = instructions,
                  .cancel = operation.token()});
  // No compaction entry has been written yet, so the conversation stays as it was.
  if (!summary) return failed("compaction_failed", summary.error().message);
  auto entry = TRY(commit_compaction_entry(harness.session(), operation.id(), *summary, reason));
  return CompactionOutcome{.outcome = OperationOutcome::completed, .entry = std::move(entry)};
}

}  // namespace

Result<CompactionOutcome> compact_if_needed(AgentHarness& harness, const AgentHarness::Operation& run,
                                            const HarnessSettings& settings, uint64_t window,
                                            const std::vector<SharedMessage>& messages) {
  const CompactionOutcome no_need{OperationOutcome::declined};
  // 0 stands for a window that nobody knows, which leaves nothing to measure against.
  if (window == 0) return no_need;
  // With a window of 1000 and a fitted reserve of 300, 700 tokens still go through and 701 are too
  // many.
  const int64_t room =
      static_cast<int64_t>(window) - fit_to_window(settings.compaction, window).reserve_tokens;
  if (count_context_tokens(messages) <= room) return no_need;
  // It may have been switched off since the run began.
  const HarnessSettings newest = TRY(harness.settings());
  // Just this switch is taken from the newest settings; the model, sizes and providers stay those
  // of the run.
  if (!newest.compaction.enabled) return no_need;
  // A window other than the configured one counts as an overflow, such as 8000 for a model that is
  // set to 64,000.
  return compact_branch(
      harness, run, settings, window,
      window == settings.model.context_window ? CompactionReason::threshold : CompactionReason::overflow);
}

Result<CompactionOutcome> compact(AgentHarness& harness, const std::optional<std::string>& instructions) {
  auto operation = TRY(harness.begin_operation(OperationKind::compaction, harness.lock_admission()));
  // An operation that was interrupted is closed before the start of this one is journalled.
  TRY(close_interrupted_operation(harness));
  SessionStorage& session = harness.session();
  TRY(append_operation_started(
      session, operation.id(),
      CompactionIntent{.custom_instructions = instructions, .result_entry_id = session.next_id()}));
  const HarnessSettings settings = TRY(harness.settings());
  auto outcome = TRY(compact_branch(harness, operation, settings, settings.model.context_window,
                                    CompactionReason::manual, instructions));
  // Declined and failed outcomes are finished here too, so that the journal keeps no open
  // operation.
  append_operation_finished(session, operation.id(), outcome.outcome, outcome.error);
  TRY(drain_lane_after_run(harness, operation, {}));
  return outcome;
}

}  // namespace corvid
