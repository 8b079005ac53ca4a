/*
 * Builds the text of a new session in memory from a stored one and writes it with a single
 * create_session_file call that names the source as parent. A fork reads one branch, gathers its
 * summary and record on the way, and chains a few entries of its own to the end. A copy takes over
 * all entries and only changes the folder.
 */
#include "core/agent/fork.h"

#include "core/agent/session_records.h"
#include "core/sessions/info.h"
#include "harness/session/reader.h"

namespace corvid {
namespace {

/// The last id in some lines, to go on behind it.
std::optional<std::string> last_id(std::string_view lines) {
  // Walks backwards, since the last line may not parse or may have no id. With "a\nb\n" it tries
  // "b" first, then "a". Where no newline is left, rfind gives npos, and adding 1 makes that 0.
  while (!lines.empty()) {
    lines.remove_suffix(1);
    const size_t begin = lines.rfind('\n') + 1;
    const auto entry = parse_json(lines.substr(begin), {.max_depth = max_line_depth});
    if (const auto id = entry ? string_member(*entry, "id") : std::nullopt) return std::string(*id);
    lines = lines.substr(0, begin);
  }
  return std::nullopt;
}

}  // namespace

Result<std::string> fork_session_at_entry(const std::string& sessions_dir, const std::string& source,
                                          const std::optional<std::string>& entry_id) {
  const SessionHeader header = TRY(read_session_header(source));
  SessionSummary summary;
  SessionRecord record;
  std::string lines = TRY(read_branch_lines(source, entry_id, [&](const Json& entry) {
    add_to_summary(entry, summary);
    add_to_record(entry, record);
  }));
  // Looks up the last id anew for each entry, so that the added ones form a chain.
  const auto add = [&](std::string_view type, const JsonObject& members) {
    append_json(lines, new_session_entry(type, last_id(lines), members));
    lines += '\n';
  };
  for (const JsonObject& choice : choices_for_copy(record, lines)) add("custom", choice);
  const std::string own_name = summary.name.value_or("");
  const std::string name = fmt::format("{} · {}", own_name.empty() ? "Session" : own_name, random_hex(4));
  add("session_info", {{"name", name}});
  return create_session_file(sessions_dir, {.cwd = header.cwd, .parent_session = source, .lines = lines});
}

Result<std::string> copy_session_to_folder(const std::string& sessions_dir, const std::string& source,
                                           const std::string& cwd) {
  std::string lines;
  auto reader = TRY(SessionReader::open(source));
  while (const Json* entry = TRY(reader.next())) {
    // Lines go over as they were read; only an entry whose names were damaged is written anew from
    // its parsed form.
    if (reader.names_damaged())
      append_json(lines, *entry);
    else
      lines += reader.line();
    lines += '\n';
  }
  return create_session_file(sessions_dir, {.cwd = cwd, .parent_session = source, .lines = lines});
}

}  // namespace corvid
