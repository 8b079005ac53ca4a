#include "core/git/status.h"

#include <latch>
#include <ranges>

#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field git_file_status_fields[]{
    field<&GitFileStatus::file_path>("filePath"),
    field<&GitFileStatus::status>("status"),
    field<&GitFileStatus::code>("code"),
    field<&GitFileStatus::index_status>("indexStatus"),
    field<&GitFileStatus::worktree_status>("worktreeStatus"),
    field<&GitFileStatus::original_path>("originalPath"),
    field<&GitFileStatus::kind>("kind"),
};
constexpr FieldList GitFileStatus::fields = git_file_status_fields;
constexpr Field git_status_fields[]{
    field<&GitStatus::is_git_repository>("isGitRepository"),
    field<&GitStatus::repository_root>("repositoryRoot", Presence::or_null),
    field<&GitStatus::branch>("branch", Presence::or_null),
    field<&GitStatus::upstream>("upstream", Presence::or_null),
    field<&GitStatus::ahead>("ahead"),
    field<&GitStatus::behind>("behind"),
    field<&GitStatus::staged_count>("stagedCount"),
    field<&GitStatus::unstaged_count>("unstagedCount"),
    field<&GitStatus::untracked_count>("untrackedCount"),
    field<&GitStatus::conflicts_count>("conflictsCount"),
    field<&GitStatus::files>("files"),
    field<&GitStatus::files_truncated>("filesTruncated"),
    field<&GitStatus::untracked_truncated>("untrackedTruncated"),
    field<&GitStatus::additions>("additions"),
    field<&GitStatus::deletions>("deletions"),
    field<&GitStatus::refusal>("refusal"),
};
constexpr FieldList GitStatus::fields = git_status_fields;

