#include "core/files/index.h"

#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "core/files/rules.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "os/folder_tree.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

constexpr size_t most_files = 500'000;
constexpr size_t most_listed = 5'000;
constexpr size_t most_matches = 50;
constexpr int deepest_level = 8;
constexpr size_t longest_git_output = 64 << 20;

std::vector<std::string> without_repeats(std::vector<std::string> files) {
  std::unordered_set<std::string> seen;
  std::erase_if(files, [&](const std::string& file) { return !seen.insert(file).second; });
  if (files.size() > most_files) files.resize(most_files);
  return files;
}

// For folders that git doesn't know. Follows no link.
std::vector<std::string> walk(const std::string& root, const CancelToken& cancel) {
  struct Folder {
    std::string place;
    int level;
  };
  std::vector<std::string> files;
  const auto tree = FolderTree::open(root);
  std::vector<Folder> pending;
  if (tree) pending.push_back({"", 0});
  while (!pending.empty() && !cancel.cancelled()) {
    const Folder folder = std::move(pending.back());
    pending.pop_back();
    for (const FolderEntry& entry : tree->list(folder.place).value_or(std::vector<FolderEntry>())) {
      if (entry.name.starts_with('.') || is_noise_name(entry.name)) continue;
      std::string place = folder.place.empty() ? entry.name : folder.place + '/' + entry.name;
      if (entry.kind == FileKind::folder && folder.level < deepest_level)
        pending.push_back({std::move(place), folder.level + 1});
      if (entry.kind != FileKind::file) continue;
      if (files.size() >= most_files) return files;
      files.push_back(to_utf8(place));
    }
  }
  return files;
}

std::vector<std::string> find_files(const std::string& folder, const CancelToken& cancel) {
  // Git would wait for them.
  if (!RemoteDisks().silent_below(absolute_normalized_path(folder)).empty()) return walk(folder, cancel);
  const auto listed = run_git_capped(folder, {"ls-files", "--cached", "--others", "--exclude-standard", "-z"},
                                     longest_git_output, cancel);
  // A repository's settings may name any other folder as the one it is about.
  const bool is_about_folder = listed && find_git_toplevel(folder, cancel);
  return is_about_folder ? without_repeats(split_nul_records(*listed)) : walk(folder, cancel);
}

struct Match {
  int score;
  const std::string* file;
};

// Both in lower case. Nothing when the letters don't occur in this order.
std::optional<int> score_of(std::string_view file, std::string_view query) {
  if (const size_t at = file.rfind(query); at != file.npos) return 1000 - static_cast<int>(at);
  size_t first = file.npos, last = 0, next = 0;
  for (size_t at = 0; at < query.size();) {
    // A whole character at a time.
    const std::string_view letter = first_chars(query.substr(at), 1);
    last = file.find(letter, next);
    if (last == file.npos) return std::nullopt;
    first = std::min(first, last);
    next = last + letter.size();
    at += letter.size();
  }
  return 500 - static_cast<int>(last - first);
}

std::vector<std::string> best_matches(const std::vector<std::string>& files, std::string_view query,
                                      const CancelToken& cancel) {
  const std::string wanted = to_lower(query);
  std::vector<Match> matches;
  for (const std::string& file : files) {
    if (cancel.cancelled()) return {};
    if (const auto score = score_of(to_lower(file), wanted)) matches.push_back({*score, &file});
  }
  const size_t count = std::min(matches.size(), most_matches);
  std::ranges::partial_sort(matches, matches.begin() + static_cast<ptrdiff_t>(count),
                            [](const Match& a, const Match& b) {
                              return a.score != b.score ? a.score > b.score : *a.file < *b.file;
                            });
  std::vector<std::string> best;
  for (size_t i = 0; i < count; ++i) best.push_back(*matches[i].file);
  return best;
}

}  // namespace

FileIndex build_file_index(const std::string& folder, std::string_view query, const CancelToken& cancel) {
  FileIndex index{.files = find_files(folder, cancel)};
  query = trim(query);
  if (!query.empty()) return {.files = best_matches(index.files, query, cancel)};
  index.truncated = index.files.size() > most_listed;
  if (index.truncated) index.files.resize(most_listed);
  return index;
}

}  // namespace corvid
