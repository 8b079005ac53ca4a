// What a compaction summarises, and what it keeps as it is.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "harness/compaction/settings.h"
#include "harness/session/entry.h"

namespace corvid {

/// See length_for_model.
int64_t estimate_message_tokens(const AgentMessage& message);

struct ContextTokenEstimate {
  std::optional<size_t> last_usage_index = {};  // the reply whose count is the base
  int64_t tokens = 0;                           // both below together
  int64_t usage_tokens = 0;                     // what that reply reported
  int64_t trailing_tokens = 0;                  // of the messages behind it
};
/// How much of a model's window these messages take. Replies from before the newest compaction don't
/// count: they report what the conversation weighed then.
ContextTokenEstimate find_last_assistant_usage(const std::vector<SharedMessage>& messages);

/// The files that the agent's tools have touched.
struct FileOperations {
  std::set<std::string> read;
  std::set<std::string> modified;
};

struct PreparedCompaction {
  std::vector<SharedMessage> messages_to_summarize;
  std::vector<SharedMessage> turn_prefix_messages;  // the first part of a turn whose end is kept
  std::string first_kept_entry_id;
  std::optional<SharedText> previous_summary;
  int64_t tokens_before = 0;
  FileOperations file_operations;  // earlier compactions' included
};

/// `path` runs from the root to the leaf. Nothing when there is nothing to summarise.
std::optional<PreparedCompaction> prepare_compaction(std::span<const SharedEntry> path,
                                                     const CompactionSettings& settings);

}  // namespace corvid