namespace {

constexpr size_t output_limit = 2 << 20;
constexpr size_t row_limit = 2000;  // of changed and of new files

using Entries = std::vector<PorcelainEntry>;

PorcelainEntry new_untracked_entry(std::string_view path) {
  PorcelainEntry entry{.path = std::string(path), .index = "?", .worktree = "?"};
  entry.is_directory = entry.path.ends_with('/');
  entry.path.resize(entry.path.find_last_not_of('/') + 1);
  return entry;
}

std::pair<std::string, std::string> split_xy_status(std::string_view letters) {
  const std::string_view index = first_chars(letters, 1);
  const std::string_view worktree = first_chars(letters.substr(index.size()), 1);
  return {std::string(index.empty() ? "." : index), std::string(worktree.empty() ? "." : worktree)};
}

/// The rest of a record behind `count` blanks; nothing when it has fewer.
std::optional<std::string_view> behind_blanks(std::string_view record, size_t count) {
  for (; count > 0; count--) {
    const size_t blank = record.find(' ');
    if (blank == record.npos) return std::nullopt;
    record.remove_prefix(blank + 1);
  }
  return record;
}

/// "+3 -1"
void read_distance(std::string_view text, GitStatus& status) {
  const auto read = [](std::string_view token, char sign) {
    const auto number = token.starts_with(sign) ? parse_unsigned(token.substr(1)) : std::nullopt;
    return uint32_t(number && *number <= UINT32_MAX ? *number : 0);
  };
  const auto tokens = split(text, ' ');
  status.ahead = read(tokens[0], '+');
  if (tokens.size() > 1) status.behind = read(tokens[1], '-');
}

/// What stands before the files. False for other records.
bool read_header(std::string_view record, GitStatus& status) {
  if (skip_prefix(record, "# branch.head ")) {
    if (record != "(detached)") status.branch = record;
  } else if (skip_prefix(record, "# branch.upstream ")) {
    status.upstream = record;
  } else if (skip_prefix(record, "# branch.ab ")) {
    read_distance(record, status);
  } else {
    return false;
  }
  return true;
}

void count(const PorcelainEntry& entry, GitStatus& status) {
  if (entry.index == "U" || entry.worktree == "U") {
    status.conflicts_count++;
    return;
  }
  status.staged_count += entry.index != ".";
  status.unstaged_count += entry.worktree != ".";
}

void log_unlisted(const std::string& root, const Error& error) {
  log_warn("corvid_core::git", "could not list the changes of a repository",
           {{"root", root}, {"error", error.message}});
}

Entries list_changes(const std::string& root, const Result<Environment>& harmless, GitStatus& status,
                     const CancelToken& cancel) {
  // Git looks for new files in submodules only when it does so here, too.
  const char* new_files = exists(join_path(root, ".gitmodules")) ? "normal" : "no";
  const auto ask = [&]() -> Result<CappedGitOutput> {
    if (!harmless) return std::unexpected(harmless.error());
    return run_git_capped(root,
                          {"status", "--porcelain=v2", "--find-renames", "--branch",
                           fmt::format("--untracked-files={}", new_files), "-z"},
                          output_limit, cancel, &*harmless);
  };
  const auto output = ask();
  if (!output) {
    log_unlisted(root, output.error());
    status.files_truncated = true;
    return {};
  }
  const auto records = split_nul_records(*output);
  Entries entries;
  for (std::span<const std::string> rest = records; !rest.empty();) {
    if (read_header(rest.front(), status)) {
      rest = rest.subspan(1);
    } else if (auto entry = parse_porcelain_entry(rest); entry && entry->index != "?") {
      count(*entry, status);
      entries.push_back(*std::move(entry));
    }
  }
  status.files_truncated = output->truncated || entries.size() > row_limit;
  if (entries.size() > row_limit) entries.resize(row_limit);
  return entries;
}

/// Folders without a known file stand for all that is in them.
Entries collapse(const std::string& root, const std::vector<std::string>& paths, const CancelToken& cancel) {
  Entries entries;
  for (const std::string& path : paths | std::views::take(row_limit))
    if (!path.contains('/')) entries.push_back(new_untracked_entry(path));
  const auto output = run_git_capped(
      root, {"ls-files", "--others", "--exclude-standard", "--directory", "--no-empty-directory", "-z"},
      output_limit, cancel);
  const auto collapsed = output ? split_nul_records(*output) : std::vector<std::string>();
  for (const std::string& path : collapsed | std::views::take(row_limit))
    entries.push_back(new_untracked_entry(path));
  std::ranges::stable_sort(entries, {}, &PorcelainEntry::path);
  const auto doubled = std::ranges::unique(entries, {}, &PorcelainEntry::path);
  entries.erase(doubled.begin(), doubled.end());
  if (entries.size() > row_limit) entries.resize(row_limit);
  return entries;
}

Entries list_new_files(const std::string& root, GitStatus& status, const CancelToken& cancel) {
  const auto output =
      run_git_capped(root, {"ls-files", "--others", "--exclude-standard", "-z"}, output_limit, cancel);
  if (!output) {
    log_unlisted(root, output.error());
    status.untracked_truncated = true;
    return {};
  }
  const auto paths = split_nul_records(*output);
  status.untracked_count = uint32_t(paths.size());
  status.untracked_truncated = output->truncated || paths.size() > row_limit;
  if (status.untracked_truncated) return collapse(root, paths, cancel);
  Entries entries;
  for (const std::string& path : paths) entries.push_back(new_untracked_entry(path));
  return entries;
}

/// For the whole repository, whichever of its folders is given.
void add_line_totals(const std::string& folder, const Environment& harmless, GitStatus& status,
                     const CancelToken& cancel) {
  // Unlike `diff`, this doesn't first look at all files a second time. Comparing large ones takes much
  // memory.
  const auto output =
      run_git_capped(folder,
                     {"-c", "core.bigFileThreshold=32m", "diff-index", "--no-ext-diff", "--no-textconv",
                      "--no-relative", "--find-renames", "--shortstat", "HEAD"},
                     output_limit, cancel, &harmless);
  if (!output) return;
  // " 2 files changed, 3 insertions(+), 1 deletion(-)"
  for (const std::string_view part : split(trim(output->text), ',')) {
    const auto words = split(trim(part), ' ');
    if (words.size() < 2) continue;
    if (words[1].starts_with("insertion")) status.additions = parse_unsigned(words[0]).value_or(0);
    if (words[1].starts_with("deletion")) status.deletions = parse_unsigned(words[0]).value_or(0);
  }
}

/// Below the folder that was asked about, paths begin as that was written, whatever links lead there.
class ShownPaths {
 public:
  ShownPaths(const std::string& root, const std::string& folder)
      : root_(root), folder_(folder), place_(absolute_normalized_path(folder)) {}

  std::string show(const std::string& path) const {
    const std::string whole = join_path(root_, path);
    if (whole == place_ || !path_is_within(whole, place_)) return whole;
    return join_path(folder_, std::string_view(whole).substr(place_.size() + 1));
  }

 private:
  const std::string& root_;
  const std::string& folder_;
  const std::string place_;
};

GitFileStatus make_row(PorcelainEntry entry, std::string path) {
  const auto [status, code] = classify_git_status(entry.index, entry.worktree);
  return {.file_path = std::move(path),
          .status = std::string(status),
          .code = std::string(code),
          .index_status = std::move(entry.index),
          .worktree_status = std::move(entry.worktree),
          .original_path = std::move(entry.original_path),
          .kind = entry.is_directory ? "directory" : "file"};
}

}  // namespace

