/*
 * Finds the repository and path of one file, asks git status what happened to it, and turns that
 * into a patch or a word that says why there is none. Tracked files go through git diff, whose
 * output is then cut down to the one file; untracked ones are read from the disk and get a patch
 * made here. The status is settled first, since it decides which way is taken and whether the file
 * is compared as one in conflict.
 */
#include "core/git/diff.h"

#include "base/text.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "core/git/status.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field git_file_diff_fields[]{
    field<&GitFileDiff::supported>("supported"), field<&GitFileDiff::kind>("kind"),
    field<&GitFileDiff::status>("status"),       field<&GitFileDiff::patch>("patch"),
    field<&GitFileDiff::additions>("additions"), field<&GitFileDiff::deletions>("deletions"),
    field<&GitFileDiff::truncated>("truncated"),
};
constexpr FieldList GitFileDiff::fields = git_file_diff_fields;

namespace {

// Git's output is cut at 2 MiB and shown as truncated, while a new file above 256 KiB is refused
// as a whole.
constexpr size_t patch_limit = 2 << 20;
constexpr size_t new_file_limit = 256 << 10;

/// As git writes names that would break its lines.
std::string quote_if_needed(const std::string& path) {
  // Both strings run in step: a tab is at index 2 in the first, and so is its letter t in the
  // second.
  constexpr std::string_view special = "\a\b\t\n\v\f\r\"\\", letters = "abtnvfr\"\\";
  std::string quoted = "\"";
  for (const char c : path) {
    if (const size_t at = special.find(c); at != special.npos)
      quoted.append({'\\', letters[at]});
    else if ((c >= 0 && c < ' ') || c == '\x7F')
      quoted += fmt::format("\\{:03o}", int{c});
    else
      quoted += c;
  }
  // Only the opening quote has been added if nothing was escaped, and then the name is returned
  // bare. Bytes above 127 aren't escaped, so "ü" alone stays unquoted.
  return quoted.size() == path.size() + 1 ? path : quoted + '"';
}

/// The file and its repository.
struct Place {
  std::string root;
  std::string file;
  // Empty if the file is the top folder itself or lies outside it.
  std::string path;  // from the root on

