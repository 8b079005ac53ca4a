// What is known of one sub-agent: in memory while it works, in its session's file for good.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/message.h"
#include "base/record.h"
#include "harness/session/storage.h"

namespace corvid {

enum class SubagentStatus : uint8_t { queued, starting, running, completed, failed, aborted, interrupted };
template <>
inline constexpr std::array EnumNames<SubagentStatus>{
    EnumName{SubagentStatus::queued, "queued"},           EnumName{SubagentStatus::starting, "starting"},
    EnumName{SubagentStatus::running, "running"},         EnumName{SubagentStatus::completed, "completed"},
    EnumName{SubagentStatus::failed, "failed"},           EnumName{SubagentStatus::aborted, "aborted"},
    EnumName{SubagentStatus::interrupted, "interrupted"},
};
constexpr bool is_final(SubagentStatus status) {
  return status > SubagentStatus::running;
}

struct SubagentRecord {
  std::string session_id;  // of its own session: there is no other name for it
  std::string session_path;
  std::string parent_session_id;
  std::string profile = "general-purpose";
  std::string description = "Subagent";
  std::string task;
  std::string created_at;
  std::optional<std::string> completed_at = {};
  std::optional<std::string> result = {};
  std::optional<std::string> error = {};
  bool run_in_background = false;
  SubagentStatus status = SubagentStatus::queued;
};

/// What a sub-agent's session file says of it. One that was at work when the program ended is interrupted.
/// Nothing for other sessions.
std::optional<SubagentRecord> read_subagent_record(const std::string& path);

// Its entries there.

struct SubagentNote {
  std::string_view type;  // the `customType` of an entry
  Json data;
};
SubagentNote descriptor_note(const SubagentRecord& record, const std::string& parent_path);
SubagentNote status_note(SubagentStatus status);
SubagentNote result_note(const SubagentRecord& record);

// What models are told.

/// How it stands, with its result.
std::string format_subagent_result_text(const SubagentRecord& record);
/// The same for people's interfaces.
JsonObject subagent_details_json(const SubagentRecord& record);
/// The report to the agent that has asked for the work.
SharedMessage subagent_notification(const SubagentRecord& record);

/// Those that work in the background for a conversation, as far as it knows: it was told of no result.
std::vector<std::string> awaited_subagents(const SessionStorage& conversation);

/// What an agent has answered in these messages, without what it said between its tool calls.
std::optional<std::string> collect_final_text(const std::vector<SharedMessage>& messages);

/// What was said last in a session, for an agent that begins with a task of it. Costs the same however long
/// the session is.
std::string build_parent_context_prefix(const std::string& path, size_t most_bytes);

}  // namespace corvid
