/*
 * Keeps a session in memory: a tree of entries, lanes that point to a leaf in it, and a journal of
 * records. Entries and records draw from one sequence, so numbers rise in both lists, but with
 * gaps. A new entry takes two steps: `place_entry` checks it and reserves its id, then
 * `add_placed_entry` adds it and moves the lane's leaf, or `drop_placed_entry` frees the id.
 * Entries that were read come in by `add_read_entry`, which moves no lane. Checks stand before
 * changes, so a call that fails leaves the state as it was.
 */
#include "harness/session/state.h"

#include "base/text.h"

namespace corvid {
namespace {

// An unset limit or cursor passes, as an empty optional equals no number.
Result<> check_page(const std::optional<uint64_t>& limit, const std::optional<uint64_t>& cursor) {
  if (limit == 0) return fail(ErrorKind::invalid, "limit must be a positive integer");
  if (cursor == UINT64_MAX) return fail(ErrorKind::invalid, "cursor sequence must be a non-negative integer");
  return {};
}

// A condition that isn't set lets everything through. The cursor's own entry is left out both
// ways: with cursor 5, forward begins at 6 and backward at 4.
bool matches(const SessionEntry& entry, const EntryQuery& query) {
  const auto* custom = entry.as<CustomEntry>();
  return (!query.type || entry.type() == *query.type) &&
         (!query.custom_type || (custom && custom->custom_type == *query.custom_type)) &&
         (!query.cursor || (query.forward ? entry.seq > *query.cursor : entry.seq < *query.cursor));
}

// A record without a run id fails a query for one, and asking for an operation leaves just the
// records that start one. The cursor is a lower bound here.
bool matches(const JournalRecord& record, const RecordQuery& query) {
  const auto* started = record.as<OperationStarted>();
  const std::string* run_id = record.run_id();
  return (!query.type || record.type() == *query.type) && (!query.lane || record.lane == *query.lane) &&
         (!query.run_id || (run_id && *run_id == *query.run_id)) &&
         (!query.operation || (started && started->intent.kind() == *query.operation)) &&
         (!query.cursor || record.seq > *query.cursor);
}

// Those that match, in the query's direction, up to its limit.
template <class Item, class Query>
std::vector<Item> select(std::span<const Item> items, const Query& query) {
  std::vector<Item> selected;
  // Generic, because forward and reverse iterators differ in type. It stops once the limit is
  // reached, without looking at the rest.
  const auto take = [&](auto at, auto end) {
    for (; at != end && selected.size() < query.limit.value_or(UINT64_MAX); ++at)
      if (matches(**at, query)) selected.push_back(*at);
  };
  if (query.forward)
    take(items.begin(), items.end());
  else
    take(items.rbegin(), items.rend());
  return selected;
}

// Those on the query's side of its cursor.
std::span<const SharedEntry> beyond_cursor(const std::vector<SharedEntry>& entries, const EntryQuery& query) {
  if (!query.cursor) return entries;
  // A binary search works because `add_entry` appends with rising numbers. With 1, 3 and 4 and
  // cursor 3, forward leaves 4 and backward leaves 1, which spares `select` the walk over the
  // others.
  const auto seq = [](const SharedEntry& entry) { return entry->seq; };
  if (query.forward) return {std::ranges::upper_bound(entries, *query.cursor, {}, seq), entries.end()};
  return {entries.begin(), std::ranges::lower_bound(entries, *query.cursor, {}, seq)};
}

}  // namespace

// A lane without a leaf: the first entry placed there gets no parent.
SessionState::SessionState() : leaves_{{"main", std::nullopt}} {}

// Entries and records share one space of ids, and an entry that is placed but not yet added counts
// too.
Result<> SessionState::require_free_id(const std::string& id) const {
  if (!entries_by_id_.contains(id) && !record_ids_.contains(id) && id != placed_id_) return {};
  return fail(ErrorKind::exists, "Session id already exists: {}", id);
}

// No id passes, since it stands for the place before the first entry.
Result<> SessionState::require_entry(const std::optional<std::string>& id) const {
  if (!id || entries_by_id_.contains(*id)) return {};
  return fail(ErrorKind::not_found, "Entry not found: {}", *id);
}

Result<SessionEntry> SessionState::place_entry(ProvisionedEntry entry, const std::string& lane,
                                               int64_t timestamp) {
  auto parent_id = TRY(lane_leaf(lane));
  TRY(require_free_id(entry.id));
  // There is room for one id, so a placed entry has to be added or dropped before the next is
  // placed. The lane's leaf stays until then.
  placed_id_ = entry.id;
  return SessionEntry{.id = std::move(entry.id),
                      .content = std::move(entry.content),
                      .parent_id = std::move(parent_id),
                      .timestamp = timestamp};
}

SharedEntry SessionState::add_placed_entry(SessionEntry entry, const std::string& lane) {
  placed_id_.reset();
  // Before the entry, and its id with it, is moved away.
  leaves_[lane] = entry.id;
  return add_entry(std::move(entry));
}

void SessionState::drop_placed_entry() {
  placed_id_.reset();
}

Result<> SessionState::add_read_entry(SessionEntry entry) {
  TRY(require_free_id(entry.id));
  // An entry whose parent isn't known becomes a root instead of failing. Parents thus stand before
  // their children, on which `list_branch_entries` relies to find each one and to come to an end.
  if (!require_entry(entry.parent_id)) entry.parent_id.reset();
  add_entry(std::move(entry));
  return {};
}

// The id must have been checked: `emplace` would keep the older entry under a duplicate id while
// the list got both.
SharedEntry SessionState::add_entry(SessionEntry entry) {
  entry.seq = ++last_seq_;
  const auto shared = std::make_shared<const SessionEntry>(std::move(entry));
  entries_.push_back(shared);
  entries_by_id_.emplace(shared->id, shared);
  if (shared->type() == EntryType::message) ++counters_.message_count;
  if (const auto* raw = shared->as<RawEntry>()) apply_annotation(*raw);
  return shared;
}

void SessionState::apply_annotation(const RawEntry& entry) {
  if (entry.type() == "session_info") {
    // A missing or blank name takes the session's name away.
    const std::string_view name = trim(string_member(entry.value, "name").value_or(""));
    session_name_ = name.empty() ? std::nullopt : std::optional(std::string(name));
  } else if (const auto target = string_member(entry.value, "targetId"); target && entry.type() == "label") {
    // The target may still be to come: other programs write labels as well.
    if (const auto label = string_member(entry.value, "label"))
      labels_[std::string(*target)] = *label;
    else
      labels_.erase(std::string(*target));
  }
}

Result<> SessionState::add_record(JournalRecord record, int64_t timestamp) {
  // Just to see that the lane exists; the leaf isn't needed.
  TRY(lane_leaf(record.lane));
  const bool is_frame = record.type() == RecordType::assistant_frame;
  // Frames are folded into `frames_` and their ids aren't kept, so these may repeat.
  if (!is_frame) TRY(require_free_id(record.id));
  // One open operation for a lane. Other records pass while it is open, among them the one that
  // finishes it.
  if (const SharedRecord open = open_operation(record.lane); open && record.as<OperationStarted>())
    return fail(ErrorKind::busy, "Lane {} already has an open operation {}", record.lane, open->id);

  // Frames use up numbers as well, though they don't get into `records_`.
  record.seq = ++last_seq_;
  record.timestamp = timestamp;
  if (is_frame) {
    apply_frame(std::get<AssistantFrame>(std::move(record.content)));
    return {};
  }
  const auto shared = std::make_shared<const JournalRecord>(std::move(record));
  records_.push_back(shared);
  record_ids_.insert(shared->id);
  apply_record(shared);
  return {};
}

void SessionState::apply_record(const SharedRecord& record) {
  if (record->as<OperationStarted>()) {
    open_operations_[record->lane] = record;
  } else if (const auto* finished = record->as<OperationFinished>()) {
    const auto open = open_operations_.find(record->lane);
    // A finish that names another run leaves the open operation as it is.
    if (open != open_operations_.end() && open->second->id == finished->run_id) open_operations_.erase(open);
  } else if (const auto* usage = record->as<UsageRecord>()) {
    counters_.cache_read_tokens += usage->usage.cache_read;
    // Tokens written to the cache count as input: 100 of input and 20 written add 120.
    counters_.input_tokens += usage->usage.input + usage->usage.cache_write;
    counters_.total_tokens += usage->usage.total_tokens;
    counters_.cost_total += usage->usage.cost.total;
  }
}

void SessionState::apply_frame(AssistantFrame frame) {
  if (frame.op == FrameOp::append) {
    // Run and stream come into being with their first frame or commit.
    frames_[frame.run_id][frame.stream_index].frames.push_back(std::move(frame.frame));
  } else if (frame.op == FrameOp::commit_stream) {
    frames_[frame.run_id][frame.stream_index].committed_entry_ids.push_back(std::move(frame.entry_id));
  } else if (const auto run = frames_.find(frame.run_id); run != frames_.end()) {
    // Clearing what isn't there does nothing. When the last stream goes, so does its run: with
    // streams 0 and 1, clearing 0 keeps the run and clearing 1 then removes it.
    if (frame.op == FrameOp::clear_stream) run->second.erase(frame.stream_index);
    if (frame.op == FrameOp::clear_run || run->second.empty()) frames_.erase(run);
  }
}

Result<> SessionState::create_lane(const std::string& name, const std::optional<std::string>& leaf) {
  if (leaves_.contains(name)) return fail(ErrorKind::exists, "Lane already exists: {}", name);
  TRY(require_entry(leaf));
  leaves_[name] = leaf;
  return {};
}

Result<> SessionState::set_lane_leaf(const std::string& name, const std::optional<std::string>& leaf) {
  TRY(lane_leaf(name));
  TRY(require_entry(leaf));
  // Entries behind the old leaf stay and can still be found; the next entry placed here branches
  // off at the new one.
  leaves_[name] = leaf;
  return {};
}

std::vector<LaneInfo> SessionState::list_lanes() const {
  std::vector<LaneInfo> lanes;
  for (const auto& [name, leaf] : leaves_) lanes.push_back({name, leaf});
  return lanes;
}

// Two kinds of nothing: an unknown lane is an error, a lane without a leaf gives an empty
// optional.
Result<std::optional<std::string>> SessionState::lane_leaf(const std::string& lane) const {
  const auto found = leaves_.find(lane);
  if (found == leaves_.end()) return fail(ErrorKind::not_found, "Lane not found: {}", lane);
  return found->second;
}

SharedEntry SessionState::find_entry(const std::string& id) const {
  const auto found = entries_by_id_.find(id);
  return found == entries_by_id_.end() ? nullptr : found->second;
}

Result<std::vector<SharedEntry>> SessionState::list_entries(const EntryQuery& query) const {
  TRY(check_page(query.limit, query.cursor));
  return select(beyond_cursor(entries_, query), query);
}

Result<std::vector<SharedEntry>> SessionState::list_branch_entries(const EntryQuery& query,
                                                                   const BranchSelection& branch) const {
  TRY(check_page(query.limit, query.cursor));
  // A leaf that is given goes before the lane, which then isn't even looked up.
  const auto leaf = branch.leaf ? branch.leaf : TRY(lane_leaf(branch.lane));
  TRY(require_entry(leaf));
  const size_t limit = query.limit.value_or(UINT64_MAX);
  // The walk goes from leaf to root. Backward it can stop at the limit, but forward the entries
  // wanted first are reached last, so it has to go all the way: for a, b, c, d and limit 2,
  // backward gives d, c and forward a, b.
  std::vector<SharedEntry> found;
  // A parent always stands before its children, so the way has an end.
  for (const std::string* id = leaf ? &*leaf : nullptr; id && (query.forward || found.size() < limit);) {
    const SharedEntry& entry = entries_by_id_.at(*id);
    if (matches(*entry, query)) found.push_back(entry);
    // Tested after the entry was taken, so the one to stop at is included if it matches.
    if (entry->id == branch.stop_id || entry->type() == branch.stop_type) break;
    id = entry->parent_id ? &*entry->parent_id : nullptr;
  }
  if (query.forward) {
    std::ranges::reverse(found);
    found.resize(std::min(found.size(), limit));
  }
  return found;
}

Result<std::vector<SharedRecord>> SessionState::list_records(const RecordQuery& query) const {
  TRY(check_page(query.limit, query.cursor));
  // An unset type is refused too, not taken to mean this one.
  if (query.operation && query.type != RecordType::operation_started)
    return fail(ErrorKind::invalid, "operationKind requires type \"operation_started\"");
  return select(std::span(records_), query);
}

SharedRecord SessionState::open_operation(const std::string& lane) const {
  const auto found = open_operations_.find(lane);
  return found == open_operations_.end() ? nullptr : found->second;
}

// A copy, which later frames don't change; empty for an unknown run.
FrameStreams SessionState::frame_streams(const std::string& run_id) const {
  const auto found = frames_.find(run_id);
  return found == frames_.end() ? FrameStreams() : found->second;
}

std::optional<std::string> SessionState::entry_label(const std::string& entry_id) const {
  const auto found = labels_.find(entry_id);
  // A label can be there before its entry, and shows once that has been added.
  if (found == labels_.end() || !entries_by_id_.contains(entry_id)) return std::nullopt;
  return found->second;
}

}  // namespace corvid
