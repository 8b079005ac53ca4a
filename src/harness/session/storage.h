// One session's conversation and journal, for any number of threads.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/ids.h"
#include "base/time.h"
#include "harness/session/context.h"
#include "harness/session/state.h"

namespace corvid {

/// Makes an entry durable. It counts only when this has succeeded.
using EntryWriter = std::function<Result<>(const SessionEntry&)>;

struct SessionStorageOptions {
  std::string session_id;
  int64_t created_at = now_ms();
  EntryWriter writer = {};                           // without one the session lives in memory only
  std::function<std::string()> next_id = time_uuid;  // for entries, records, runs, queued messages
  std::function<int64_t()> clock = now_ms;
};

/// An entry counts when it is written: only then does its append answer, and can anyone see it. One
/// that can't be written, is refused or holds a number that isn't finite leaves everything as it was;
/// the error's text is the reason. Records live in memory. They and the queries never wait for a disk.
class SessionStorage {
 public:
  /// `state` is what is known already.
  explicit SessionStorage(SessionStorageOptions options, SessionState state = {});

  const std::string& session_id() const { return options_.session_id; }
  int64_t created_at() const { return options_.created_at; }
  std::string next_id() const { return options_.next_id(); }

  Result<SharedEntry> append_entry(ProvisionedEntry entry, const std::string& lane = "main");
  Result<> append_record(JournalRecord record);
  /// One after the other, up to the first that is refused.
  Result<> append_records_in_order(std::vector<JournalRecord> records);
  /// As the three appends in a row: what stands before one that fails stays.
  Result<SharedEntry> append_record_entry_record(JournalRecord before, ProvisionedEntry entry,
                                                 const std::string& lane, JournalRecord after);

  /// Both append a raw entry to "main", which becomes its leaf. An empty name is none.
  Result<> set_session_name(const std::optional<std::string>& name);
  Result<> set_entry_label(const std::string& entry_id, const std::optional<std::string>& label);

  Result<> create_lane(const std::string& name, const std::optional<std::string>& leaf = {});
  /// Going back: the next entry follows that one, and the old way stays.
  Result<> set_lane_leaf(const std::string& name, const std::optional<std::string>& leaf);

  // Queries: as those of SessionState.
  std::vector<LaneInfo> list_lanes() const;
  Result<std::optional<std::string>> lane_leaf(const std::string& lane = "main") const;
  SharedEntry get_entry(const std::string& id) const;
  Result<std::vector<SharedEntry>> list_entries(const EntryQuery& query = {}) const;
  Result<std::vector<SharedEntry>> list_branch_entries(const EntryQuery& query = {},
                                                       const BranchSelection& branch = {}) const;
  Result<std::vector<SharedRecord>> list_records(const RecordQuery& query = {}) const;
  SharedRecord open_operation(const std::string& lane = "main") const;
  FrameStreams frame_streams(const std::string& run_id) const;
  std::optional<std::string> session_name() const;
  std::optional<std::string> entry_label(const std::string& entry_id) const;
  SessionCounters session_counters() const;

  /// The messages that a model gets, with the settings that stand on the branch. For a summary, all of its
  /// entries are read instead: `load_lane_branch_path`.
  Result<SessionContext> branch_context(const BranchSelection& branch = {}) const;

 private:
  Result<SharedEntry> store_entry(ProvisionedEntry entry, const std::string& lane);

  const SessionStorageOptions options_;
  // Keeps appends and moved lanes in order. Held while a line is written, so that lines reach the
  // file in the order of their entries; nothing else waits for it.
  std::mutex order_;
  Guarded<SessionState> state_;
};

/// Whoever works on a session holds it by this.
using SessionHandle = std::shared_ptr<SessionStorage>;

}  // namespace corvid
