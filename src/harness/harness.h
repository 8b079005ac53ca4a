// The run controller of one conversation: its settings, the one operation that it is busy with, and all
// that waits for its end. The parts of the harness work with it; whoever drives it holds a HarnessHandle.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agent/events.h"
#include "agent/tool.h"
#include "ai/provider.h"
#include "base/cancel.h"
#include "base/guarded.h"
#include "harness/compaction/settings.h"
#include "harness/notices.h"
#include "harness/run/image_tool.h"
#include "harness/run/queues.h"
#include "harness/run/retry.h"
#include "harness/session/storage.h"

namespace corvid {

/// An operation works with those of its beginning, but for `compaction.enabled`.
struct HarnessSettings {
  Model model;
  ThinkingLevel thinking_level = ThinkingLevel::off;
  std::vector<std::shared_ptr<ModelProvider>> providers;  // found by the model's `provider`
  StreamSettings stream = {};                             // of every request
  std::string system_prompt = {};
  std::vector<SharedTool> tools = {};
  std::optional<std::vector<std::string>> active_tool_names = {};  // absent: all tools
  /// Rises when somebody chooses a model, a level or tools. What waits by then is for the next run.
  uint64_t choices = 0;
  RetryPolicy retry = {};
  CompactionSettings compaction = {};
  std::optional<uint32_t> max_turns_per_run = {};  // 0: no limit; absent: as the environment says
  ImageFitter fit_images = {};
};

/// Something that went wrong without ending a run.
struct HarnessWarning {
  std::string subject;  // "a message you sent"
  std::string message;
  int64_t at_ms = 0;
  SharedMessage unsent = {};  // what could not be stored, if it was that
};

struct HarnessSinks {
  /// Gets the events of runs, and of messages added between them: also from several threads at once.
  AgentEventSink events = {};
  HarnessNoticeSink notices = {};
  /// Called at a run's beginning, on its thread, when its prompt is stored: time to complete the settings,
  /// which it takes up next. The token fires when the run is aborted.
  std::function<void(const CancelToken&)> prepare_run = {};
};

class AgentHarness {
 public:
  AgentHarness(SessionHandle session, HarnessSettings settings, MessageQueues queues, HarnessSinks sinks,
               std::optional<ResumeMarker> interrupted_run = {});

  SessionStorage& session() const { return *session_; }

  /// Keeps the beginnings and ends of operations, and what is queued meanwhile, in order. May be held
  /// while writing, and can't be taken twice: functions that need it held take it as an argument.
  using Lock = std::unique_lock<std::mutex>;
  Lock lock_admission() const { return Lock(admission_); }
  MessageQueues& queues(const Lock& /*held*/) { return queues_; }

  // These fail once the harness is closed.
  Result<> require_open() const;
  Result<HarnessSettings> settings() const;
  Result<> change_settings(const std::function<void(HarnessSettings&)>& change);

  /// What the harness is busy with, from begin_operation until this is destroyed.
  class Operation {
   public:
    Operation(Operation&& other) noexcept
        : harness_(std::exchange(other.harness_, nullptr)), active_(other.active_) {}
    ~Operation() { end(); }
    const std::string& id() const { return active_.id; }
    /// Fires when the operation is aborted or the harness is closed.
    const CancelToken& token() const { return active_.token; }
    /// Frees the harness before this is destroyed.
    void end();

   private:
    friend class AgentHarness;
    struct Active {
      std::string id;
      OperationKind kind;
      CancelToken token;
    };
    Operation(AgentHarness& harness, Active active) : harness_(&harness), active_(std::move(active)) {}
    AgentHarness* harness_;
    Active active_;
  };
  /// Fails while another operation is active.
  Result<Operation> begin_operation(OperationKind kind, const Lock& held);
  /// As above, but waits for the end of a compaction: whoever sends a prompt meanwhile isn't refused.
  Result<Operation> begin_run();
  void wait_for_compaction() const;
  std::optional<OperationKind> active_operation() const;

  /// Aborts the active operation, if it is that one or none is named. Returns its id at once; the
  /// operation ends soon after.
  Result<std::string> abort(const std::optional<std::string>& operation_id = {});
  Result<> wait_until_idle() const;
  /// Refuses everything from now on, aborts the active operation and waits for its end.
  void close();

  /// The run that an earlier harness was interrupted in, if it is to go on. Given once.
  std::optional<ResumeMarker> take_interrupted_run();
  bool has_interrupted_run() const;

  /// Notes down whether a run that begins lacks a summary that it needs, and tells the same of the run
  /// before. Only for runs: there is one at a time.
  bool exchange_lacks_summary(bool lacks_summary) { return std::exchange(lacks_summary_, lacks_summary); }

  void prepare_run(const CancelToken& cancel) const;
  void notify(const HarnessNotice& notice) const;
  void emit(const AgentEvent& event) const;
  /// Tells of messages that were added outside of the turn loop.
  void announce(const std::vector<SharedMessage>& messages) const;

  /// Keeps 16 warnings; further ones are only logged.
  void warn(HarnessWarning warning);
  std::vector<HarnessWarning> take_warnings();

 private:
  const SessionHandle session_;
  const HarnessSinks sinks_;
  mutable std::mutex admission_;
  MessageQueues queues_;  // under admission_
  Guarded<std::vector<HarnessWarning>> warnings_;
  const CancelToken root_;
  bool lacks_summary_ = false;

  mutable std::mutex mutex_;  // guards what follows
  mutable std::condition_variable changed_;
  HarnessSettings settings_;
  std::optional<Operation::Active> active_;
  std::optional<ResumeMarker> interrupted_run_;
  bool closed_ = false;
};

}  // namespace corvid
