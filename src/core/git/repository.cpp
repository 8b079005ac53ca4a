#include "core/git/repository.h"

#include <chrono>
#include <unordered_map>

#include "base/guarded.h"
#include "base/text.h"
#include "core/git/run.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto cache_lifetime = 60s;
constexpr size_t longest_refusal = 2000;  // some repeat what a repository's settings say

struct CachedLocation {
  Clock::time_point time;
  RepositoryLocation location;
};
using LocationCache = std::unordered_map<std::string, CachedLocation>;

Guarded<LocationCache>& location_cache() {
  static Guarded<LocationCache> cache;
  return cache;
}

/// The path in a small file, taken from a folder; empty when there is none.
std::string read_path(const std::string& file, std::string_view prefix, const std::string& base) {
  const auto content = read_file(file, 64 << 10);
  std::string_view text = content ? trim(*content) : std::string_view();
  return skip_prefix(text, prefix) && !trim(text).empty() ? resolve_against(base, std::string(trim(text)))
                                                          : "";
}

/// Where the `.git` file of a checkout leads.
std::string linked_git_folder(const std::string& checkout) {
  return read_path(join_path(checkout, ".git"), "gitdir:", checkout);
}

/// The checkout that a git folder belongs to; the git folder itself when there is none.
std::string main_checkout(const std::string& git_folder, const CancelToken& cancel) {
  if (file_name(git_folder) == ".git") return parent_path(git_folder);
  const std::string config = join_path(git_folder, "config");
  const auto setting = ask_git(git_folder, {"config", "--file", config, "--get", "core.worktree"}, cancel);
  if (!setting) return git_folder;
  const std::string checkout = resolve_against(git_folder, *setting);
  return same_path(linked_git_folder(checkout), git_folder) ? checkout : git_folder;
}

}  // namespace

Result<std::string> find_git_toplevel(const std::string& folder, const CancelToken& cancel) {
  const auto none = [] { return fail(ErrorKind::not_found, "Not a git repository"); };
  const auto output = run_git(folder, {"rev-parse", "--show-toplevel", "--absolute-git-dir"}, cancel);
  // Where one has been, git names it instead of the folders above.
  if (!output && output.error().message.contains("not a git repository (or any ")) return none();
  const std::string answer(trim(TRY(output)));
  const std::string place = absolute_normalized_path(folder);
  // Of two paths, each may have lines in it.
  for (size_t end = answer.find("\n/"); end != answer.npos; end = answer.find("\n/", end + 1)) {
    std::string top = answer.substr(0, end);
    const std::string own = answer.substr(end + 1);
    const bool uses_it = same_path(join_path(top, ".git"), own) || same_path(linked_git_folder(top), own);
    if (uses_it && (same_path(place, top) || path_is_within(place, absolute_normalized_path(top))))
      return top;
  }
  return none();
}

std::optional<std::string> git_refusal(const Result<std::string>& top) {
  if (top || top.error().kind == ErrorKind::not_found) return std::nullopt;
  return std::string(first_chars(top.error().message, longest_refusal));
}

std::string place_for_git(const std::string& folder, const std::string& file, const CancelToken& cancel) {
  const auto top = find_git_toplevel(folder, cancel);
  if (!top) return absolute_path_of_name(file);
  // The list of changes names files from the folder on, and those beside it from the top.
  const std::string named = normalize_path_lexically(file);
  for (const std::string& base : {folder, *top})
    if (const auto below = path_below(named, normalize_path_lexically(base)))
      return join_path(absolute_normalized_path(base), *below);
  return absolute_path_of_name(file);
}

std::string common_git_folder(const std::string& folder, const CancelToken& cancel) {
  return ask_git(folder, {"rev-parse", "--path-format=absolute", "--git-common-dir"}, cancel).value_or("");
}

bool is_checkout_of(const std::string& checkout, const std::string& common_git_folder,
                    const CancelToken& cancel) {
  const std::string link = join_path(checkout, ".git");
  // Through a symbolic link, any repository would seem to name this folder back.
  if (const auto info = link_info(link); !info || info->kind == FileKind::link) return false;
  if (same_path(link, common_git_folder)) return true;
  const std::string own = linked_git_folder(checkout);
  if (own.empty()) return false;
  // A submodule's.
  if (same_path(own, common_git_folder)) return same_path(main_checkout(own, cancel), checkout);
  return same_path(parent_path(own), join_path(common_git_folder, "worktrees")) &&
         same_path(read_path(join_path(own, "gitdir"), "", own), link);
}

RepositoryLocation locate_repository(const std::string& folder, const CancelToken& cancel) {
  const std::string place = absolute_normalized_path(folder);
  RepositoryLocation location{.root = to_utf8(place)};
  const auto answer = ask_git(
      place, {"rev-parse", "--path-format=absolute", "--show-toplevel", "--git-common-dir", "--git-dir"},
      cancel);
  location.branch = ask_git(place, {"symbolic-ref", "--short", "HEAD"}, cancel);
  if (!answer) return location;

  const auto lines = split(*answer, '\n');
  location.is_top_level = same_path(place, std::string(lines[0]));
  if (!location.is_top_level || lines.size() != 3) return location;
  const std::string common(lines[1]), own(lines[2]);
  if (same_path(common, own) || !is_checkout_of(place, common, cancel)) return location;
  location.linked_worktree = true;
  const std::string git_folder = absolute_normalized_path(common);
  const std::string root = main_checkout(git_folder, cancel);
  location.root = to_utf8(root);
  location.root_is_git_folder = root == git_folder;
  return location;
}

RepositoryLocation cached_repository_location(const std::string& folder, const CancelToken& cancel) {
  const std::string place = absolute_normalized_path(folder);
  const auto known = location_cache().with([&](const LocationCache& cache) {
    const auto found = cache.find(place);
    const bool fresh = found != cache.end() && Clock::now() - found->second.time < cache_lifetime;
    return fresh ? std::optional(found->second.location) : std::nullopt;
  });
  if (known) return *known;
  const CachedLocation located{Clock::now(), locate_repository(place, cancel)};
  // A question that was broken off says nothing about the folder.
  if (!cancel.cancelled())
    location_cache().with([&](LocationCache& cache) { cache.insert_or_assign(place, located); });
  return located.location;
}

void clear_repository_cache() {
  location_cache().with([](LocationCache& cache) { cache.clear(); });
}

std::string project_key_for_root(const std::string& root) {
  return root.empty() ? root : to_utf8(absolute_normalized_path(root));
}

}  // namespace corvid
