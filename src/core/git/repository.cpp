#include "core/git/repository.h"

#include <chrono>
#include <unordered_map>

#include "base/guarded.h"
#include "base/text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto cache_lifetime = 60s;

struct CachedLocation {
  Clock::time_point time;
  RepositoryLocation location;
};
using LocationCache = std::unordered_map<std::string, CachedLocation>;

Guarded<LocationCache>& location_cache() {
  static Guarded<LocationCache> cache;
  return cache;
}

Environment git_environment() {
  Environment environment = scrub_child_env(current_environment());
  environment["LC_ALL"] = "C";
  // A status that is killed while it refreshes the index would leave the index locked.
  environment["GIT_OPTIONAL_LOCKS"] = "0";
  // A file called "[id].tsx" is no pattern.
  environment["GIT_LITERAL_PATHSPECS"] = "1";
  return environment;
}

/// Trimmed, and nothing when git fails or says nothing.
std::optional<std::string> ask_git(const std::string& folder, const std::vector<std::string>& arguments,
                                   const CancelToken& cancel) {
  const auto output = run_git(folder, arguments, cancel);
  const std::string_view text = output ? trim(*output) : std::string_view();
  return text.empty() ? std::nullopt : std::optional(std::string(text));
}

/// The checkout that a git folder belongs to; the git folder itself when there is none.
std::string main_checkout(const std::string& git_folder, const CancelToken& cancel) {
  if (file_name(git_folder) == ".git") return parent_path(git_folder);
  const std::string config = join_path(git_folder, "config");
  const auto setting = ask_git(git_folder, {"config", "--file", config, "--get", "core.worktree"}, cancel);
  if (!setting) return git_folder;
  const std::string checkout = resolve_against(git_folder, *setting);
  const auto link = read_file(join_path(checkout, ".git"), 64 << 10);
  std::string_view target = link ? trim(*link) : std::string_view();
  const bool leads_back = skip_prefix(target, "gitdir:") &&
                          same_path(resolve_against(checkout, std::string(trim(target))), git_folder);
  return leads_back ? checkout : git_folder;
}

}  // namespace

Result<std::string> run_git(const std::string& folder, const std::vector<std::string>& arguments,
                            const CancelToken& cancel) {
  return TRY(run_git_capped(folder, arguments, SIZE_MAX, cancel)).text;
}

Result<CappedGitOutput> run_git_capped(const std::string& folder, const std::vector<std::string>& arguments,
                                       size_t limit, const CancelToken& cancel) {
  // A repository may name a program there, which git would start. Looking at a project runs nobody's code.
  ProcessCommand command{.program = "git",
                         .arguments = {"-c", "core.fsmonitor=false", "-C", folder},
                         .environment = git_environment()};
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  const auto result = TRY(run_process(command, {.timeout = 12s, .output = limit}, cancel));
  if (result.exit_code != 0 && !result.truncated) return fail("git command failed");
  return CappedGitOutput{to_utf8(result.output), result.truncated};
}

std::vector<std::string> split_nul_records(const CappedGitOutput& output) {
  std::string_view text = output.text;
  // Nothing, when there is no separator at all.
  if (output.truncated) text = text.substr(0, text.rfind('\0') + 1);
  std::vector<std::string> records;
  for (const std::string_view record : split(text, '\0'))
    if (!record.empty()) records.emplace_back(record);
  return records;
}

std::optional<std::string> find_git_toplevel(const std::string& folder, const CancelToken& cancel) {
  return ask_git(folder, {"rev-parse", "--show-toplevel"}, cancel);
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
  if (same_path(common, own)) return location;
  location.linked_worktree = true;
  location.root = to_utf8(main_checkout(absolute_normalized_path(common), cancel));
  return location;
}

std::optional<RepositoryLocation> known_repository_location(const std::string& folder) {
  const std::string place = absolute_normalized_path(folder);
  return location_cache().with([&](const LocationCache& cache) {
    const auto found = cache.find(place);
    const bool fresh = found != cache.end() && Clock::now() - found->second.time < cache_lifetime;
    return fresh ? std::optional(found->second.location) : std::nullopt;
  });
}

RepositoryLocation cached_repository_location(const std::string& folder, const CancelToken& cancel) {
  if (const auto known = known_repository_location(folder)) return *known;
  const std::string place = absolute_normalized_path(folder);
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
