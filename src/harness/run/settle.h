// What a run says becomes part of the conversation: replies, tool results and queued messages, each
// stored before anyone hears that it is finished.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/events.h"
#include "base/diagnostics.h"
#include "base/record.h"
#include "harness/journal/frames.h"
#include "harness/run/queues.h"
#include "harness/session/storage.h"

namespace corvid {

/// What the way of an event through a run is made of, for the diagnostics.
enum class SettlePhase : uint8_t {
  emit,
  emit_handle,
  settle_await,
  inner_emit,
  prepare_commit,
  assistant_entry_step,
  clear_stream,
  tool_started,
  tool_result_entry,
};
template <>
inline constexpr std::array EnumNames<SettlePhase>{
    EnumName{SettlePhase::emit, "emit"},
    EnumName{SettlePhase::emit_handle, "emit_handle"},
    EnumName{SettlePhase::settle_await, "settle_await"},
    EnumName{SettlePhase::inner_emit, "inner_emit"},
    EnumName{SettlePhase::prepare_commit, "prepare_commit"},
    EnumName{SettlePhase::assistant_entry_step, "assistant_entry_step"},
    EnumName{SettlePhase::clear_stream, "clear_stream"},
    EnumName{SettlePhase::tool_started, "tool_started"},
    EnumName{SettlePhase::tool_result_entry, "tool_result_entry"},
};

/// Belongs to one run, and to its thread.
class SettleTracker {
 public:
  /// `will_retry`: whether a failed reply is to be asked for again. It is held back then.
  SettleTracker(SessionStorage& session, std::string run_id,
                std::function<bool(const AssistantMessage&)> will_retry)
      : session_(session),
        run_id_(std::move(run_id)),
        will_retry_(std::move(will_retry)),
        frames_(session, run_id_) {}
  /// Writes what the phases took, when the agent's diagnostics are on.
  ~SettleTracker();
  SettleTracker(const SettleTracker&) = delete;
  SettleTracker& operator=(const SettleTracker&) = delete;

  /// Counts a phase and, while it lives, its time.
  TimedSection time(SettlePhase phase) {
    PhaseTime& time = phases_[static_cast<size_t>(phase)];
    ++time.calls;
    return TimedSection(time.ns);
  }

  /// Messages that the loop is about to add, in this order: they become entries under their own ids.
  void expect_queued(const std::vector<QueuedMessage>& messages);

  /// To be called with every event before it goes on. After an error nothing more may be settled.
  Result<> settle(const AgentEvent& event);

  /// Forgets the reply that is held back. The next one becomes the entry of that id.
  void begin_attempt(uint32_t attempt, std::string reply_entry_id);
  /// Stores the reply that is held back, if there is one: it won't be asked for again after all.
  Result<> settle_held_back();

  /// Expected messages that never became entries.
  std::vector<QueuedMessage> take_unstored();

 private:
  struct PhaseTime {
    uint64_t calls = 0, ns = 0;
  };
  struct PlannedResult {
    std::string assistant_entry_id;
    uint32_t tool_index = 0;    // the call's place in the reply
    std::string entry_id = {};  // once the call has started
  };

  Result<> settle_message(const SharedMessage& message);
  Result<> store_reply(const SharedMessage& message);
  Result<> store_tool_result(const SharedMessage& message);
  Result<> record_tool_started(const ToolStartEvent& event);

  SessionStorage& session_;
  const std::string run_id_;
  const std::function<bool(const AssistantMessage&)> will_retry_;
  FrameProgress frames_;
  std::deque<QueuedMessage> expected_;
  std::map<std::string, PlannedResult> results_;  // of the newest reply's calls, by their ids
  SharedMessage held_back_;
  std::string next_reply_id_;  // if it was decided beforehand
  uint32_t attempt_ = 0;
  std::array<PhaseTime, EnumNames<SettlePhase>.size()> phases_;
};

}  // namespace corvid