std::optional<PorcelainEntry> parse_porcelain_entry(std::span<const std::string>& records) {
  // How many blanks stand before the path, by the record's first letter.
  constexpr std::pair<char, size_t> forms[] = {{'1', 8}, {'2', 9}, {'u', 10}};
  const std::string_view record = records.front();
  records = records.subspan(1);
  if (record.starts_with('?')) return new_untracked_entry(record.substr(std::min<size_t>(record.size(), 2)));
  const auto form = std::ranges::find(forms, record[0], [](const auto& row) { return row.first; });
  const auto path = form == std::end(forms) ? std::nullopt : behind_blanks(record, form->second);
  if (!path) return std::nullopt;
  PorcelainEntry entry{.path = std::string(*path), .index = {}, .worktree = {}};
  std::tie(entry.index, entry.worktree) = split_xy_status(split(record, ' ')[1]);
  if (form->first == '2' && !records.empty()) {
    entry.original_path = records.front();
    records = records.subspan(1);
  }
  return entry;
}

GitFileState classify_git_status(std::string_view index, std::string_view worktree) {
  constexpr struct {
    char letter;
    GitFileState state;
  } by_letter[] = {
      {'U', {"conflict", "C"}}, {'D', {"deleted", "D"}}, {'R', {"renamed", "R"}},
      {'C', {"renamed", "R"}},  {'A', {"added", "A"}},
  };
  const std::string both = fmt::format("{}{}", index, worktree);
  if (both == "??") return {"untracked", "U"};
  if (both == "AA" || both == "DD") return {"conflict", "C"};
  for (const auto& [letter, state] : by_letter)
    if (both.contains(letter)) return state;
  return {"modified", "M"};
}

GitStatus git_status(const std::string& folder, LineTotals totals, const CancelToken& cancel) {
  Result<std::string> root;
  Result<Environment> harmless;
  GitStatus news, lines;
  Entries new_files;
  std::latch is_harmless(1);
  TaskGroup runs(cancel);
  // Without a thread for it, this one does the work.
  const auto run_beside = [&](const char* name, const std::function<void()>& work) {
    if (!runs.start(name, work)) work();
  };
  // This takes longest and needn't know the root.
  run_beside("git lines", [&] {
    harmless = harmless_git_environment(folder, runs.token());
    is_harmless.count_down();
    if (harmless && totals == LineTotals::counted) add_line_totals(folder, *harmless, lines, runs.token());
  });
  root = find_git_toplevel(folder, cancel);
  if (!root) return {.refusal = git_refusal(root)};
  run_beside("git new files", [&] { new_files = list_new_files(*root, news, runs.token()); });
  GitStatus status{.is_git_repository = true, .repository_root = *root};
  is_harmless.wait();
  Entries entries = list_changes(*root, harmless, status, cancel);
  runs.wait();
  status.untracked_count = news.untracked_count;
  status.untracked_truncated = news.untracked_truncated;
  status.files_truncated |= news.untracked_truncated;
  status.additions = lines.additions;
  status.deletions = lines.deletions;

  std::ranges::move(new_files, std::back_inserter(entries));
  std::ranges::stable_sort(entries, {}, &PorcelainEntry::path);
  const ShownPaths paths(*root, folder);
  for (PorcelainEntry& entry : entries) {
    std::string path = paths.show(entry.path);
    status.files.push_back(make_row(std::move(entry), std::move(path)));
  }
  return status;
}

UntrackedFiles list_untracked_files(const std::string& root, const std::string& folder, uint64_t limit,
                                    const CancelToken& cancel) {
  std::vector<std::string> arguments{"ls-files", "--others", "--exclude-standard", "-z"};
  if (folder != root) {
    if (!path_is_within(folder, root)) return {};
    arguments.insert(arguments.end(), {"--", folder.substr(root.size() + 1) + '/'});
  }
  const auto output = run_git_capped(root, arguments, 1 << 20, cancel);
  if (!output) return {};
  auto paths = split_nul_records(*output);
  // Other repositories.
  std::erase_if(paths, [](const std::string& path) { return path.ends_with('/'); });
  const size_t size = std::clamp<uint64_t>(limit, 1, 500);
  UntrackedFiles untracked{.files = {}, .truncated = output->truncated || paths.size() > size};
  for (const std::string& path : paths | std::views::take(size)) {
    GitFileStatus file = make_row(new_untracked_entry(path), join_path(root, path));
    file.code = "A";
    untracked.files.push_back(std::move(file));
  }
  return untracked;
}

}  // namespace corvid
