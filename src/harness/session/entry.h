// The entries of a conversation: messages, settings, summaries. Each names the one that it follows,
// so together they form a tree. An entry never changes once it is part of it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ai/message.h"

namespace corvid {

struct MessageEntry {
  SharedMessage message;
  std::optional<bool> terminate = {};
};

struct ModelChangeEntry {
  std::string provider;
  std::string model_id;
};

struct ThinkingLevelEntry {
  std::string thinking_level;
};

struct ActiveToolsEntry {
  std::vector<std::string> active_tool_names;
};

/// Stands for all that came before `first_kept_entry_id`.
struct CompactionEntry {
  SharedText summary;
  std::string first_kept_entry_id;  // empty or its own id: nothing before it is kept
  int64_t tokens_before = 0;
  std::optional<SharedJson> details = {};
  std::optional<Usage> usage = {};
  std::optional<bool> from_hook = {};
  std::optional<SharedJson> system_message = {};
};

/// What happened on a branch that the conversation has left.
struct BranchSummaryEntry {
  std::string from_id;
  SharedText summary;
  std::optional<SharedJson> details = {};
  std::optional<Usage> usage = {};
  std::optional<bool> from_hook = {};
};

struct CustomEntry {
  std::string custom_type;
  std::optional<SharedJson> data = {};
};

/// Any other object, whole: names, labels, edits, and what other programs write.
struct RawEntry {
  SharedJson value;

  /// Its own `type`; "raw" when it has none.
  std::string_view type() const;
};

/// In the order of EntryContent.
enum class EntryType : uint8_t {
  message,
  model_change,
  thinking_level_change,
  active_tools_change,
  compaction,
  branch_summary,
  custom,
  raw,
};
template <>
inline constexpr std::array EnumNames<EntryType>{
    EnumName{EntryType::message, "message"},
    EnumName{EntryType::model_change, "model_change"},
    EnumName{EntryType::thinking_level_change, "thinking_level_change"},
    EnumName{EntryType::active_tools_change, "active_tools_change"},
    EnumName{EntryType::compaction, "compaction"},
    EnumName{EntryType::branch_summary, "branch_summary"},
    EnumName{EntryType::custom, "custom"},
    EnumName{EntryType::raw, "raw"},
};

using EntryContent = std::variant<MessageEntry, ModelChangeEntry, ThinkingLevelEntry, ActiveToolsEntry,
                                  CompactionEntry, BranchSummaryEntry, CustomEntry, RawEntry>;

/// An entry before it has its place: `{.id = id, .content = MessageEntry{message}}`.
struct ProvisionedEntry {
  std::string id;
  EntryContent content;
};

struct SessionEntry {
  std::string id;
  EntryContent content;
  std::optional<std::string> parent_id = {};  // none: a root
  int64_t timestamp = 0;                      // milliseconds since 1970
  uint64_t seq = 0;                           // rises with every entry and record of the session

  EntryType type() const { return static_cast<EntryType>(content.index()); }

  /// `if (const auto* compaction = entry->as<CompactionEntry>())`
  template <class T>
  const T* as() const {
    return std::get_if<T>(&content);
  }
  /// The message of a message entry if it is one of that kind: `entry->message<AssistantMessage>()`.
  template <class T>
  const T* message() const {
    const auto* held = as<MessageEntry>();
    return held ? std::get_if<T>(held->message.get()) : nullptr;
  }
};

/// How everyone holds entries: nothing is ever copied.
using SharedEntry = std::shared_ptr<const SessionEntry>;

}  // namespace corvid
