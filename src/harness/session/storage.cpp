/*
 * Runs queries and changes on one guarded SessionState. Appending an entry takes three steps: the
 * state places it, the writer makes it durable, and the state adds it; a failed write takes the
 * placing back. order_ spans all three and covers lane changes too, while the state's guard is
 * held for single steps only, so records and queries go on during a write. Session names and entry
 * labels take the same path as raw entries.
 */
#include "harness/session/storage.h"

#include "base/diagnostics.h"
#include "base/text.h"
#include "harness/session/durable_payload.h"

namespace corvid {
namespace {

// Also when it failed: the time was spent all the same.
void report_append(std::string_view kind, std::string_view type, const DiagnosticTimer& timer) {
  // {0} stands twice in the format, so kind "entry" gives kind=entry entry_type=...
  if (agent_diagnostics_enabled())
    write_diagnostics(fmt::format("RNIMBO_SESSION_DIAGNOSTICS kind={0} {0}_type={1} append_ns={2}", kind,
                                  type, timer.elapsed_ns()));
}

}  // namespace

SessionStorage::SessionStorage(SessionStorageOptions options, SessionState state)
    : options_(std::move(options)), state_(std::move(state)) {}

Result<SharedEntry> SessionStorage::append_entry(ProvisionedEntry entry, const std::string& lane) {
  // Comes before any lock is taken or id reserved, so a payload refused here leaves nothing to
  // undo and isn't timed.
  TRY(check_durable_payload(entry.content));
  const DiagnosticTimer timer;
  // Read before the entry is moved away. The cast needs EntryType to list its values in the order
  // of the content's alternatives.
  const auto type = static_cast<EntryType>(entry.content.index());
  auto stored = store_entry(std::move(entry), lane);
  report_append("entry", enum_text(type), timer);
  return stored;
}

Result<SharedEntry> SessionStorage::store_entry(ProvisionedEntry entry, const std::string& lane) {
  // Held to the end, because the state remembers only one placed id: no second entry may be placed
  // before this one is added or dropped.
  std::lock_guard lock(order_);
  auto placed = TRY(state_.with(
      [&](SessionState& state) { return state.place_entry(std::move(entry), lane, options_.clock()); }));
  // Called without the state's guard, so a writer may query and append records. It must not append
  // an entry or move a lane here: that would lock order_ again on the same thread.
  if (options_.writer) {
    auto written = options_.writer(placed);
    if (!written) {
      // Frees the id and leaves the lane's leaf alone, so the same entry can be tried again.
      state_.with([](SessionState& state) { state.drop_placed_entry(); });
      return std::unexpected(std::move(written).error());
    }
  }
  return state_.with([&](SessionState& state) { return state.add_placed_entry(std::move(placed), lane); });
}

// Takes only the state's guard, so it can finish while another thread's entry is being written.
Result<> SessionStorage::append_record(JournalRecord record) {
  const DiagnosticTimer timer;
  const RecordType type = record.type();
  auto added =
      state_.with([&](SessionState& state) { return state.add_record(std::move(record), options_.clock()); });
  if (type != RecordType::assistant_frame)
    report_append("record", enum_text(type), timer);
  else if (agent_diagnostics_enabled())
    write_diagnostics(
        fmt::format("RNIMBO_SESSION_DIAGNOSTICS kind=batch records=1 append_ns={}", timer.elapsed_ns()));
  return added;
}

Result<> SessionStorage::append_records_in_order(std::vector<JournalRecord> records) {
  // One hold of the guard for the whole list, so nothing from another thread gets between these
  // records. On a refusal the earlier ones stay.
  return state_.with([&](SessionState& state) -> Result<> {
    for (JournalRecord& record : records) TRY(state.add_record(std::move(record), options_.clock()));
    return {};
  });
}

// The guard is released between the steps, so other records may come in between. When the last
// append fails, the caller gets its error although the entry is already stored.
Result<SharedEntry> SessionStorage::append_record_entry_record(JournalRecord before, ProvisionedEntry entry,
                                                               const std::string& lane, JournalRecord after) {
  TRY(append_record(std::move(before)));
  auto stored = TRY(append_entry(std::move(entry), lane));
  TRY(append_record(std::move(after)));
  return stored;
}

Result<> SessionStorage::set_session_name(const std::optional<std::string>& name) {
  const std::string id = next_id();
  // No name is stored as an empty one, for which session_name() then answers nothing.
  TRY(append_entry({id, RawEntry{Json{{"type", "session_info"},
                                      {"id", id},
                                      {"name", trim(name.value_or(""))},
                                      {"parentId", nullptr},
                                      {"timestamp", 0}}}}));
  return {};
}

Result<> SessionStorage::set_entry_label(const std::string& entry_id,
                                         const std::optional<std::string>& label) {
  // The answer still holds at the append, since SessionState has no way to remove an entry.
  if (!get_entry(entry_id)) return fail(ErrorKind::not_found, "Entry not found: {}", entry_id);
  const std::string id = next_id();
  TRY(append_entry({id, RawEntry{Json{{"type", "label"},
                                      {"id", id},
                                      {"label", label ? Json(*label) : Json(nullptr)},
                                      {"parentId", nullptr},
                                      {"timestamp", 0},
                                      {"targetId", entry_id}}}}));
  return {};
}

Result<> SessionStorage::create_lane(const std::string& name, const std::optional<std::string>& leaf) {
  std::lock_guard lock(order_);
  return state_.with([&](SessionState& state) { return state.create_lane(name, leaf); });
}

Result<> SessionStorage::set_lane_leaf(const std::string& name, const std::optional<std::string>& leaf) {
  // Waits for an entry that is being written. If the lane moved meanwhile, adding that entry would
  // set the leaf again and this move would be lost.
  std::lock_guard lock(order_);
  return state_.with([&](SessionState& state) { return state.set_lane_leaf(name, leaf); });
}

std::vector<LaneInfo> SessionStorage::list_lanes() const {
  return state_.with([](const SessionState& state) { return state.list_lanes(); });
}

Result<std::optional<std::string>> SessionStorage::lane_leaf(const std::string& lane) const {
  return state_.with([&](const SessionState& state) { return state.lane_leaf(lane); });
}

SharedEntry SessionStorage::get_entry(const std::string& id) const {
  return state_.with([&](const SessionState& state) { return state.find_entry(id); });
}

Result<std::vector<SharedEntry>> SessionStorage::list_entries(const EntryQuery& query) const {
  return state_.with([&](const SessionState& state) { return state.list_entries(query); });
}

Result<std::vector<SharedEntry>> SessionStorage::list_branch_entries(const EntryQuery& query,
                                                                     const BranchSelection& branch) const {
  return state_.with([&](const SessionState& state) { return state.list_branch_entries(query, branch); });
}

Result<std::vector<SharedRecord>> SessionStorage::list_records(const RecordQuery& query) const {
  return state_.with([&](const SessionState& state) { return state.list_records(query); });
}

SharedRecord SessionStorage::open_operation(const std::string& lane) const {
  return state_.with([&](const SessionState& state) { return state.open_operation(lane); });
}

FrameStreams SessionStorage::frame_streams(const std::string& run_id) const {
  return state_.with([&](const SessionState& state) { return state.frame_streams(run_id); });
}

std::optional<std::string> SessionStorage::session_name() const {
  return state_.with([](const SessionState& state) { return state.session_name(); });
}

std::optional<std::string> SessionStorage::entry_label(const std::string& entry_id) const {
  return state_.with([&](const SessionState& state) { return state.entry_label(entry_id); });
}

SessionCounters SessionStorage::session_counters() const {
  return state_.with([](const SessionState& state) { return state.counters(); });
}

Result<SessionContext> SessionStorage::branch_context(const BranchSelection& branch) const {
  const DiagnosticTimer timer;
  // Oldest first, as build_session_context gets the path. The timer covers this loading and not
  // the building.
  const auto path = TRY(list_branch_entries({.forward = true}, branch));
  if (agent_diagnostics_enabled())
    write_diagnostics(fmt::format("RNIMBO_CONTEXT_DIAGNOSTICS path_load_ns={} path_entries={}",
                                  timer.elapsed_ns(), path.size()));
  return build_session_context(path);
}

}  // namespace corvid
