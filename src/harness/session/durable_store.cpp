#include "harness/session/durable_store.h"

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
  return [path](const SessionEntry& entry) -> Result<> {
    const Json json = TRY(session_entry_to_file_json(entry));
    return append_session_lines(path, write_json(json) + '\n');
  };
}

Result<SessionHandle> load(const std::string& path) {
  auto reader = TRY(SessionReader::open(path));
  SessionState state;
  std::optional<std::string> last_id;
  while (const Json* line = TRY(reader.next())) {
    auto entry = TRY(entry_from_session_file_json(*line));
    last_id = entry.id;
    TRY(state.add_read_entry(std::move(entry)));
  }
  TRY(state.set_lane_leaf("main", last_id));
  const SessionHeader& header = reader.header();
  return std::make_shared<SessionStorage>(
      SessionStorageOptions{.session_id = header.id,
                            .created_at = parse_iso_time(header.timestamp).value_or(0),
                            .writer = write_to(path)},
      std::move(state));
}

}  // namespace

Result<SessionHandle> open_durable_session_store(const std::string& sessions_dir,
                                                 const std::string& session_id) {
  const std::string path = TRY(find_file(sessions_dir, session_id));
  return load(path);
}

}  // namespace corvid
