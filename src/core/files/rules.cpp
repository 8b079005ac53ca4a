#include "core/files/rules.h"

#include <algorithm>

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr size_t longest_gitdir_file = 64 << 10;

std::unexpected<Error> refuse_git() {
  return fail("Refusing to touch .git");
}

}  // namespace

Result<std::string> validate_file_name(std::string_view name) {
  name = trim(name);
  if (name.empty() || name == "." || name == ".." ||
      name.find_first_of(std::string_view("/\\\0", 3)) != name.npos)
    return fail("Invalid file name");
  return std::string(name);
}

bool is_git_name(std::string_view name) {
  name = name.substr(0, name.find_last_not_of(". ") + 1);
  return equals_ignoring_ascii_case(name, ".git");
}

Result<> refuse_git_entry(const std::string& path) {
  if (is_git_name(file_name(path))) return refuse_git();
  return {};
}

Result<> refuse_git_in_path(const std::string& path) {
  if (std::ranges::any_of(split(path, '/'), is_git_name)) return refuse_git();
  return {};
}

Result<> refuse_worktree_source(const std::string& folder) {
  const std::string worktrees = join_path(folder, ".git/worktrees");
  const auto entries = list_folder(worktrees);
  if (!entries) return {};
  const std::string place = absolute_normalized_path(folder);
  for (const FolderEntry& entry : *entries) {
    const std::string own = join_path(worktrees, entry.name);
    const auto link = read_file(join_path(own, "gitdir"), longest_gitdir_file);
    if (link && path_is_within(resolve_against(own, std::string(trim(*link))), place))
      return fail("Refusing a folder a worktree is checked out from");
  }
  return {};
}

bool is_noise_name(std::string_view name) {
  static constexpr std::string_view names[] = {
      ".git",   "dist",     ".next",     "build",       ".turbo",      ".cache",       "target",
      "vendor", "coverage", ".DS_Store", "__pycache__", ".mypy_cache", "node_modules", ".pytest_cache"};
  return std::ranges::count(names, name) > 0;
}

}  // namespace corvid
