/*
 * Reads and sets the front matter line that keeps the model from choosing a skill by itself. The
 * text is edited line by line instead of being parsed and written anew, so other front matter
 * lines keep their wording and order. switch_skill wraps that edit in a read and a write.
 */
#include "core/resources/skill_switch.h"

#include <algorithm>

#include "base/text.h"
#include "harness/frontmatter.h"
#include "os/file.h"

namespace corvid {
namespace {

constexpr std::string_view key = "disable-model-invocation";

}  // namespace

std::string set_only_by_user(std::string_view text, bool only_by_user) {
  std::vector<std::string_view> lines = split(text, '\n');
  // A final newline leaves an empty last piece, which would come out as an extra line.
  if (lines.back().empty()) lines.pop_back();
  for (std::string_view& line : lines)
    if (line.ends_with('\r')) line.remove_suffix(1);

  const auto is_marker = [](std::string_view line) { return trim(line) == "---"; };
  std::string_view first = lines.empty() ? "" : lines[0];
  // Only this copy loses the mark; lines[0] still has it when it is written back.
  skip_prefix(first, byte_order_mark);
  if (!is_marker(first)) return std::string(text);
  const auto start = lines.begin() + 1;
  const auto end = std::find_if(start, lines.end(), is_marker);
  if (end == lines.end()) return std::string(text);

  std::string changed;
  const auto add = [&](std::string_view line) { changed.append(line).append("\n"); };
  add(lines[0]);
  // Old settings are dropped wherever they stand and the new one goes before the closing marker,
  // so repeating the call changes nothing. Switching off just removes the line.
  for (const std::string_view line : std::span(start, end))
    if (!trim(line).starts_with(fmt::format("{}:", key))) add(line);
  if (only_by_user) add(fmt::format("{}: true", key));
  for (const std::string_view line : std::span(end, lines.end())) add(line);
  return changed;
}

Result<> switch_skill(const std::string& path, bool only_by_user) {
  const auto text = read_file(path);
  if (!text || !is_utf8(*text)) return fail(ErrorKind::not_found, "file not found");
  const std::string changed = set_only_by_user(*text, only_by_user);
  return changed == *text ? Result<>() : write_file(path, changed);
}

bool is_only_by_user(const std::string& path) {
  const auto text = read_file(path);
  const auto file = text && is_utf8(*text) ? parse_frontmatter(*text) : fail("no text");
  return file && flag_member(file->data, key) == true;
}

}  // namespace corvid
