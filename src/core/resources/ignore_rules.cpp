#include "core/resources/ignore_rules.h"

#include <algorithm>
#include <ranges>

#include "base/text.h"
#include "os/path.h"

namespace corvid {

void IgnoreRules::add(const std::string& folder, std::string_view lines) {
  skip_prefix(lines, byte_order_mark);
  for (const std::string_view line : split(lines, '\n')) add_line(folder, line);
}

void IgnoreRules::add_line(const std::string& folder, std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  while (line.ends_with(' ') && !line.ends_with("\\ ")) line.remove_suffix(1);
  if (trim(line).empty() || trim(line).starts_with('#')) return;

  const bool negated = skip_prefix(line, "!");
  const bool folders_only = line.ends_with('/');
  if (folders_only) line.remove_suffix(1);
  const bool whole_path = line.contains('/');
  skip_prefix(line, "/");
  if (auto glob = Glob::compile(line, GlobStyle::ignore_file))
    rules_.push_back({folder, *std::move(glob), !negated, folders_only, whole_path});
}

bool IgnoreRules::ignores(const std::string& path, bool is_folder) const {
  const std::string name = to_utf8(file_name(path));
  for (const Rule& rule : std::views::reverse(rules_)) {
    const auto below = path_below(path, rule.folder);
    if ((rule.folders_only && !is_folder) || !below) continue;
    if (rule.glob.matches(rule.whole_path ? to_utf8(*below) : name)) return rule.ignores;
  }
  return false;
}

}  // namespace corvid
