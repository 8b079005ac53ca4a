/*
 * Keeps a record of each session file, in memory and in a JSON cache, and brings the records up to
 * date on request. A refresh takes a snapshot, compares it with the files without holding the
 * state's lock, then merges the differences into the state as it is by then. A published record
 * map is not changed in place: writers copy it and swap the pointer, so a snapshot stays valid for
 * whoever holds it. The dirty flag tells save whether there is something to write.
 */
#include "core/sessions/index.h"

#include <unordered_set>

#include "base/log.h"
#include "base/parallel.h"
#include "base/text.h"
#include "os/path.h"

namespace corvid {

using namespace std::chrono_literals;

struct SessionIndex::File {
  uint32_t version = format_version;
  Records entries;
  static const Field rows[];
  static const FieldList fields;
  // load ignores a cache with another number, so a change of the stored form needs a new one here.
  static constexpr uint32_t format_version = 3;
};
constexpr Field SessionIndex::Record::rows[]{
    field<&Record::size>("size"),
    field<&Record::modified_ms>("mtime_ms"),
    field<&Record::info>("info"),
};
constexpr FieldList SessionIndex::Record::fields = rows;
constexpr Field SessionIndex::File::rows[]{
    field<&File::version>("version"),
    field<&File::entries>("entries"),
};
constexpr FieldList SessionIndex::File::fields = rows;

namespace {

constexpr auto save_interval = 5s;

std::string index_path(const AgentPaths& paths) {
  return join_path(paths.sessions_dir, "corvid-session-index.json");
}

/// Nothing for what isn't there; null is an answer, too.
template <class Map>
std::optional<typename Map::mapped_type> find_record(const Map& records, const std::string& path) {
  const auto found = records.find(path);
  return found == records.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

Result<std::vector<std::string>> list_session_files(const std::string& sessions_dir) {
  std::vector<std::string> paths;
  const auto folders = list_folder(sessions_dir);
  // A missing directory gives an empty list; other failures are passed on, so that they aren't
  // mistaken for all sessions being gone.
  if (!folders && folders.error().kind == ErrorKind::not_found) return paths;
  if (!folders)
    return fail(folders.error().kind, "read the sessions directory {}: {}", sessions_dir,
                folders.error().message);
  for (const FolderEntry& folder : *folders) {
    if (folder.kind != FileKind::folder) continue;
    const std::string folder_path = join_path(sessions_dir, folder.name);
    const auto files = list_folder(folder_path);
    // One folder that can't be listed doesn't fail the whole listing.
    if (!files) continue;
    for (const FolderEntry& file : *files)
      if (is_session_file(folder_path, file)) paths.push_back(join_path(folder_path, file.name));
  }
  return paths;
}

// Runs once, before the first use of the records, because it replaces the whole map. If the cache
// is missing, malformed or of another version, the map stays empty and the refresh reads the
// files.
void SessionIndex::load() {
  const auto text = read_file(index_path(paths_));
  const auto json = text ? parse_json(*text) : fail("");
  if (!json) return;
  auto file = from_json<File>(*json);
  if (file && file->version == File::format_version)
    state_.with(
        [&](State& state) { state.records = std::make_shared<const Records>(std::move(file->entries)); });
}

std::shared_ptr<const SessionIndex::Record> SessionIndex::read_session(const std::string& path,
                                                                       const Record* old, Detail detail) {
  // Size and time are taken before the content. If the file grows during the reading, the record
  // carries the older values, and the next full refresh sees a difference and reads again.
  const auto file = file_info(path);
  if (!file) return nullptr;
  auto record = std::make_shared<Record>();
  record->size = file->size;
  record->modified_ms = static_cast<uint64_t>(std::max<int64_t>(file->modified_ms, 0));
  if (detail == Detail::quick) {
    auto info = read_quick_session_info(path, file->modified_ms);
    if (!info) return nullptr;
    record->info = *std::move(info);
  } else {
    // The old summary lets the reading go on where it ended, instead of from the beginning.
    auto summary = summarize_session(path, old ? &old->summary : nullptr);
    if (!summary) return nullptr;
    record->info = make_session_info(path, file->modified_ms, *summary);
    record->summary = *std::move(summary);
  }
  return record;
}

Result<SessionIndex::Records> SessionIndex::find_changes(const Records& known, Detail detail) const {
  // Without links, as find_session_path gives them.
  const auto paths = TRY(list_session_files(absolute_normalized_path(paths_.sessions_dir)));
  // In a quick refresh each known record counts as current, so only unknown or removed paths are
  // read. The elements are char because vector<bool> packs its bits, and parallel writes to
  // neighbours would race.
  std::vector<char> is_current(paths.size(), detail == Detail::quick);
  if (detail == Detail::full)
    for_each_in_parallel(paths.size(), [&](size_t i) {
      const auto record = find_record(known, paths[i]).value_or(nullptr);
      const auto file = file_info(paths[i]);
      // A record made from the header alone is never current here, even if size and time match.
      is_current[i] = record && file && file->size == record->size &&
                      uint64_t(file->modified_ms) == record->modified_ms &&
                      !record->info.details_pending.value_or(false);
    });
  // Holds views into `paths`, which must stay unchanged until the end.
  std::unordered_set<std::string_view> present;
  std::vector<std::pair<const std::string*, std::shared_ptr<const Record>>> outdated;
  for (size_t i = 0; i < paths.size(); i++) {
    present.insert(paths[i]);
    auto record = find_record(known, paths[i]).value_or(nullptr);
    if (!record || !is_current[i]) outdated.emplace_back(&paths[i], std::move(record));
  }
  // Each pair comes in with the old record and leaves with the new one, or null when reading
  // failed. A task touches only its own pair.
  for_each_in_parallel(outdated.size(), [&](size_t i) {
    auto& [path, record] = outdated[i];
    record = read_session(*path, record.get(), detail);
  });

  Records changes;
  // A file that can't be read matters only if it was known; otherwise there is nothing to take
  // away.
  for (auto& [path, record] : outdated)
    if (record || known.contains(*path)) changes.emplace(*path, std::move(record));
  for (const auto& [path, record] : known)
    if (!present.contains(path)) changes.emplace(path, nullptr);
  return changes;
}

// Compares complete details first, then time, then size: a full record with time 10 beats a
// pending one with time 20. Equal records don't beat each other.
bool SessionIndex::says_more_than(const Record& one, const Record& other) {
  const auto extent = [](const Record& record) {
    return std::tuple(!record.info.details_pending.value_or(false), record.modified_ms, record.size);
  };
  return extent(one) > extent(other);
}

std::shared_ptr<const SessionIndex::Records> SessionIndex::take_in(const Records& changes,
                                                                   const Records& known) {
  return state_.with([&](State& state) {
    if (changes.empty()) return state.records;
    Records records = *state.records;
    bool changed = false;
    for (const auto& [path, record] : changes) {
      // What others changed meanwhile stays, unless they have read less of the file than was read here.
      const auto now = find_record(records, path);
      const bool says_more = record && now && *now && says_more_than(*record, **now);
      // Applied only if the path still holds what the snapshot held. Say the snapshot had A,
      // remove() put null, and the refresh read B: null differs from A, and there is no record to
      // say more than, so B is dropped.
      if (now != find_record(known, path) && !says_more) continue;
      if (record)
        records.insert_or_assign(path, record);
      else
        records.erase(path);
      // Clearing a removal mark turns null into nothing, which the list doesn't show, so it
      // doesn't count as a change.
      changed |= record != now.value_or(nullptr);
    }
    state.records = std::make_shared<const Records>(std::move(records));
    state.dirty |= changed;
    // Adds 0 or 1: one merge raises the version once, however many records it changed.
    version_ += changed;
    return state.records;
  });
}

Result<std::vector<SessionInfo>> SessionIndex::refresh(Detail detail) {
  std::call_once(loaded_, [&] { load(); });
  const auto known = state_.with([](const State& state) { return state.records; });
  // A failure returns here, before anything is merged, so the records stay.
  const Records changes = TRY(find_changes(*known, detail));
  const auto records = take_in(changes, *known);
  save();

  // Points into `records`, whose shared pointer keeps the sessions alive until they are copied.
  std::vector<const SessionInfo*> order;
  for (const auto& [path, record] : *records)
    if (record) order.push_back(&record->info);
  // Sessions with the same time stay in the order of their paths, which is the map's.
  std::ranges::stable_sort(order, std::ranges::greater(), &SessionInfo::modified);
  std::vector<SessionInfo> sessions;
  sessions.reserve(order.size());
  for (const SessionInfo* session : order) sessions.push_back(*session);
  return sessions;
}

void SessionIndex::remove(const std::string& path) {
  std::call_once(loaded_, [&] { load(); });
  state_.with([&](State& state) {
    Records records = *state.records;
    // A mark and not an erasure: a refresh whose snapshot didn't have this path yet would
    // otherwise find it just as unknown now, and add the record it has read.
    records.insert_or_assign(path, nullptr);
    state.records = std::make_shared<const Records>(std::move(records));
    state.dirty = true;
    version_++;
  });
  save();
}

void SessionIndex::save() {
  const std::unique_lock lock(saving_, std::try_to_lock);
  const auto now = std::chrono::steady_clock::now();
  // The lock is checked first because it guards `saved_`. Whoever returns here leaves the dirty
  // flag set, so a later call writes the changes.
  if (!lock || (saved_ && now - *saved_ < save_interval)) return;
  File file;
  // Copying and clearing the flag are one step under the lock; a change made during the writing
  // sets the flag again and isn't lost.
  const bool dirty = state_.with([&](State& state) {
    if (state.dirty) file.entries = *state.records;
    return std::exchange(state.dirty, false);
  });
  if (!dirty) return;
  // Set before the writing, so that a failed attempt also waits out the interval before the next.
  saved_ = now;
  std::erase_if(file.entries, [](const auto& entry) { return !entry.second; });
  const auto written = write_file(index_path(paths_), write_json(to_json(file)), secret_mode);
  if (written) return;
  log_warn("corvid_core::session_index", "could not save the session index",
           {{"error", written.error().message}});
  state_.with([](State& state) { state.dirty = true; });
}

}  // namespace corvid
