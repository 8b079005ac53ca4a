// What the harness itself puts into a conversation (notices, summaries, shell commands), and the last
// step before a request: all of it in words for the model, and every tool call with its result.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/message.h"

namespace corvid {

/// The roles of the custom messages that a model reads. All others are for people.
namespace custom_role {
inline constexpr std::string_view notice = "custom";
inline constexpr std::string_view branch_summary = "branchSummary";
inline constexpr std::string_view compaction_summary = "compactionSummary";
inline constexpr std::string_view bash_execution = "bashExecution";
inline constexpr std::string_view subagent_notification = "corvid:subagent-notification";
}  // namespace custom_role

// What such a message holds in its `data`.

struct BranchSummaryData {
  SharedText summary;
  std::string from_id;
  static const FieldList fields;
};
struct CompactionSummaryData {
  SharedText summary;
  int64_t tokens_before = 0;
  static const FieldList fields;
};
struct BashExecutionData {
  std::string command;
  SharedText output;
  std::optional<int32_t> exit_code;
  bool cancelled = false;
  bool truncated = false;
  std::optional<std::string> full_output_path;
  std::optional<bool> exclude_from_context;
  static const FieldList fields;
};

CustomMessage build_custom_message(std::string_view custom_type, const UserContent& content, bool display,
                                   const std::optional<SharedJson>& details, int64_t timestamp);
CustomMessage build_branch_summary_message(const BranchSummaryData& data, int64_t timestamp);
CustomMessage build_compaction_summary_message(const CompactionSummaryData& data, int64_t timestamp);

/// Nothing when the message has another role or its data can't be read.
std::optional<BranchSummaryData> branch_summary_data_of(const CustomMessage& message);
std::optional<CompactionSummaryData> compaction_summary_data_of(const CustomMessage& message);
std::optional<BashExecutionData> bash_execution_data_of(const CustomMessage& message);

/// Gets a conversation ready for any model, once for a run: custom messages become a user's or are left out,
/// each tool call is followed by its one result. A call without one is answered that it was interrupted; a
/// result without its call is left out. Both are logged. A list that is in order comes back as it is.
/// What single services insist on beyond that is seen to for each request, by `pair_tool_results`.
std::vector<SharedMessage> repair_orphaned_tool_calls(std::vector<SharedMessage> messages);

}  // namespace corvid