  /// What is there, without following links: neither the file's own nor one on the way, behind which it is
  /// gone.
  Result<FileInfo> info() const {
    if (absolute_path_of_name(file) != file) return fail(ErrorKind::not_found, "{} is behind a link", file);
    return link_info(file);
  }
};

std::optional<Place> find_place(const GitDiffOptions& options, const CancelToken& cancel) {
  auto root = find_git_toplevel(options.folder, cancel);
  if (!root) root = find_git_toplevel(parent_path(options.file), cancel);
  if (!root) return std::nullopt;
  Place place{.root = *root, .file = options.file, .path = {}};
  const std::string top = absolute_normalized_path(*root);
  // With the top folder "/r", "/r/a/b" gives "a/b".
  if (place.file != top && path_is_within(place.file, top)) place.path = place.file.substr(top.size() + 1);
  return place;
}

std::optional<PorcelainEntry> find_change(const Place& place, const std::string& scope,
                                          const CancelToken& cancel) {
  // Renames are off, so a moved file comes as added, and diff_known_file makes it renamed if the
  // old path is known. The output has no cap, because a cut could leave half a record.
  const auto output = run_git_capped(
      place.root,
      {"status", "--porcelain=v2", "--no-renames", "--untracked-files=normal", "-z", "--", place.path},
      SIZE_MAX, cancel);
  const auto records = output ? split_nul_records(*output) : std::vector<std::string>();
  std::optional<PorcelainEntry> change;
  // The parser shortens rest by what it has read; nothing else moves the loop on.
  for (std::span<const std::string> rest = records; !rest.empty();) {
    const auto entry = parse_porcelain_entry(rest);
    // Where a folder and a file take each other's place, git also tells of the files in the folder.
    if (entry && entry->path.starts_with(place.path + '/')) continue;
    // What only the index has forgotten comes twice: deleted there, and new on the disk.
    const bool is_new_file =
        entry && entry->index == "?" && !entry->is_directory && entry->path == place.path;
    // The first entry wins, except that "unstaged" prefers the new file: one removed from the
    // index but still on the disk is deleted for "all" and untracked for "unstaged".
    if (entry && (!change || (is_new_file && scope == "unstaged"))) change = entry;
  }
  return change;
}

void count_diff_lines(GitFileDiff& diff) {
  for (const std::string_view line : split(*diff.patch, '\n')) {
    if (line.starts_with("+++") || line.starts_with("---")) continue;
    diff.additions += line.starts_with('+');
    diff.deletions += line.starts_with('-');
  }
}

GitFileDiff show_patch(std::string status, std::string patch, bool truncated = false) {
  GitFileDiff diff{.supported = true,
                   .kind = "text",
                   .status = std::move(status),
                   .patch = std::move(patch),
                   .truncated = truncated};
  count_diff_lines(diff);
  return diff;
}

GitFileDiff diff_new_file(const Place& place, const std::string& status) {
  const auto say = [&](const char* kind) { return GitFileDiff{.kind = kind, .status = status}; };
  const auto info = place.info();
  if (!info) return say("unsupported");
  // Git stores a link as its target text under mode 120000, so the patch shows that text.
  if (info->kind == FileKind::link) {
    const auto target = read_link(place.file);
    return target ? show_patch(status, synthesize_new_file_diff(place.path, to_utf8(*target), "120000"))
                  : say("unsupported");
  }
  const auto text = read_file(place.file, new_file_limit);
  if (!text) return say(text.error().kind == ErrorKind::too_large ? "too_large" : "unsupported");
  if (text->empty()) return say("no_changes");
  if (!is_utf8(*text) || text->contains('\0')) return say("binary");
  return show_patch(status, synthesize_new_file_diff(place.path, *text));
}

Result<CappedGitOutput> compare(const Place& place, const GitDiffOptions& options, bool in_conflict,
                                const std::vector<std::string>& paths, const CancelToken& cancel) {
  std::vector<std::string> arguments{
      "diff", "--no-color", "--no-ext-diff", "--no-textconv",
      fmt::format("--unified={}", std::min(options.context, max_diff_context))};
  if (options.whitespace == Whitespace::ignored) arguments.emplace_back("--ignore-all-space");
  // A file may seem to have become one of those in a folder that has taken its name.
  if (paths.size() == 1) arguments.emplace_back("--no-renames");
  const auto run = [&](const std::vector<std::string>& versions) {
    std::vector<std::string> all = arguments;
    all.insert(all.end(), versions.begin(), versions.end());
    all.emplace_back("--");
    all.insert(all.end(), paths.begin(), paths.end());
    return run_git_capped(place.root, all, patch_limit, cancel);
  };
  // Both sides of a conflict are in the index: neither it nor the file can be compared with that.
  if (!in_conflict && options.scope == "staged") return run({"--cached"});
  if (!in_conflict && options.scope == "unstaged") return run({});
  // Serves "all" and every conflict. A failure is returned as it is if HEAD exists; otherwise
  // there is no commit yet to compare with.
  auto output = run({"HEAD"});
  if (output || ask_git(place.root, {"rev-parse", "--verify", "--quiet", "HEAD"}, cancel)) return output;
  // Before the first commit everything is new.
  const auto empty_tree = ask_git(place.root, {"hash-object", "-t", "tree", "--stdin"}, cancel);
  return empty_tree ? run({*empty_tree}) : std::move(output);
}

GitFileDiff diff_known_file(const Place& place, std::string status, const GitDiffOptions& options,
                            const CancelToken& cancel) {
  auto original = options.original_path;
  // A missing original becomes "", which the check refuses, so it is dropped like an unusable one.
  if (original == place.path || !is_path_in_repository(original.value_or(""))) original.reset();
  std::vector<std::string> paths{place.path};
  if (original) {
    paths.insert(paths.begin(), *original);
    if (status == "added") status = "renamed";
  }
  auto output = compare(place, options, status == "conflict", paths, cancel);
  const auto say = [&](const char* kind) { return GitFileDiff{.kind = kind, .status = status}; };
  if (!output) return say("unsupported");
  std::string patch = patch_of_file(output->text, place.path);
  // The last commit knows it by its old name only.
  if (patch.empty() && original && status == "deleted") patch = patch_of_file(output->text, *original);
  // The cut only matters if this file's part is the last of the output; one that is followed by
  // another part is whole.
  const bool truncated = output->truncated && output->text.ends_with(patch);
  // Without a hunk there is nothing to show: a pure rename or a change of mode answers
  // "no_changes".
  if (patch.contains("\n@@ ")) return show_patch(status, std::move(patch), truncated);
  const bool is_binary = patch.contains("Binary files") || patch.contains("GIT binary patch");
  return say(is_binary ? "binary" : "no_changes");
}

}  // namespace

