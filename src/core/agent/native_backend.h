// One session's agent at work in this process: its conversation, model and tools, and its runs.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/task.h"
#include "base/turns.h"
#include "core/agent/equipment.h"
#include "core/agent/events.h"
#include "core/sessions/stats.h"
#include "harness/handle.h"
#include "harness/session/durable_store.h"
#include "os/environment.h"
#include "os/file_claim.h"

namespace corvid {

struct BackendSurroundings {
  const AgentPaths& paths;
  AllowedRoots& workspace_roots;
  const ToolSources& tool_sources;
  std::shared_ptr<SessionEvents> events;
  AgentSessionOptions options = {};
};

/// What became of a message.
struct Delivered {
  enum class How : uint8_t {
    started_run,
    queued,    // for the active run, or for the next one
    appended,  // joined the conversation, and nobody answers it
  } how;
  std::string queued_id = {};  // to take it back as long as it waits
};

/// A run that somebody prepares: whatever is said to the agent before it begins waits, and follows its
/// prompt.
struct PromisedRun {
  CancelToken given_up;  // fires when somebody stops it before it has begun
  /// Called once when it is over, if it has begun. Must not wait, nor ask the agent anything.
  std::function<void(const Result<RunOutcome>&)> on_end;
};

/// Held by who writes to a conversation: no other program does so meanwhile.
using WritingTurn = std::shared_ptr<const FileClaim>;

/// Commands work on it side by side, from any thread.
class NativeBackend {
 public:
  /// Opens the conversation, which must have no other backend. Fails when there is no model for it:
  /// neither `preferred`, nor the one used last, nor a default; and when the token fires meanwhile.
  static Result<std::unique_ptr<NativeBackend>> start(SessionPlace place, BackendSurroundings surroundings,
                                                      const std::optional<Model>& preferred,
                                                      const CancelToken& cancel);
  ~NativeBackend();

  const SessionPlace& place() const { return place_; }
  const AgentPaths& paths() const { return around_.paths; }
  HarnessHandle& harness() { return *harness_; }
  const HarnessHandle& harness() const { return *harness_; }

  /// Fails when another program is at work there. An active run has it, and shares it.
  Result<WritingTurn> take_turn();
  /// Another program has added what this agent doesn't know, which can't go on then.
  bool is_behind();

  /// Starts a run with the prompt, which goes on by itself, or queues it while one is active. False when
  /// it started one. How a run ends is an event.
  Result<bool> prompt(const std::string& text, std::vector<ImageContent> images, QueueKind queue);
  /// Refused while a run is active.
  Result<> promise_run(PromisedRun run);
  /// Fails when it was given up meanwhile.
  Result<> begin_promised_run(const std::string& prompt);
  /// It won't begin.
  void drop_promised_run();
  /// Adds a message of the program's own in the same way, or without a run. Returns at once.
  Result<Delivered> deliver(SharedMessage message, const HarnessHandle::Delivery& how);
  /// One wasn't delivered: the next run fetches it. The first run looks in any case.
  void look_for_missed_reports() { may_miss_reports_ = true; }
  bool busy() const;
  /// It has the older part of the conversation summarised.
  bool summarises() const { return summarises_; }
  /// Ends the active run, also one that is only about to begin.
  Result<> abort();

  using TurnListener = std::function<void(const TurnEndEvent&)>;
  /// Hears of the end of each turn on the run's own thread: what it queues for steering is in the very next
  /// request. Replaces the listener before. A call under way may outlast it.
  void on_turn_end(TurnListener listener);

  /// Somebody chooses a model or a level. It holds for what is said from now on, whatever branch that
  /// follows.
  Result<> choose(EntryContent choice, const std::function<void(HarnessSettings&)>& change);
  const Equipment& equipment() const { return *equipment_; }
  /// Nothing: the usual tools. Active runs go on with theirs.
  Result<> choose_tools(std::optional<std::vector<std::string>> names);
  /// Has all tools join that take a while, so that they can be listed.
  Result<> fetch_all_tools(const CancelToken& cancel) { return complete_tools(Equipment::Late::all, cancel); }

