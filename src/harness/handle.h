// All that the owner of a conversation may ask of its harness. Copies share it, and any thread may call.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "harness/compaction/compact.h"
#include "harness/harness.h"
#include "harness/journal/recovery.h"
#include "harness/run/deferred.h"
#include "harness/run/run.h"

namespace corvid {

struct QueuedTexts {
  std::vector<std::string> steering;
  std::vector<std::string> follow_up;
  std::vector<ImageContent> images;  // of cleared messages
};

struct ToolCallLocation {
  std::string tool_call_id;
  std::string tool_name;
  std::string entry_id;
};

class HarnessHandle {
 public:
  explicit HarnessHandle(std::shared_ptr<AgentHarness> harness) : harness_(std::move(harness)) {}

  /// The conversation itself: entries, name, labels, counters. Works when the harness is closed, too.
  SessionStorage& session() const { return harness_->session(); }

  // Runs. These return when the run is over. They fail with kind busy while another one is active, and
  // wait for the end of a compaction.

  Result<RunOutcome> prompt(const std::string& text, std::vector<ImageContent> images = {});
  Result<RunOutcome> prompt_messages(std::vector<SharedMessage> messages);
  /// What has waited in the steering queue, or else in the follow-up queue, starts a run. With both empty
  /// there is nothing to do.
  Result<RunOutcome> run_queued_messages();

  /// Where a message goes that comes by itself.
  struct Delivery {
    bool start_run = true;  // when none is active; otherwise the message only joins the conversation
    QueueKind queue = QueueKind::follow_up;  // while one is
  };
  /// Adds a message without a run; while one is active, at its next turn. Returns the entry's id.
  Result<std::string> append_message(SharedMessage message);

  // Queues. Queued messages keep their id when they become entries.

  Result<std::string> steer(SharedMessage message);
  Result<std::string> follow_up(SharedMessage message);
  Result<std::string> queue_for_next_run(SharedMessage message);
  /// These first make the message's images fit, which may take a while. For whoever can't wait then:
  Result<SharedMessage> prepare_message(SharedMessage message) const;
  Result<std::string> queue_prepared(SharedMessage message, QueueKind queue);
  /// False when no queue holds that message.
  Result<bool> cancel_queued_message(const std::string& id);
  Result<QueuedTexts> queued_messages() const;
  /// Takes what people wrote out of the steering and the follow-up queue, and returns it.
  Result<QueuedTexts> clear_queue();
  /// What else waits there, such as reports, joins the conversation without a run.
  Result<> append_queued_reports();
  void set_queue_modes(const QueueModes& modes);
  /// Takes up what still waits at a harness that is closed. It comes first here.
  void take_over_queues(const HarnessHandle& closed);

  // The active operation.

  /// Returns the operation's id at once; it ends soon after. Queues stay as they are.
  Result<std::string> abort() { return harness_->abort(); }
  std::optional<OperationKind> active_operation() const { return harness_->active_operation(); }
  /// Aborts what is active and returns when it has ended. All that follows fails.
  void close() { harness_->close(); }

  // Settings: runs that start later use them.

  Result<HarnessSettings> settings() const { return harness_->settings(); }
  Result<> change_settings(const std::function<void(HarnessSettings&)>& change) {
    return harness_->change_settings(change);
  }
  /// Counts at once, also for an active run.
  Result<> set_auto_compaction(bool enabled);

  // The conversation.

  Result<CompactionOutcome> compact(const std::optional<std::string>& instructions = {}) {
    return corvid::compact(*harness_, instructions);
  }
  /// Goes back, or to another branch: the next message follows that entry. With an empty id it begins anew.
  /// Refused while an operation is active, since what it still stores would follow that entry too.
  Result<> navigate_tree(const std::string& target_id);

  /// What went wrong beside the runs since the last call.
  std::vector<HarnessWarning> take_warnings() { return harness_->take_warnings(); }

  // The program calls none of these: it prompts, and its pages read the session's file.

  /// Starts a run with the message, queues it or adds it to the conversation, as things stand.
  Result<RunOutcome> submit_message(SharedMessage message, const Delivery& delivery);
  Result<RunOutcome> run_skill(const std::string& name, const std::string& arguments);
  Result<RunOutcome> run_prompt_template(const std::string& name, const std::string& arguments);
  bool has_interrupted_run() const { return harness_->has_interrupted_run(); }
  /// Goes on with that run, a few times at most.
  Result<RunOutcome> continue_interrupted_run() { return corvid::continue_interrupted_run(*harness_); }
  /// Fetches a reply that a service delivers later, by the id of its handle or its entry, and goes on.
  Result<RunOutcome> resume_deferred(const std::string& id) { return corvid::resume_deferred(*harness_, id); }
  /// False when that run isn't active.
  Result<bool> abort_run(const std::string& run_id);
  Result<> wait_until_idle() const { return harness_->wait_until_idle(); }
  Result<> record_usage(const Usage& usage, const std::optional<std::string>& entry_id = {},
                        const std::optional<SharedJson>& details = {});
  /// How a run ended, with its last reply; nothing when it hasn't, or isn't known.
  Result<std::optional<RunOutcome>> run_result(const std::string& run_id) const;
  Result<std::optional<ToolCallLocation>> find_tool_call(const std::string& tool_call_id) const;

 private:
  Result<std::string> enqueue(SharedMessage message, QueueKind queue);

  std::shared_ptr<AgentHarness> harness_;
};

}  // namespace corvid
