/*
 * Finds, creates, reads and extends session files, keeping nothing in memory between calls. A
 * search compares file names first, opens only files with unusual names to read their headers, and
 * then drops every path outside the sessions directory. A new file gets its header and first lines
 * in a single write. Appending an entry first needs the id of the last one, which is looked for
 * from the end of the file in growing pieces. A line that doesn't parse is split there, because a
 * whole entry may stand behind one that was cut off.
 */
#include "harness/session/file.h"

#include <ranges>

#include "base/text.h"
#include "os/file.h"
#include "os/line_reader.h"
#include "os/path.h"

namespace corvid {

// Ties the members to their keys in the file, for reading and writing alike. Renaming a key here
// would make the headers of existing files read differently.
constexpr Field session_header_fields[]{
    field<&SessionHeader::type>("type"), field<&SessionHeader::version>("version"),
    field<&SessionHeader::id>("id"),     field<&SessionHeader::timestamp>("timestamp"),
    field<&SessionHeader::cwd>("cwd"),   field<&SessionHeader::parent_session>("parentSession"),
};
constexpr FieldList SessionHeader::fields = session_header_fields;

namespace {

// Goes into the header of new files. Reading a header doesn't compare it.
constexpr int64_t format_version = 3;
constexpr std::string_view extension = ".jsonl";

// Keeps the kind of the cause, so callers can still tell a missing file from other failures.
std::unexpected<Error> fail_to_open(const std::string& path, const Error& cause) {
  return fail(cause.kind, "open {}: {}", path, cause.message);
}

// For the id "abc", both "abc.jsonl" and "2025_abc.jsonl" fit, but "xabc.jsonl" doesn't. Once the
// names are known to differ, the longer one has at least one character before the id, so the index
// can't fall below 0.
bool is_named_for(std::string_view name, std::string_view id) {
  if (!name.ends_with(extension)) return false;
  name.remove_suffix(extension.size());
  return name == id || (name.ends_with(id) && name[name.size() - id.size() - 1] == '_');
}

/// "2025-03-04T10-20-30-456Z_" and an id. Copies that people or other programs made are called otherwise.
bool has_usual_name(std::string_view name) {
  constexpr size_t time_length = 24, id_length = 36;
  // That makes 24 + 1 + 36 + 6 = 67 characters. Only the length and the underscore are looked at,
  // not the digits.
  return name.size() == time_length + 1 + id_length + extension.size() && name[time_length] == '_';
}

/// Looks no further when all are found.
std::vector<std::optional<std::string>> find_by_id(const std::string& sessions_dir,
                                                   const std::vector<std::string>& ids) {
  // Answers stand at the index of their id, and `missing` holds the indexes still open. An id
  // asked for twice has two indexes, so one file can answer both.
  std::vector<std::optional<std::string>> found(ids.size());
  std::vector<size_t> missing;
  // What is empty or has a slash can't be an id. It stays unanswered here, and the caller tries it
  // as a path.
  for (size_t i = 0; i < ids.size(); i++)
    if (!ids[i].empty() && ids[i].find('/') == std::string::npos) missing.push_back(i);

  const auto folders = list_folder(sessions_dir);
  if (!folders) return found;
  std::vector<std::string> others;
  for (const FolderEntry& folder : *folders) {
    if (missing.empty()) break;
    if (folder.kind != FileKind::folder) continue;
    const std::string path = join_path(sessions_dir, folder.name);
    const auto files = list_folder(path);
    if (!files) continue;
    for (const FolderEntry& file : *files) {
      // The test also records the path it finds. An index leaves the list with its first match, so
      // a later file can't replace it.
      std::erase_if(missing, [&](size_t i) {
        if (is_named_for(file.name, ids[i]) && is_session_file(path, file))
          found[i] = join_path(path, file.name);
        return found[i].has_value();
      });
      // Only files with unusual names are opened later, which keeps the search cheap in a large
      // directory.
      if (!has_usual_name(file.name) && is_session_file(path, file))
        others.push_back(join_path(path, file.name));
    }
  }
  // They are listed by what stands in them.
  for (auto path = others.begin(); path != others.end() && !missing.empty(); ++path)
    if (const auto header = read_session_header(*path))
      std::erase_if(missing, [&](size_t i) {
        // The id in the header decides here, whatever the file is called. Files whose header can't
        // be read are passed over.
        if (ids[i] == header->id) found[i] = *path;
        return found[i].has_value();
      });
  return found;
}

using EntryTest = std::function<bool(const Json& entry)>;

// The last such entry in `text`, which is the end of a file. Nothing when it may begin further up.
std::optional<Json> last_entry_in(std::string_view text, const EntryTest& matches) {
  // Each round takes the last line off the text. The line feed left in front of it goes with the
  // next trimming, which also skips blank lines.
  while (true) {
    text = text.substr(0, text.find_last_not_of("\n\r\t ") + 1);
    const size_t before = text.rfind('\n');
    // With no line feed before it, the line may be the tail of a longer one, or the header at the
    // top of the file. Neither is tried.
    if (before == text.npos) return std::nullopt;
    const std::string_view line = text.substr(before + 1);
    auto entry = parse_json(line, {.max_depth = max_line_depth});
    // A line that parses is taken whole. Otherwise its parts are tried from the last one back,
    // since the newest entry stands furthest right.
    const auto parts = entry ? std::vector{line} : split_joined_entries(line);
    for (const std::string_view part : std::views::reverse(parts)) {
      if (parts.size() > 1) entry = parse_json(part, {.max_depth = max_line_depth});
      // The session header isn't an entry, even where it turns up further down.
      if (entry && string_member(*entry, "type") != "session" && matches(*entry)) return *std::move(entry);
    }
    text.remove_suffix(line.size());
  }
}

/// Where the object begins with which `text` ends; 0 when it ends otherwise.
size_t find_last_object(std::string_view text) {
  // Walks backwards and counts brackets until the last one closed is opened again. In
  // `{"a":1{"b":{}}` the depth goes 1, 2, 1, 0 and the answer is 6. An object that fills the whole
  // text also gives 0, which suits callers: there is nothing in front to split off.
  text = text.substr(0, text.find_last_not_of("\r\t ") + 1);
  if (!text.ends_with('}')) return 0;
  size_t depth = 0;
  bool in_string = false;
  for (size_t at = text.size(); at-- > 0;) {
    const char c = text[at];
    if (c == '"') {
      const size_t before = text.substr(0, at).find_last_not_of('\\') + 1;
      // A quote is escaped when an odd number of backslashes stands before it: `\"` belongs to the
      // string, while `\\"` ends it.
      in_string ^= (at - before) % 2 == 0;  // otherwise it belongs to the string
    } else if (!in_string && (c == '}' || c == ']')) {
      // Braces and brackets share one count. Whether they really pair up shows when the piece is
      // parsed.
      ++depth;
    } else if (!in_string && (c == '{' || c == '[') && --depth == 0) {
      return at;
    }
  }
  return 0;
}

/// The same for a whole entry, not for what stands within one, such as the blocks of a message.
size_t find_last_entry(std::string_view text) {
  // The parent is what tells an entry from a block, which may well have a type and an id of its
  // own.
  const size_t begin = find_last_object(text);
  if (begin == 0) return 0;
  const auto json = parse_json(text.substr(begin), {.max_depth = max_line_depth});
  const bool is_entry =
      json && string_member(*json, "type") && string_member(*json, "id") && find_member(*json, "parentId");
  return is_entry ? begin : 0;
}

}  // namespace

Result<SessionHeader> read_session_header(const std::string& path) {
  const auto fail_to_parse = [&](const Error& cause) {
    return fail(ErrorKind::invalid, "parse session header {}: {}", path, cause.message);
  };
  auto file = open_file(path);
  if (!file) return fail_to_open(path, file.error());
  LineReader lines(*std::move(file));
  TRY(lines.next());
  std::string_view line = lines.line();
  // Editors may put it before a file that someone has corrected.
  skip_prefix(line, byte_order_mark);
  // A header that gives its id or folder twice is refused, rather than one of the two being
  // picked.
  const auto json = parse_json(line, {.refuse_repeated_keys = true});
  if (!json) return fail_to_parse(json.error());
  auto header = from_json<SessionHeader>(*json);
  if (!header) return fail_to_parse(header.error());
  if (header->type != "session") return fail(ErrorKind::invalid, "{} is not a nimbo session", path);
  return header;
}

// The name is checked first, so the target of a link is only looked up for names that could fit.
bool is_session_file(const std::string& folder, const FolderEntry& entry) {
  if (!entry.name.ends_with(extension)) return false;
  return entry.kind == FileKind::file ||
         (entry.kind == FileKind::link && is_file(join_path(folder, entry.name)));
}

std::optional<std::string> find_session_path(const std::string& sessions_dir, const std::string& id_or_path) {
  return find_session_paths(sessions_dir, {id_or_path}).front();
}

std::vector<std::optional<std::string>> find_session_paths(const std::string& sessions_dir,
                                                           const std::vector<std::string>& ids_or_paths) {
  // What wasn't found by id is taken as a path, and both kinds then pass the same checks.
  auto paths = find_by_id(sessions_dir, ids_or_paths);
  const std::string place = absolute_normalized_path(sessions_dir);
  for (size_t i = 0; i < paths.size(); i++) {
    const std::string path = paths[i].value_or(ids_or_paths[i]);
    // Resolves the folder but not the file itself. With the sessions in "/s", the path
    // "/s/a/../../etc/x.jsonl" leads to "/etc" and gives nothing. A link that lies inside is
    // returned under its own name.
    const auto folder = canonical_path(parent_path(path));
    const bool is_inside = folder && path_is_within(*folder, place);
    paths[i] = is_inside ? std::optional(join_path(*folder, file_name(path))) : std::nullopt;
    if (paths[i] && !is_file(*paths[i])) paths[i].reset();
  }
  return paths;
}

// "/home/me/app" becomes "--home-me-app--" and "C:\work" becomes "--C--work--". The four dashes
// around it and the 251 bytes kept make up the 255.
std::string session_dir_name_for_cwd(const std::string& cwd) {
  std::string name = to_utf8(cwd);
  if (name.starts_with('/') || name.starts_with('\\')) name.erase(0, 1);
  for (char& c : name)
    if (c == '/' || c == '\\' || c == ':') c = '-';
  // The system allows 255 bytes. Folders may share one: each session's header names its own.
  return fmt::format("--{}--", first_bytes(name, 251));
}

Result<std::string> create_session_file(const std::string& sessions_dir, const NewSessionFile& session) {
  const std::string folder = join_path(sessions_dir, session_dir_name_for_cwd(session.cwd));
  const auto made = create_folders(folder, secret_folder_mode);
  if (!made) return fail(made.error().kind, "create the session folder {}: {}", folder, made.error().message);

  const std::string timestamp = format_iso_time(session.created_ms);
  std::string name = timestamp;
  // Colons and the dot can't stay in a name meant for every system, so 10:20:30.456 becomes
  // 10-20-30-456. The header keeps the time unchanged.
  std::ranges::replace_if(name, [](char c) { return c == ':' || c == '.'; }, '-');
  std::string path = join_path(folder, fmt::format("{}_{}{}", name, session.id, extension));

  // `type` keeps its default "session", without which the file couldn't be read again.
  const SessionHeader header{.version = format_version,
                             .id = session.id,
                             .timestamp = timestamp,
                             .cwd = to_utf8(session.cwd),
                             .parent_session = session.parent_session.transform(to_utf8)};
  // Header and lines are joined before anything is written, so no reader has to find the one
  // without the other because of two separate writes.
  std::string content = write_json(to_json(header));
  content.append("\n").append(session.lines);
  const auto written = write_file(path, content, secret_mode);
  if (!written) return fail_to_open(path, written.error());
  return path;
}

Result<> append_session_lines(const std::string& path, std::string_view lines) {
  const auto file = open_file_to_append(path);
  if (!file) return fail_to_open(path, file.error());
  return append_lines(*file, lines);
}

// All values go into one append, so they are added together or not at all.
Result<> append_json_lines(const std::string& path, const std::vector<JsonObject>& values) {
  std::string lines;
  for (const JsonObject& value : values) {
    append_json(lines, value);
    lines += '\n';
  }
  return append_session_lines(path, lines);
}

JsonObject new_session_entry(std::string_view type, const std::optional<std::string>& parent_id,
                             const JsonObject& members) {
  JsonObject entry{{"type", type}};
  // The members come first, so that an id, parentId or timestamp among them is overwritten by the
  // new ones below.
  for (const auto& member : members) entry[member.key()] = member.value();
  entry["id"] = random_hex(8);
  // The first entry of a session has no parent and says so with null.
  entry["parentId"] = parent_id ? Json(*parent_id) : Json(nullptr);
  entry["timestamp"] = format_iso_time(now_ms());
  return entry;
}

Result<> append_session_entry(const std::string& path, std::string_view type, const JsonObject& members) {
  // This also reads the header, so a file that is no session gets nothing appended.
  const auto parent_id = TRY(last_session_entry_id(path));
  return append_json_lines(path, {new_session_entry(type, parent_id, members)});
}

// Cuts the line from its end, in two ways: at a `{"type":` that doesn't seem nested, and before
// any whole entry that ends a part. The parts are views into `line`, leave nothing out, and number
// at least one.
std::vector<std::string_view> split_joined_entries(std::string_view line) {
  constexpr std::string_view beginning = R"({"type":)";
  std::vector<std::string_view> parts;  // the last one first
  const auto add = [&](std::string_view part) {
    // Behind what was cut off, the next entry may seem to stand within it.
    while (const size_t at = find_last_entry(part)) {
      parts.push_back(part.substr(at));
      part = part.substr(0, at);
    }
    parts.push_back(part);
  };
  for (size_t at = line.rfind(beginning); at != line.npos && at > 0; at = line.rfind(beginning, at - 1)) {
    if (std::string_view(" :,[").contains(line[at - 1])) continue;  // stands within an entry, as a rule
    add(line.substr(at));
    line = line.substr(0, at);
  }
  add(line);
  // They were found from the end, but callers get them in the order of the file.
  std::ranges::reverse(parts);
  return parts;
}

Result<std::optional<std::string>> last_session_entry_id(const std::string& path) {
  // Makes sure of the header first, since the search from the end never looks at it.
  TRY(read_session_header(path));
  const auto has_id = [](const Json& entry) { return string_member(entry, "id").has_value(); };
  const auto entry = TRY(find_last_session_entry(path, has_id));
  const auto id = entry ? string_member(*entry, "id") : std::nullopt;
  // Copies the text, which would otherwise point into an entry that ends with this function.
  return id.transform([](std::string_view text) { return std::string(text); });
}

Result<std::optional<Json>> find_last_session_entry(const std::string& path, const EntryTest& matches) {
  const auto file = open_file(path);
  if (!file) return fail_to_open(path, file.error());
  std::string end;
  // Starts with 64 KiB and grows to 256 KiB, 1 MiB and so on. Each round reads its piece anew, so
  // a line cut by the last window can come out whole.
  for (uint64_t size = 64 << 10;; size *= 4) {
    // Never more than the file had when it was opened. The round that reaches this size is the
    // last, also for an empty file.
    size = std::min(size, file->size);
    end.resize(size);
    const size_t count = TRY(read_at(file->descriptor, file->size - size, end));
    // Fewer bytes may have been read than asked for, and the rest of the buffer must not be taken
    // for text.
    end.resize(count);
    if (auto entry = last_entry_in(end, matches)) return entry;
    if (size == file->size) return std::nullopt;
  }
}

}  // namespace corvid
