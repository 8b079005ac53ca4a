/*
 * Lists the files of a project and, given a query, ranks them by how well their paths fit. The
 * names come from git, or from a walk through the folders where git can't tell; repositories
 * inside the folder are listed in the same way, and their names are appended with the way to them
 * in front. All names stay in one text, each closed by a NUL, and the later steps work on views
 * into it, so that text must outlive them. Whether a file still exists is asked last, as names are
 * picked for the answer.
 */
#include "core/files/index.h"

#include <algorithm>

#include "base/parallel.h"
#include "base/text.h"
#include "core/files/rules.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "core/git/submodules.h"
#include "os/file.h"
#include "os/folder_tree.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

using namespace std::string_view_literals;

constexpr size_t most_files = 500'000;
constexpr size_t most_listed = 5'000;
constexpr size_t most_matches = 50;
constexpr int deepest_level = 8;
constexpr size_t longest_git_output = 64 << 20;

/// Tens of thousands of names, so they stay in one piece of text.
struct FileNames {
  std::string text;          // each with a NUL behind it
  bool may_be_gone = false;  // git also lists what was deleted
};

// For folders that git doesn't know. Follows no link.
FileNames walk(const std::string& root, const CancelToken& cancel) {
  struct Folder {
    std::string place;
    int level;
  };
  FileNames files;
  size_t count = 0;
  const auto tree = FolderTree::open(root);
  std::vector<Folder> pending;
  if (tree) pending.push_back({"", 0});
  while (!pending.empty() && !cancel.cancelled()) {
    const Folder folder = std::move(pending.back());
    pending.pop_back();
    for (const FolderEntry& entry : tree->list(folder.place).value_or(std::vector<FolderEntry>())) {
      if (entry.name.starts_with('.') || is_noise_name(entry.name)) continue;
      std::string place = folder.place.empty() ? entry.name : folder.place + '/' + entry.name;
      // The root has level 0 and folders of level 8 are still listed, so 1/2/3/4/5/6/7/8/deep is
      // found, but a ninth folder below them isn't entered.
      if (entry.kind == FileKind::folder && folder.level < deepest_level)
        pending.push_back({std::move(place), folder.level + 1});
      if (entry.kind != FileKind::file) continue;
      if (count++ >= most_files) return files;
      (files.text += to_utf8(place)) += '\0';
    }
  }
  return files;
}

/// With one thread, one git runs at a time.
FileNames find_files(const std::string& folder, size_t threads, const CancelToken& cancel);

/// Of other repositories in a folder, git tells only that they are there.
void add_inner_files(const std::string& folder, std::vector<std::string> repositories, FileNames& files,
                     size_t threads, const CancelToken& cancel) {
  const std::string root = absolute_normalized_path(folder);
  // Each repository has its own slot, so the threads share only the size, and the names keep the
  // order of the repositories whichever thread ends first.
  std::vector<std::string> inner(repositories.size());
  std::atomic<size_t> size = files.text.size();
  for_each_in_parallel(
      repositories.size(),
      [&](size_t i) {
        if (size > longest_git_output) return;
        const std::string place = absolute_normalized_path(repositories[i]);
        const auto below = path_below(place, root);  // a repository's files may name any other place
        if (!below) return;
        const FileNames names = find_files(place, /*threads=*/1, cancel);
        for (std::string_view rest = names.text; !rest.empty();) {
          // Every name must have its NUL: without one, npos + 1 is 0 and the loop would never end.
          // From known/inner, "c" becomes "known/inner/c".
          const size_t end = rest.find('\0') + 1;
          ((inner[i] += to_utf8(*below)) += '/') += rest.substr(0, end);
          rest.remove_prefix(end);
        }
        size += inner[i].size();
      },
      threads);
  for (std::string& names : inner) files.text += std::exchange(names, {});
}

FileNames find_files(const std::string& folder, size_t threads, const CancelToken& cancel) {
  // Git would wait for them.
  if (!RemoteDisks().silent_below(absolute_normalized_path(folder)).empty()) return walk(folder, cancel);
  Result<CappedGitOutput> listed;
  Result<std::string> top;  // asked for first: git fails soonest there
  Result<std::vector<std::string>> repositories;
  for_each_in_parallel(
      3,
      [&](size_t question) {
        if (question == 0) top = find_git_toplevel(folder, cancel);
        // With one thread the first question is answered by now, and without a repository the
        // other two are spared. With more threads another one may still be writing `top`, so it
        // must not be read then.
        if (threads == 1 && !top) return;
        if (question == 1)
          listed = run_git_capped(folder, {"ls-files", "--cached", "--others", "--exclude-standard", "-z"},
                                  longest_git_output, cancel);
        if (question == 2)
          repositories = find_submodules(folder, [&](const auto& place, const auto& arguments) {
            return run_git_for_bytes(place, arguments, longest_git_output, cancel);
          });
      },
      threads);
  // A repository's settings may name any other folder as the one it is about.
  if (!listed || !top) return walk(folder, cancel);
  FileNames files{.text = std::move(listed->text), .may_be_gone = true};
  files.text.resize(files.text.rfind('\0') + 1);  // without one that was cut off
  auto inner = std::move(repositories).value_or(std::vector<std::string>());
  // Those that aren't submodules stand there as folders.
  for (size_t end = files.text.find("/\0"sv); end != files.text.npos;
       end = files.text.find("/\0"sv, end + 1)) {
    // In "a\0new/\0" the slash is at 5 and the NUL before it at 1, which gives "new" from 2 on.
    // For the first name rfind finds nothing, and npos + 1 makes begin 0.
    const size_t begin = files.text.rfind('\0', end) + 1;
    inner.push_back(join_path(folder, std::string_view(files.text).substr(begin, end - begin)));
  }
  if (!inner.empty()) add_inner_files(folder, std::move(inner), files, threads, cancel);
  return files;
}

