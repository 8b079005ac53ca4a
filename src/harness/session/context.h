// From a branch of the conversation to the messages for the model.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "harness/session/entry.h"

namespace corvid {

struct ContextModel {
  std::string provider;
  std::string model_id;
  bool operator==(const ContextModel&) const = default;
};

/// The model that the entry chooses, or that has answered there.
std::optional<ContextModel> model_of(const SessionEntry& entry);

/// What a branch says: its messages, custom ones included, and the settings it has fixed.
struct SessionContext {
  std::vector<SharedMessage> messages;
  std::string thinking_level = "off";
  std::optional<ContextModel> model;  // the one chosen or used last
  std::optional<std::vector<std::string>> active_tool_names;
};

using ContextEntries = std::vector<SharedEntry>;

/// What a path from the root to the leaf still says in full: the newest compaction, the entries that it
/// has kept, and all that came since. Everything when there is no compaction.
ContextEntries select_context_entries(std::span<const SharedEntry> path);

/// What a harness may plug in.
struct ContextOptions {
  /// Each gets the entries that the messages are made from, and answers those to use instead.
  std::vector<std::function<ContextEntries(const ContextEntries&)>> transformers;
  /// By custom type: the messages of a custom entry, which has none otherwise. The second argument is
  /// its place in the third.
  std::map<std::string,
           std::function<std::vector<SharedMessage>(const SessionEntry&, size_t, const ContextEntries&)>>
      converters;
};

/// What each of the selected entries says to the model, as far as later edits have left it.
class EntryMessages {
 public:
  /// Both must outlive this.
  EntryMessages(const ContextEntries& entries, const ContextOptions& options);
  std::vector<SharedMessage> of(size_t index) const;

 private:
  const ContextEntries& entries_;
  const ContextOptions& options_;
  // What replaces an entry's content; null: nothing, it is gone. By that entry's id.
  std::unordered_map<std::string_view, const Json*> edits_;
};

/// The messages of the selected entries, so a compaction's summary comes first.
SessionContext build_session_context(std::span<const SharedEntry> path, const ContextOptions& options = {});

}  // namespace corvid
