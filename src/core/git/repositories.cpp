#include "core/git/repositories.h"

#include "base/text.h"
#include "core/git/repository.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field git_repo_fields[]{
    field<&GitRepo::path>("path"),
    field<&GitRepo::name>("name"),
    field<&GitRepo::relative_path>("relativePath"),
    field<&GitRepo::is_current>("isCurrent"),
};
constexpr FieldList GitRepo::fields = git_repo_fields;

namespace {

constexpr size_t repository_limit = 100;
constexpr std::string_view passed_over[] = {
    "dist", "venv", "build", "target", "vendor", "coverage", "__pycache__", "node_modules", "test-results"};

/// Without links, each once.
using Paths = std::vector<std::string>;

void add_repository_once(const std::string& path, Paths& found) {
  std::string place = absolute_normalized_path(path);
  if (found.size() < repository_limit && !std::ranges::count(found, place)) found.push_back(std::move(place));
}

void scan_for_repositories(const std::string& folder, uint64_t levels, Paths& found,
                           const CancelToken& cancel) {
  const auto entries = levels > 0 && found.size() < repository_limit && !cancel.cancelled()
                           ? list_folder(folder).value_or(std::vector<FolderEntry>())
                           : std::vector<FolderEntry>();
  Paths deeper;
  for (const FolderEntry& entry : entries) {
    if (entry.kind != FileKind::folder || entry.name.starts_with('.') ||
        std::ranges::count(passed_over, entry.name))
      continue;
    const std::string path = join_path(folder, entry.name);
    if (exists(join_path(path, ".git")))
      add_repository_once(path, found);
    else
      deeper.push_back(path);
  }
  std::ranges::sort(deeper);
  for (const std::string& path : deeper) scan_for_repositories(path, levels - 1, found, cancel);
}

}  // namespace

std::vector<GitRepo> list_git_repositories(const std::string& folder, uint64_t depth,
                                           const CancelToken& cancel) {
  const std::string base = absolute_normalized_path(folder);
  Paths found;
  // One that git refuses is shown as well, like those further down.
  const auto top = find_git_toplevel(folder, cancel);
  if (top || exists(join_path(folder, ".git"))) add_repository_once(top.value_or(folder), found);
  const bool has_current = !found.empty();
  scan_for_repositories(folder, std::clamp<uint64_t>(depth, 1, 5), found, cancel);

  std::vector<GitRepo> repositories;
  for (const std::string& path : found) {
    GitRepo& repository = repositories.emplace_back();
    repository.path = to_utf8(path);
    repository.name = file_name(path).empty() ? repository.path : to_utf8(file_name(path));
    if (path != base && path_is_within(path, base))
      repository.relative_path = to_utf8(std::string_view(path).substr(base.size() + 1));
    repository.is_current = has_current && &path == found.data();
  }
  std::ranges::sort(repositories, {}, [](const GitRepo& repository) {
    return std::tuple(!repository.is_current, std::string_view(repository.relative_path));
  });
  return repositories;
}

}  // namespace corvid