struct Name {
  std::string_view shown;
  std::string_view lower;
};

/// `lower` has the same names in lower case.
std::vector<Name> split_names(std::string_view shown, std::string_view lower) {
  std::vector<Name> names;
  while (!shown.empty()) {
    // Each side is cut at its own NUL, as a name can have another number of bytes in lower case.
    const Name name{shown.substr(0, shown.find('\0')), lower.substr(0, lower.find('\0'))};
    shown.remove_prefix(name.shown.size() + 1);
    lower.remove_prefix(name.lower.size() + 1);
    // A file in conflict stands there several times.
    if (names.empty() || names.back().shown != name.shown) names.push_back(name);
  }
  return names;
}

// Also drops the entries that git lists for inner repositories, since those are folders; their
// files are listed under names of their own.
bool is_there(const std::string& folder, const FileNames& files, std::string_view name) {
  if (!files.may_be_gone || name.contains("\ufffd")) return true;  // whose bytes we don't know
  const auto info = link_info(join_path(folder, name));
  return info && info->kind != FileKind::folder;
}

/// In lower case.
struct Word {
  std::string text;
  std::vector<std::string> letters;

  explicit Word(std::string_view word) : text(to_lower(word)) {
    for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(letters.back().size()))
      letters.emplace_back(first_chars(rest, 1));
  }
};

// Nothing when the letters don't occur in this order.
std::optional<int> score_of(std::string_view file, const Word& word) {
  // Takes each letter at its first place behind the one before. A word in one piece scores by its
  // last occurrence: "app" gets 1000 - 8 = 992 in src/app/app.ts. Otherwise a narrow spread
  // counts: in x/a-p-p.md the letters lie at 2, 4 and 6, which makes 500 - 4 = 496.
  size_t first = file.npos, last = 0, next = 0;
  for (const std::string& letter : word.letters) {
    last = file.find(letter, next);
    if (last == file.npos) return std::nullopt;
    first = std::min(first, last);
    next = last + letter.size();
  }
  if (const size_t at = file.rfind(word.text); at != file.npos) return 1000 - static_cast<int>(at);
  return 500 - static_cast<int>(last - first);
}

struct Match {
  int score;
  std::string_view file;
};

// The order of the heap, whose top is thus the best match. Equal scores go by path, the smaller
// first, so the order of the listing doesn't matter.
bool is_worse(const Match& a, const Match& b) {
  return a.score != b.score ? a.score < b.score : a.file > b.file;
}

std::vector<Match> find_matches(const std::vector<Name>& names, const std::vector<Word>& words,
                                const CancelToken& cancel) {
  std::vector<Match> matches;
  for (const Name& name : names) {
    if (cancel.cancelled()) return {};
    Match match{.score = 0, .file = name.shown};
    const bool fits = std::ranges::all_of(words, [&](const Word& word) {
      const auto score = score_of(name.lower, word);
      match.score += score.value_or(0);
      return score.has_value();
    });
    if (fits) matches.push_back(match);
  }
  return matches;
}

std::vector<std::string> best_matches(const std::string& folder, const FileNames& files,
                                      std::string_view query, const CancelToken& cancel) {
  const std::string lower = to_lower(files.text);
  const std::vector<Name> names = split_names(files.text, lower);
  const auto find = [&](const std::vector<Word>& words) {
    std::vector<std::string> best;
    std::vector<Match> matches = find_matches(names, words, cancel);
    // A heap instead of a full sort: only the best are taken out, and only for these is the disk
    // asked whether the file is there.
    std::ranges::make_heap(matches, is_worse);
    for (; !matches.empty() && best.size() < most_matches; matches.pop_back()) {
      std::ranges::pop_heap(matches, is_worse);
      if (is_there(folder, files, matches.back().file)) best.emplace_back(matches.back().file);
    }
    return best;
  };
  // The whole query goes first, blanks included. Only when that gives nothing is it split: "main
  // src" then finds src/main.ts with 996 + 1000 points.
  std::vector<std::string> best = find({Word(query)});
  if (!best.empty()) return best;
  std::vector<Word> words;
  const std::string apart = collapse_whitespace(query);
  for (const std::string_view word : split(apart, ' ')) words.emplace_back(word);
  return find(words);
}

}  // namespace

FileIndex build_file_index(const std::string& folder, std::string_view query, const CancelToken& cancel) {
  const FileNames files = find_files(folder, /*threads=*/8, cancel);
  query = trim(query);
  if (!query.empty()) return {.files = best_matches(folder, files, query, cancel)};
  FileIndex index;
  for (const Name& name : split_names(files.text, files.text)) {
    if (!is_there(folder, files, name.shown)) continue;
    // Set when one more existing file turns up after the 5,000th, so exactly 5,000 files don't
    // count as cut off.
    index.truncated = index.files.size() == most_listed;
    if (index.truncated) break;
    index.files.emplace_back(name.shown);
  }
  return index;
}

}  // namespace corvid
