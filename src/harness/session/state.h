// All that is known of one conversation, the only code that changes it, and its queries. Knows
// neither locks nor files: SessionStorage brings those.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "harness/session/entry.h"
#include "harness/session/journal_record.h"

namespace corvid {

struct EntryQuery {
  std::optional<EntryType> type = {};
  std::optional<std::string> custom_type = {};  // then only CustomEntry
  bool forward = false;                         // oldest first
  std::optional<uint64_t> limit = {};
  /// Goes on behind this `seq`, in either direction.
  std::optional<uint64_t> cursor = {};
};

struct RecordQuery {
  std::optional<RecordType> type = {};
  std::optional<std::string> run_id = {};
  std::optional<std::string> lane = {};
  std::optional<OperationKind> operation = {};  // with type operation_started only
  bool forward = false;                         // oldest first
  std::optional<uint64_t> limit = {};
  std::optional<uint64_t> cursor = {};  // only records with a higher `seq`, in both directions
};

/// A way from a leaf up to the root, or to the first entry that fits a stop, which belongs to it.
struct BranchSelection {
  std::string lane = "main";
  std::optional<std::string> leaf = {};  // instead of the lane's own
  std::optional<std::string> stop_id = {};
  std::optional<EntryType> stop_type = {};
};

/// What a streamed reply has left so far.
struct FrameStream {
  std::vector<AssistantMessageFrame> frames;
  std::vector<std::string> committed_entry_ids;
};
using FrameStreams = std::map<uint64_t, FrameStream>;  // by stream index

/// Token sums are those of the usage records.
struct SessionCounters {
  uint64_t message_count = 0;
  uint64_t cache_read_tokens = 0;
  uint64_t input_tokens = 0;  // those written to a cache included
  uint64_t total_tokens = 0;
  double cost_total = 0;
};

struct LaneInfo {
  std::string name;
  std::optional<std::string> leaf;
};

/// Entries and records share one sequence and one set of ids. The lane "main" always exists.
class SessionState {
 public:
  SessionState();

  // Changes. A refused one leaves everything as it was.

  /// Gives an entry its place behind a lane's leaf, and keeps its id from being used meanwhile.
  Result<SessionEntry> place_entry(ProvisionedEntry entry, const std::string& lane, int64_t timestamp);
  /// Makes a placed entry part of the conversation and the leaf of its lane. Raw entries "session_info"
  /// and "label" take effect.
  SharedEntry add_placed_entry(SessionEntry entry, const std::string& lane);
  void drop_placed_entry();

  /// Adds an entry that was read. One whose parent isn't known becomes a root. Moves no lane.
  Result<> add_read_entry(SessionEntry entry);

  /// Fails while the lane has an open operation and the record would start another.
  Result<> add_record(JournalRecord record, int64_t timestamp);

  Result<> create_lane(const std::string& name, const std::optional<std::string>& leaf);
  Result<> set_lane_leaf(const std::string& name, const std::optional<std::string>& leaf);

  // Queries. Errors: kind not_found for unknown lanes and entries, invalid for a limit of 0.

  std::vector<LaneInfo> list_lanes() const;
  Result<std::optional<std::string>> lane_leaf(const std::string& lane) const;

  /// Null when there is none.
  SharedEntry find_entry(const std::string& id) const;
  Result<std::vector<SharedEntry>> list_entries(const EntryQuery& query) const;
  Result<std::vector<SharedEntry>> list_branch_entries(const EntryQuery& query,
                                                       const BranchSelection& branch) const;

  /// Without frames.
  Result<std::vector<SharedRecord>> list_records(const RecordQuery& query) const;
  /// The start of the operation that a lane is in the middle of; null when there is none.
  SharedRecord open_operation(const std::string& lane) const;
  FrameStreams frame_streams(const std::string& run_id) const;

  std::optional<std::string> session_name() const { return session_name_; }
  std::optional<std::string> entry_label(const std::string& entry_id) const;
  SessionCounters counters() const { return counters_; }

 private:
  Result<> require_free_id(const std::string& id) const;
  Result<> require_entry(const std::optional<std::string>& id) const;
  SharedEntry add_entry(SessionEntry entry);
  void apply_annotation(const RawEntry& entry);
  void apply_frame(AssistantFrame frame);
  void apply_record(const SharedRecord& record);

  std::vector<SharedEntry> entries_;
  std::unordered_map<std::string_view, SharedEntry> entries_by_id_;  // keys lie in the entries
  std::vector<SharedRecord> records_;
  std::unordered_set<std::string_view> record_ids_;           // lie in the records
  std::optional<std::string> placed_id_;                      // of the entry that is placed and not added yet
  std::map<std::string, std::optional<std::string>> leaves_;  // by lane
  std::map<std::string, SharedRecord> open_operations_;       // by lane
  std::map<std::string, FrameStreams> frames_;                // by run
  std::unordered_map<std::string, std::string> labels_;       // by entry
  std::optional<std::string> session_name_;
  SessionCounters counters_;
  uint64_t last_seq_ = 0;
};

}  // namespace corvid
