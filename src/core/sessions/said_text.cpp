/*
 * Reads what was said in session files into one text with a list of its blocks, and keeps such
 * texts in memory for later searches. The reader skips results of tools before parsing, as that is
 * the costly step. The cache is asked in a fixed order: find, then asks_again, which notes the
 * file, and store only once the same state of the file has been asked for twice. A file counts as
 * unchanged while its size and time are the same.
 */
#include "core/sessions/said_text.h"

#include <cstring>
#include <unordered_set>

#include "harness/session/file.h"

namespace corvid {
namespace {

constexpr size_t line_limit = 1 << 20;

/// Most of a file are results of tools, which say so at the beginning of their lines: other programs in the
/// first way, this one in the second.
bool is_tool_result(std::string_view line) {
  constexpr std::string_view message = R"(message":{)";
  const size_t found = line.substr(0, 400).find(message);
  if (found == line.npos) return false;
  const std::string_view rest = line.substr(found + message.size());
  if (!rest.starts_with(R"("role":"toolResult")") && !rest.starts_with(R"("kind":"tool_result")"))
    return false;
  // Unless it was cut off, and a message stands behind it. Many times faster than string_view::contains.
  constexpr std::string_view next = R"({"type":"message")";
  return !memmem(rest.data(), rest.size(), next.data(), next.size());
}

void add_entry(const Json& entry, SaidText& said) {
  if (string_member(entry, "type") != "message") return;
  const Json* held = find_member(entry, "message");
  // The message may be held in a member or be the entry itself.
  const Json& message = held ? *held : entry;
  const auto role = string_member(message, "role");
  const Json* content = find_member(message, "content");
  if (!content || (role != "user" && role != "assistant")) return;

  // The first block of a message is set off by a NUL, the others by a line feed. Blocks "a" and
  // "b" and then a message "c" give "a\nb\0c" with the ends 1, 3 and 5.
  char separator = '\0';
  const auto add = [&](std::optional<std::string_view> text, uint64_t index) {
    if (!text || text->empty()) return;
    if (!said.blocks.empty()) said.text += separator;
    separator = '\n';
    said.text += *text;
    said.blocks.push_back({said.text.size(), index, std::string(string_member(entry, "id").value_or(""))});
  };
  if (content->is_string()) add(content->get_string(), 0);
  if (!content->is_array()) return;
  for (size_t i = 0; i < content->get_array().size(); i++) {
    const Json& block = content->get_array()[i];
    if (string_member(block, "type") == "text") add(string_member(block, "text"), i);
  }
}

}  // namespace

Result<const SaidText*> SaidTextReader::read(const std::string& path, const std::function<bool()>& over,
                                             const LineTest& wanted) {
  said_.text.clear();
  said_.blocks.clear();
  auto file = TRY(open_file(path));
  said_.complete = true;
  lines_.change_to(std::move(file));
  // Stopping at file_limit doesn't clear `complete`; the caller has to compare the file's size
  // itself.
  while (TRY(lines_.next()) && lines_.offset() < file_limit) {
    const std::string_view line = lines_.line();
    const bool stopped = over();
    if (stopped || line.size() >= line_limit) said_.complete = false;
    if (stopped) break;
    // Lines that `wanted` turns down leave no trace in `complete`, so a text read with such a test
    // mustn't go into the cache.
    if (line.size() >= line_limit || is_tool_result(line) || (wanted && !wanted(line))) continue;
    if (const auto entry = scratch_.parse(line)) {
      add_entry(**entry, said_);
      continue;
    }
    // A line that isn't valid as a whole may hold several entries without a line feed between
    // them.
    for (const std::string_view part : split_joined_entries(line))
      if (const auto entry = scratch_.parse(part)) add_entry(**entry, said_);
  }
  return &said_;
}

// The path mustn't be known yet: emplace would keep the old entry while the weight still grew.
void SaidTextCache::Files::add(const std::string& path, File file) {
  weight += file.weight;
  by_age.emplace(file.modified, path);
  by_path.emplace(path, std::move(file));
}

void SaidTextCache::Files::forget(const std::string& path) {
  const auto file = by_path.find(path);
  if (file == by_path.end()) return;
  weight -= file->second.weight;
  by_age.erase({file->second.modified, path});
  by_path.erase(file);
}

// Walks from the oldest and only adds up at first, so that nothing is forgotten when the room
// can't be made. With three files of 10 and a limit of 12, the rest falls from 30 to 20 to 10, and
// two files go.
bool SaidTextCache::Files::shrink_to(uint64_t limit, const std::string& modified) {
  uint64_t rest = weight;
  auto kept = by_age.begin();
  for (; rest > limit; ++kept) {
    if (kept == by_age.end() || kept->first >= modified) return false;
    rest -= by_path.at(kept->second).weight;
  }
  while (by_age.begin() != kept) forget(std::string(by_age.begin()->second));
  return true;
}

void SaidTextCache::keep_only(const std::vector<SessionInfo>& sessions) {
  std::unordered_set<std::string_view> kept;
  for (const SessionInfo& session : sessions) kept.insert(session.path);
  files_.with([&](Files& files) {
    for (auto file = files.by_path.begin(); file != files.by_path.end();) {
      // The iterator moves on before forget erases the entry it pointed to.
      const std::string path = (file++)->first;
      if (!kept.contains(path)) files.forget(path);
    }
  });
}

std::shared_ptr<const SaidText> SaidTextCache::find(const std::string& path, const FileInfo& file) {
  return files_.with([&](Files& files) -> std::shared_ptr<const SaidText> {
    const auto known = files.by_path.find(path);
    if (known == files.by_path.end()) return nullptr;
    // Also null for a file that was only noted, or whose copy isn't finished.
    return known->second.is_as(file) ? known->second.said : nullptr;
  });
}

bool SaidTextCache::asks_again(const SessionInfo& session, const FileInfo& file) {
  return files_.with([&](Files& files) {
    const auto known = files.by_path.find(session.path);
    if (known != files.by_path.end() && known->second.is_as(file)) return true;
    // A new or changed file is noted without its text, and starts again as seen once.
    files.forget(session.path);
    files.add(session.path, {session.modified, file.size, file.modified_ms});
    return false;
  });
}

void SaidTextCache::store(const SessionInfo& session, const FileInfo& file, const SaidText& said) {
  File kept{session.modified, file.size, file.modified_ms};
  const uint64_t weight = said.text.size() + said.blocks.size() * sizeof(SaidText::Block);
  const bool has_room = files_.with([&](Files& files) {
    // Taken out first, so that the session's old text doesn't count against the room for the new
    // one.
    files.forget(session.path);
    // The first comparison also keeps the subtraction from wrapping below zero.
    const bool fits = weight <= size_limit_ && files.shrink_to(size_limit_ - weight, session.modified);
    if (fits) kept.weight = weight;
    // Added even without room, with a weight of 0, so that the file stays known.
    files.add(session.path, kept);
    return fits;
  });
  if (!has_room) return;
  // Others needn't wait for the copy.
  auto copy = std::make_shared<const SaidText>(said);
  files_.with([&](Files& files) {
    // Between the two locks another thread may have forgotten the file or noted a newer state; the
    // copy is then dropped.
    const auto known = files.by_path.find(session.path);
    if (known != files.by_path.end() && known->second.is_as(file)) known->second.said = std::move(copy);
  });
}

}  // namespace corvid
