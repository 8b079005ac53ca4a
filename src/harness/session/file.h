// Session files: one conversation each, under its working folder's name in the sessions directory.
// A header line comes first, then one JSON object a line.
//
// Several programs append to one file, and lines are never changed. A line that was cut off stays
// as it is: whoever reads passes over it, whoever appends begins a new one.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/ids.h"
#include "base/record.h"
#include "base/time.h"
#include "os/file.h"

namespace corvid {

/// How deep a line may be nested. A model's own JSON can have 128 levels, and stands inside others.
inline constexpr size_t max_line_depth = 256;

struct SessionHeader {
  std::string type = "session";
  std::optional<int64_t> version;
  std::string id;
  std::string timestamp;  // as format_iso_time gives it
  std::string cwd;
  std::optional<std::string> parent_session;  // the file of the session it was made from

  static const FieldList fields;
};

/// Reads the first line alone.
Result<SessionHeader> read_session_header(const std::string& path);

/// Whether what stands in the folder is a session file, or a link to one.
bool is_session_file(const std::string& folder, const FolderEntry& entry);

/// The file of a session, by its id or as a path; nothing unless it lies inside the sessions
/// directory. The answer has no links in it, but may be one itself.
std::optional<std::string> find_session_path(const std::string& sessions_dir, const std::string& id_or_path);
/// The same for many, with one look into the folders.
std::vector<std::optional<std::string>> find_session_paths(const std::string& sessions_dir,
                                                           const std::vector<std::string>& ids_or_paths);

/// The folder that holds the files of all sessions of one working folder.
std::string session_dir_name_for_cwd(const std::string& cwd);

struct NewSessionFile {
  std::string cwd;
  std::optional<std::string> parent_session = {};
  std::string id = random_uuid();
  int64_t created_ms = now_ms();
  /// Whole lines to stand behind the header from the start.
  std::string_view lines = {};
};
/// Creates a file with all that is in it, or none at all. Returns its path.
Result<std::string> create_session_file(const std::string& sessions_dir, const NewSessionFile& session);

/// Adds lines to a file, which must exist: a deleted session stays deleted. Nothing is added when
/// not all of them could be written. `lines` ends with a line feed.
Result<> append_session_lines(const std::string& path, std::string_view lines);
Result<> append_json_lines(const std::string& path, const std::vector<JsonObject>& values);

/// An entry for whoever writes to a session without running it: `type`, the members, and a new
/// `id`, `parentId` and `timestamp`.
JsonObject new_session_entry(std::string_view type, const std::optional<std::string>& parent_id,
                             const JsonObject& members);
/// Appends such an entry behind the last one. Costs the same however long the file is.
Result<> append_session_entry(const std::string& path, std::string_view type, const JsonObject& members);

/// The parts of a line that can't be read, each of which may be an entry: programs that don't look go on
/// right behind what was cut off.
std::vector<std::string_view> split_joined_entries(std::string_view line);

/// The id of the last entry that has one; nothing when there is none.
Result<std::optional<std::string>> last_session_entry_id(const std::string& path);
/// The last entry that `matches`. Reads the file from its end, and only as far as it must.
Result<std::optional<Json>> find_last_session_entry(const std::string& path,
                                                    const std::function<bool(const Json& entry)>& matches);

}  // namespace corvid