// ".." counts only as a whole name, so "a..b" passes.
bool is_path_in_repository(std::string_view path) {
  const auto names = split(path, '/');
  return !path.empty() && !path.starts_with('/') && !path.contains('\0') && !std::ranges::count(names, "..");
}

// Cuts the patch at each line that starts with "diff --", which can't be file content, as lines in
// a hunk begin with a space, "+", "-" or a backslash. Keeps the parts for this path.
std::string patch_of_file(std::string_view patch, const std::string& path) {
  const std::string name = to_utf8(path);
  const std::string head =
      fmt::format("diff --git {} {}\n", quote_if_needed("a/" + name), quote_if_needed("b/" + name));
  const std::string moved = fmt::format(" to {}\n", quote_if_needed(name));
  std::string kept;
  while (!patch.empty()) {
    // The end is one past the newline before the next part. For the last part find gives npos, so
    // size - 1 is taken and the end is the size; the loop's check for empty keeps that from
    // wrapping.
    const size_t end = std::min(patch.find("\ndiff --"), patch.size() - 1) + 1;
    const std::string_view part = patch.substr(0, end), fields = part.substr(0, part.find("\n@@ "));
    // An unmoved file has its name on both sides of the head; a moved one has the old name first
    // and is found by its "rename to" or "copy to" field. Another kind of head, such as "diff
    // --cc", is kept without a look at the name.
    if (!part.starts_with("diff --git ") || part.starts_with(head) || fields.contains("\nrename" + moved) ||
        fields.contains("\ncopy" + moved))
      kept += part;
    patch.remove_prefix(end);
  }
  return kept;
}

std::string synthesize_new_file_diff(std::string_view path, std::string_view text, std::string_view mode) {
  const bool ends_line = text.ends_with('\n');
  // The last newline ends a line and doesn't start another: "one\ntwo\n" counts as two lines in
  // the hunk's head.
  if (ends_line) text.remove_suffix(1);
  const auto lines = split(text, '\n');
  const std::string old_name = quote_if_needed(fmt::format("a/{}", path));
  const std::string new_name = quote_if_needed(fmt::format("b/{}", path));
  std::string patch =
      fmt::format("diff --git {} {}\nnew file mode {}\n--- /dev/null\n+++ {}\n@@ -0,0 +1,{} @@", old_name,
                  new_name, mode, new_name, lines.size());
  for (const std::string_view line : lines) patch.append("\n+").append(line);
  if (!ends_line) patch += "\n\\ No newline at end of file";
  return patch;
}

GitFileDiff git_file_diff(const GitDiffOptions& options, const CancelToken& cancel) {
  const auto place = find_place(options, cancel);
  if (!place) return {.kind = "unsupported"};
  const auto info = place->info();
  const bool is_folder = info && info->kind == FileKind::folder;
  if (place->path.empty()) return {.kind = is_folder ? "directory" : "unsupported"};
  const auto change = find_change(*place, options.scope, cancel);
  // Git knows another repository as a file, and may miss one where a folder is now.
  if (is_folder && (!change || change->path != place->path || change->is_directory))
    return {.kind = "directory"};
  // A path that status doesn't list is unchanged or ignored if it is on the disk, and unknown if
  // not.
  if (!change) return {.kind = info ? "no_changes" : "unsupported"};
  const std::string status(classify_git_status(change->index, change->worktree).status);
  if (status != "untracked") {
    GitFileDiff diff = diff_known_file(*place, status, options, cancel);
    if (is_folder && diff.kind == "no_changes") diff.kind = "directory";  // they are inside that repository
    return diff;
  }
  // The index doesn't hold an untracked file, so there is nothing staged to compare.
  if (options.scope == "staged") return {.kind = "no_changes", .status = status};
  return diff_new_file(*place, status);
}

}  // namespace corvid