  /// Ends the programs that tools have started, such as servers, unless somebody is at work with them.
  void end_late_tools() {
    if (!busy()) equipment_->end_late_tools();
  }

  void publish(Json event) { around_.events->publish(SharedJson(std::move(event))); }
  /// Tells which messages wait.
  void publish_queues();
  /// Those of the agent before this one, which is closed, go on waiting here.
  void take_over_queues(const NativeBackend& closed);

  /// Of the whole conversation, all branches. Each entry is counted once, not again for every question.
  Result<SessionStats> stats();

  /// As the user named it, which may be no level that there is.
  std::string thinking_level() const { return thinking_level_.with(std::identity()); }
  void set_thinking_level_name(std::string level) {
    thinking_level_.with([&](std::string& held) { held = std::move(level); });
  }

  /// Asks the active run and people's shell commands to end, and refuses everything from then on. Returns
  /// at once.
  void stop();
  /// The same, and returns when nothing writes to the session any more.
  void close();
  /// Fires then.
  const CancelToken& closing() const { return runs_.token(); }

 private:
  using Run = std::function<Result<RunOutcome>()>;

  NativeBackend(SessionPlace place, BackendSurroundings surroundings)
      : place_(std::move(place)), around_(std::move(surroundings)) {}
  Result<> assemble(const std::optional<Model>& preferred, const CancelToken& cancel);
  HarnessSettings collect_settings(const SessionStorage& session, Model model, const CancelToken& cancel);
  /// What people have changed in the settings counts from the next run on.
  void take_up_settings(const CancelToken& cancel);
  Result<> complete_tools(Equipment::Late which, const CancelToken& cancel);
  Environment session_variables() const;
  void keep_choices();
  void handle_event(const AgentEvent& event);
  void handle_notice(const HarnessNotice& notice);
  Result<> run_in_background(Run run);
  void run_to_end(const Run& run);
  void queue_missed_reports();
  bool has_queued_messages() const;
  void report_end(const Result<RunOutcome>& outcome);
  void report_warnings();

  struct Choices {
    std::optional<ModelChangeEntry> model;
    std::optional<ThinkingLevelEntry> level;
  };
  struct Counted {
    SessionStats stats;
    uint64_t last_seq = 0;
  };

  const SessionPlace place_;
  const BackendSurroundings around_;
  Guarded<Counted> counted_;
  Guarded<std::string> thinking_level_;
  struct Turn {
    std::weak_ptr<const FileClaim> taken;
    SessionBookmark read_to;
  };
  std::mutex turns_;  // held while one is waited for
  Turn turn_;
  std::mutex choosing_;  // held while a choice is written, so that the newest one stands last
  Choices chosen_;
  Guarded<TurnListener> turn_listener_;
  // There once assembled.
  std::optional<Equipment> equipment_;
  std::optional<HarnessHandle> harness_;
  Turns speaking_;  // people's messages are taken in the order in which they come
  // Held while a message is queued behind a run, and while a run looks for such at its end: none is left
  // behind in between.
  std::mutex turnover_;
  std::optional<PromisedRun> promised_;  // with turnover_ held, as the next
  std::function<void(const Result<RunOutcome>&)> on_run_end_;
  std::atomic<bool> may_miss_reports_ = true;
  std::atomic<uint32_t> stops_ = 0;  // so far
  std::atomic<bool> busy_ = false;
  std::atomic<bool> summarises_ = false;
  std::atomic<bool> unwanted_ = false;      // somebody has stopped the run before it began
  std::atomic<bool> shows_queued_ = false;  // the newest queue_update had messages
  std::atomic<bool> publishes_ = false;     // until it has closed; then the session may have another backend
  TaskGroup runs_;
};

}  // namespace corvid
