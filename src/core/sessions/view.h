// A stored session for looking at: its tree, its statistics, and its conversation page by page.
//
// Reading it keeps only a small row for each entry. What is shown is read again from its place in the
// file, so that a long conversation costs little memory.
#pragma once

#include <deque>
#include <memory_resource>
#include <unordered_map>

#include "core/sessions/context_message.h"
#include "core/sessions/info.h"
#include "core/sessions/stats.h"
#include "core/sessions/transcript_notices.h"
#include "harness/session/reader.h"

namespace corvid {

struct ShownModel {
  std::string provider;
  std::string model_id;
  static const FieldList fields;
};

/// The model and thinking level that hold at an entry.
struct BranchModel {
  std::string thinking_level = "off";
  std::optional<ShownModel> model;
};

/// A page of one branch, oldest first.
struct ContextPage {
  std::vector<Json> messages;
  std::vector<std::string> entry_ids;  // of the messages
  std::optional<std::string> oldest_entry_id;
  bool has_more = false;
  uint64_t turns_before = 0;
  BranchModel at_leaf;
  static const FieldList fields;
};

struct ContextPageOptions {
  std::optional<std::string> leaf_id = {};  // without one, or an unknown one: the last entry
  std::optional<std::string> before = {};   // the page ends above this entry
  uint64_t turns = 50;                      // 1 to 1000
  ContextMessageOptions messages = {};
};

class SessionView {
 public:
  static Result<SessionView> read(const std::string& path);
  /// Takes in what has been added to the file since, and reads it anew if it isn't that file any more.
  Result<> update(const std::string& path);
  /// What it holds in memory, about.
  size_t memory_size() const;

  /// What the list shows of it, without its project.
  const SessionSummary& summary() const { return summary_; }
  const SessionStats& stats() const { return stats_; }
  int64_t active_ms() const { return active_time_.total_ms(); }
  /// The `tools` of the first selection that was stored.
  std::optional<Json> tool_selection() const;

  size_t entry_count() const { return rows_.size(); }
  /// The last entry's id.
  std::optional<std::string> leaf_id() const;

  /// All that an entry holds; nothing when there is none of that id.
  Result<std::optional<Json>> entry(const std::string& id) const;

  Result<ContextPage> context_page(const ContextPageOptions& options) const;
  Result<BranchModel> branch_model(const std::optional<std::string>& leaf_id) const;

  /// The notices of the whole session, as they are for someone who looks at that leaf.
  TranscriptNotices notices(const std::optional<std::string>& leaf_id, const NoticeSwitches& wanted) const;

  /// All branches as a JSON array of nodes. Entries that nothing branches off from are folded into the
  /// next one below.
  Result<std::string> tree_json() const;

 private:
  static constexpr uint32_t none = UINT32_MAX;

  struct Row {
    uint64_t offset;
    uint32_t size;
    // Its texts lie in `texts_`.
    std::optional<std::string_view> id;
    std::optional<std::string_view> parent_id;
    uint32_t parent = none;  // its row
    bool names_damaged = false;
    bool is_turn = false;      // pages are measured in these
    bool is_landmark = false;  // and the turns before a page in these
    bool sets_thinking = false;
    bool sets_model = false;
    bool names_model = false;  // a reply says which model wrote it
    std::string_view preview_role;
    std::string_view preview;
  };
  struct Tree;

  SessionView() = default;
  Result<> read_rest(SessionReader reader);
  void take_in(const Json& entry, const SessionReader& reader);
  void link(size_t first);
  std::string_view keep(std::string_view text);
  Result<Json> read_entry(uint32_t row) const;
  Result<std::string> read_line(uint32_t row) const;
  uint32_t find_row(const std::optional<std::string>& id) const;  // the last row for what is unknown
  std::vector<uint32_t> page_rows(uint32_t last, uint64_t turns) const;
  uint64_t count_landmarks(uint32_t last) const;
  Tree build_tree() const;
  Result<> write_node_start(uint32_t row, std::string& text) const;
  void write_preview(uint32_t row, std::string& text) const;

  OpenFile file_{};
  SessionSummary summary_;
  SessionStats stats_;
  ActiveTime active_time_;
  NoticeSource notice_source_;
  uint32_t tool_selection_ = none;  // its row
  std::unique_ptr<std::pmr::monotonic_buffer_resource> texts_ =
      std::make_unique<std::pmr::monotonic_buffer_resource>();
  size_t texts_size_ = 0;
  std::deque<Row> rows_;  // grows without a copy
  std::unordered_map<std::string_view, uint32_t> rows_by_id_;
  bool has_strays_ = false;  // entries that follow one which isn't there
};

}  // namespace corvid
