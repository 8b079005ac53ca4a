// Journal records: what an operation did, step by step, so that an interrupted one can be told from
// a finished one. They live in memory, as long as the storage of their session.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ai/frames.h"
#include "ai/usage.h"
#include "harness/session/entry.h"

namespace corvid {

// What an operation sets out to do.

/// Of a run that goes on with an interrupted one, which may have been such a run itself.
struct ResumeMarker {
  std::string resumed_from;  // the first run of the chain
  uint32_t resume_attempt = 0;
};
struct RunIntent {
  std::vector<SharedMessage> original_prompt;
  std::optional<ResumeMarker> resume = {};
};
struct CompactionIntent {
  std::optional<std::string> custom_instructions = {};
  std::string result_entry_id;
};
struct NavigationIntent {
  std::optional<std::string> target_id;
  bool summarize = false;
  std::optional<std::string> custom_instructions = {};
  std::optional<std::string> label = {};
  std::optional<std::string> summary_entry_id = {};
};

enum class OperationKind : uint8_t { run, compaction, navigation };
template <>
inline constexpr std::array EnumNames<OperationKind>{
    EnumName{OperationKind::run, "run"},
    EnumName{OperationKind::compaction, "compaction"},
    EnumName{OperationKind::navigation, "navigation"},
};
struct OperationIntent : std::variant<RunIntent, CompactionIntent, NavigationIntent> {
  using variant::variant;
  OperationKind kind() const { return static_cast<OperationKind>(index()); }
};

// The records. `run_id` is the id of the operation's OperationStarted.

struct OperationStarted {
  std::optional<std::string> source_leaf_id;
  OperationIntent intent;
};

struct AbortRequested {
  std::string run_id;
};

enum class OperationOutcome : uint8_t { completed, aborted, failed, declined };
struct OperationError {
  std::string code;
  std::string message;
};
struct OperationFinished {
  std::string run_id;
  OperationOutcome outcome;
  std::optional<OperationError> error = {};
};

enum class StepKind : uint8_t { assistant, branch_summary, compaction };
enum class CompactionReason : uint8_t { manual, threshold, overflow };
struct StepAttempt {
  std::string run_id;
  StepKind step;
  uint32_t attempt;
  std::string result_entry_id;
  std::optional<CompactionReason> compaction_reason = {};
};

enum class ToolReplay : uint8_t { never, safe };
struct ToolStarted {
  std::string run_id;
  std::string assistant_entry_id;
  uint32_t tool_index;
  std::string tool_call_id;
  std::string tool_name;
  SharedJson effective_args;
  std::string result_entry_id;
  ToolReplay replay;
};

enum class QueueKind : uint8_t { steer, follow_up, next_run, context };
struct QueueEnqueued {
  QueueKind queue;
  std::optional<std::string> run_id = {};
  ProvisionedEntry target;  // as it will stand in the conversation
};
struct QueueCancelled {
  std::optional<std::string> run_id;
  std::string entry_id;
};

struct WriteDeferred {
  std::string run_id;
  ProvisionedEntry target;
};

enum class UsageCause : uint8_t {
  assistant,
  compaction,
  branch_summary,
  deferred_fetch,
  tool,
  hook,
  adjustment,
};
struct UsageRecord {
  Usage usage;
  UsageCause cause;
  std::optional<std::string> run_id = {};
  std::optional<std::string> entry_id = {};
  std::optional<uint32_t> attempt = {};
  std::optional<StopReason> stop_reason = {};
  std::optional<std::string> tool_call_id = {};
  std::optional<SharedJson> details = {};
};

enum class FrameOp : uint8_t {
  append,         // one more frame of a stream
  commit_stream,  // the reply is about to become the entry of that id
  clear_stream,   // forgets the stream
  clear_run,      // forgets all streams of the run
};
/// Needs no id. The storage keeps frames apart from the other records: see FrameStream.
struct AssistantFrame {
  std::string run_id;
  uint64_t stream_index = 0;
  FrameOp op = FrameOp::append;
  AssistantMessageFrame frame = {};  // of `append`
  std::string entry_id = {};         // of `commit_stream`
};

struct RetryPending {
  std::string run_id;
  uint32_t attempt;
  std::string result_entry_id;
};

/// In the order of JournalRecord::content.
enum class RecordType : uint8_t {
  operation_started,
  abort_requested,
  operation_finished,
  step_attempt,
  tool_started,
  queue_enqueued,
  queue_cancelled,
  write_deferred,
  usage,
  assistant_frame,
  retry_pending,
};
template <>
inline constexpr std::array EnumNames<RecordType>{
    EnumName{RecordType::operation_started, "operation_started"},
    EnumName{RecordType::abort_requested, "abort_requested"},
    EnumName{RecordType::operation_finished, "operation_finished"},
    EnumName{RecordType::step_attempt, "step_attempt"},
    EnumName{RecordType::tool_started, "tool_started"},
    EnumName{RecordType::queue_enqueued, "queue_enqueued"},
    EnumName{RecordType::queue_cancelled, "queue_cancelled"},
    EnumName{RecordType::write_deferred, "write_deferred"},
    EnumName{RecordType::usage, "usage"},
    EnumName{RecordType::assistant_frame, "assistant_frame"},
    EnumName{RecordType::retry_pending, "retry_pending"},
};

struct JournalRecord {
  std::string id;
  std::string lane = "main";
  std::variant<OperationStarted, AbortRequested, OperationFinished, StepAttempt, ToolStarted, QueueEnqueued,
               QueueCancelled, WriteDeferred, UsageRecord, AssistantFrame, RetryPending>
      content;
  // Given by the storage
  uint64_t seq = 0;
  int64_t timestamp = 0;

  RecordType type() const { return static_cast<RecordType>(content.index()); }
  template <class T>
  const T* as() const {
    return std::get_if<T>(&content);
  }
  /// The operation that it belongs to: of OperationStarted its own id. Null when it names none.
  const std::string* run_id() const;
};

using SharedRecord = std::shared_ptr<const JournalRecord>;

}  // namespace corvid
