/*
 * Connects a session file with a storage in memory. Opening reads the lines into a SessionState,
 * which the storage takes over together with a writer that appends new entries to the same file.
 * The bookmark from that reading lets has_foreign_entries later look at just what was added, and
 * tell by id what the storage doesn't know.
 */
#include "harness/session/durable_store.h"

#include "base/log.h"
#include "harness/session/entry_line.h"
#include "harness/session/reader.h"

namespace corvid {
namespace {

Result<std::string> find_file(const std::string& sessions_dir, const std::string& session_id) {
  const auto path = find_session_path(sessions_dir, session_id);
  if (!path) return fail(ErrorKind::not_found, "Session {} not found", session_id);
  return *path;
}

EntryWriter write_to(const std::string& path) {
  // The path is captured by value, since the writer lives on in the storage after load has
  // returned. Entry and line feed go out in one append.
  return [path](const SessionEntry& entry) -> Result<> {
    const Json json = TRY(session_entry_to_file_json(entry));
    return append_session_lines(path, write_json(json) + '\n');
  };
}

/// Returns the id of its entry.
Result<std::string> add_line(SessionState& state, const Json& line) {
  auto entry = TRY(any_entry_from_session_file_json(line));
  // Copied before the entry is moved into the state.
  std::string id = entry.id;
  TRY(state.add_read_entry(std::move(entry)));
  return id;
}

Result<SessionHandle> load(const std::string& path, SessionBookmark* read_to) {
  auto reader = TRY(SessionReader::open(path));
  SessionState state;
  // Stays empty for a session without entries, and the lane then has no leaf.
  std::optional<std::string> last_id;
  while (const Json* line = TRY(reader.next())) {
    // An odd line of another program costs only itself, not the conversation.
    const auto id = add_line(state, *line);
    if (id)
      last_id = *id;
    else
      log_warn("corvid_harness::session", "skipping a session line that nothing can follow",
               {{"path", path}, {"error", id.error().message}});
  }
  // The last accepted line becomes the leaf, whatever the parent links say: after "a", "b" and a
  // refused line, new entries follow "b".
  TRY(state.set_lane_leaf("main", last_id));
  // Reached after the whole file was read; if loading fails earlier, the caller's bookmark stays
  // as it was.
  if (read_to) *read_to = reader.bookmark();
  const SessionHeader& header = reader.header();
  return std::make_shared<SessionStorage>(
      SessionStorageOptions{.session_id = header.id,
                            .created_at = parse_iso_time(header.timestamp).value_or(0),
                            .writer = write_to(path)},
      std::move(state));
}

}  // namespace

Result<SessionHandle> open_durable_session_store(const std::string& sessions_dir,
                                                 const std::string& session_id, SessionBookmark* read_to) {
  const std::string path = TRY(find_file(sessions_dir, session_id));
  return load(path, read_to);
}

bool has_foreign_entries(const SessionStorage& session, const std::string& file, SessionBookmark& read_to) {
  constexpr std::string_view keys[] = {"type", "id"};  // the type tells further headers, which are no entries
  auto reader = SessionReader::resume(file, read_to, keys);
  if (!reader) {  // there was no entry yet, or the file is another one
    // Starting over costs time but gives the same answer, as entries that the storage has are
    // passed over by their id.
    auto whole = SessionReader::open(file, 0, keys);
    if (!whole) return false;
    reader.emplace(*std::move(whole));
  }
  while (true) {
    const auto entry = reader->next();
    if (!entry || !*entry) break;
    const auto id = string_member(**entry, "id");
    // Returning here leaves `read_to` unmoved, so the next call meets the same entry again. A line
    // without an id can't be compared and is passed over.
    if (id && !session.get_entry(std::string(*id))) return true;
  }
  read_to = reader->bookmark();
  return false;
}

}  // namespace corvid
