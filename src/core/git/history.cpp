#include "core/git/history.h"

#include "base/parallel.h"
#include "base/text.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "os/path.h"

namespace corvid {

constexpr Field history_commit_fields[]{
    field<&GitHistoryCommit::sha>("sha"),
    field<&GitHistoryCommit::short_sha>("shortSha"),
    field<&GitHistoryCommit::parents>("parents"),
    field<&GitHistoryCommit::author>("author"),
    field<&GitHistoryCommit::author_email>("authorEmail"),
    field<&GitHistoryCommit::date>("date"),
    field<&GitHistoryCommit::subject>("subject"),
    field<&GitHistoryCommit::refs>("refs"),
};
constexpr FieldList GitHistoryCommit::fields = history_commit_fields;
constexpr Field commit_file_fields[]{
    field<&GitCommitFile::path>("path"),
    field<&GitCommitFile::old_path>("oldPath", Presence::or_null),
    field<&GitCommitFile::status>("status"),
    field<&GitCommitFile::additions>("additions"),
    field<&GitCommitFile::deletions>("deletions"),
    field<&GitCommitFile::binary>("binary"),
};
constexpr FieldList GitCommitFile::fields = commit_file_fields;
constexpr Field commit_details_fields[]{
    field<&GitCommitDetails::commit, &GitHistoryCommit::sha>("sha"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::short_sha>("shortSha"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::parents>("parents"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::author>("author"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::author_email>("authorEmail"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::date>("date"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::subject>("subject"),
    field<&GitCommitDetails::commit, &GitHistoryCommit::refs>("refs"),
    field<&GitCommitDetails::body>("body"),
    field<&GitCommitDetails::additions>("additions"),
    field<&GitCommitDetails::deletions>("deletions"),
    field<&GitCommitDetails::files>("files"),
};
constexpr FieldList GitCommitDetails::fields = commit_details_fields;

namespace {

// Nobody writes such, but a stranger's repository may have messages of any length.
constexpr size_t longest_history = 8 << 20;
constexpr size_t longest_message = 1 << 20;
constexpr size_t longest_subject = 1000;
constexpr size_t longest_file_list = 4 << 20;  // some 60,000 files
constexpr size_t longest_patch = 16 << 20;

/// What make_commit takes, with a NUL between them. The subject is last, as it may be cut off.
std::string commit_format(std::string_view more) {
  return fmt::format("--pretty=format:%H%x00%h%x00%P%x00%an%x00%ae%x00%aI%x00%D%x00%s{}", more);
}
constexpr size_t commit_parts = 8;

/// At most `count` pieces; the last one keeps further NULs.
std::vector<std::string_view> split_parts(std::string_view record, size_t count) {
  std::vector<std::string_view> parts;
  while (parts.size() + 1 < count && record.contains('\0')) {
    parts.push_back(record.substr(0, record.find('\0')));
    record.remove_prefix(parts.back().size() + 1);
  }
  parts.push_back(record);
  return parts;
}

std::vector<std::string> split_list(std::string_view text, char separator) {
  std::vector<std::string> items;
  for (const std::string_view piece : split(text, separator))
    if (!trim(piece).empty()) items.emplace_back(trim(piece));
  return items;
}

GitHistoryCommit make_commit(std::span<const std::string_view> parts) {
  return {.sha = std::string(parts[0]),
          .short_sha = std::string(parts[1]),
          .parents = split_list(parts[2], ' '),
          .author = std::string(parts[3]),
          .author_email = std::string(parts[4]),
          .date = std::string(parts[5]),
          .subject = std::string(first_chars(parts[7], longest_subject)),
          .refs = split_list(parts[6], ',')};
}

/// As git takes nothing else for: the bytes of a picture have an id, too.
std::optional<std::string> commit_name(std::string_view id) {
  const bool is_id = id.size() >= 4 && id.size() <= 64 && std::ranges::all_of(id, [](char c) {
                       return std::isxdigit(static_cast<unsigned char>(c));
                     });
  return is_id ? std::optional(fmt::format("{}^{{commit}}", id)) : std::nullopt;
}

/// Merges are compared with their first parent: otherwise git tells only what both sides had differently.
std::vector<std::string> show(const std::string& commit, std::vector<std::string> options) {
  options.insert(options.begin(), {"show", "--format=", "--diff-merges=first-parent", "--find-renames"});
  options.push_back(commit);
  return options;
}

std::string_view status_word(std::string_view letter) {
  constexpr std::pair<char, std::string_view> words[] = {
      {'A', "added"}, {'C', "copied"}, {'D', "deleted"}, {'R', "renamed"}};
  const auto word = std::ranges::find(words, letter[0], [](const auto& row) { return row.first; });
  return word == std::end(words) ? "modified" : word->second;
}

/// Records of --name-status: "M", "path", and "R100", "old path", "path".
std::vector<GitCommitFile> parse_files(const std::vector<std::string>& tokens) {
  std::vector<GitCommitFile> files;
  for (size_t i = 0; i + 1 < tokens.size(); i += 2) {
    const std::string& letter = tokens[i];
    const bool has_two = (letter[0] == 'R' || letter[0] == 'C') && i + 2 < tokens.size();
    GitCommitFile& file = files.emplace_back();
    file.status = status_word(letter);
    if (has_two) file.old_path = tokens[++i];
    file.path = tokens[i + 1];
  }
  return files;
}

struct LineCounts {
  uint64_t additions;
  uint64_t deletions;
  bool binary;
};

/// Records of --numstat: "1\t2\tpath", and "1\t2\t", "old path", "path".
std::unordered_map<std::string, LineCounts> parse_counts(const std::vector<std::string>& tokens) {
  std::unordered_map<std::string, LineCounts> counts;
  for (size_t i = 0; i < tokens.size(); i++) {
    const auto columns = split(tokens[i], '\t');
    if (columns.size() < 3) continue;
    const LineCounts lines{.additions = parse_unsigned(columns[0]).value_or(0),
                           .deletions = parse_unsigned(columns[1]).value_or(0),
                           .binary = columns[0] == "-" || columns[1] == "-"};
    std::string path = tokens[i].substr(columns[0].size() + columns[1].size() + 2);
    if (path.empty() && i + 2 < tokens.size()) path = tokens[i += 2];
    counts.insert_or_assign(std::move(path), lines);
  }
  return counts;
}

}  // namespace

std::vector<GitHistoryCommit> git_commit_history(const std::string& folder, uint64_t limit, uint64_t skip,
                                                 const CancelToken& cancel) {
  std::vector<GitHistoryCommit> commits;
  const auto root = find_git_toplevel(folder, cancel);
  if (!root) return commits;
  // Git takes larger numbers for others, and would begin anew.
  const uint64_t passed_over = std::min<uint64_t>(skip, INT32_MAX);
  const auto output = run_git_capped(*root,
                                     {"log", "-z", "--no-color", commit_format(""), "-n",
                                      std::to_string(std::clamp<uint64_t>(limit, 1, 200)), "--skip",
                                      std::to_string(passed_over), "HEAD", "--"},
                                     longest_history, cancel);
  if (!output) return commits;
  // Nothing but a NUL is sure not to occur in a subject.
  const auto parts = split(output->text, '\0');
  for (size_t at = 0; at + commit_parts <= parts.size(); at += commit_parts)
    commits.push_back(make_commit(std::span(parts).subspan(at, commit_parts)));
  return commits;
}

std::optional<GitCommitDetails> git_commit_details(const std::string& folder, const std::string& id,
                                                   const CancelToken& cancel) {
  const auto commit = commit_name(id);
  if (!commit) return std::nullopt;
  const auto root = find_git_toplevel(folder, cancel);
  if (!root) return std::nullopt;
  const std::pair<std::vector<std::string>, size_t> questions[] = {
      {{"show", "-s", "--no-color", commit_format("%x00%B"), *commit}, longest_message},
      {show(*commit, {"--name-status", "-z"}), longest_file_list},
      {show(*commit, {"--numstat", "-z"}), 2 * longest_file_list},  // more is said of each
  };
  std::array<CappedGitOutput, 3> answers;
  for_each_in_parallel(answers.size(), [&](size_t i) {
    const auto& [arguments, limit] = questions[i];
    if (auto output = run_git_capped(*root, arguments, limit, cancel)) answers[i] = *std::move(output);
  });

  const auto parts = split_parts(answers[0].text, commit_parts + 1);
  if (parts.size() < commit_parts) return std::nullopt;
  // When it is cut off in its first line, that is all we have of the message.
  GitCommitDetails details{.commit = make_commit(parts),
                           .body = std::string(trim_end(parts.back())),
                           .files = parse_files(split_nul_records(answers[1]))};
  const auto counts = parse_counts(split_nul_records(answers[2]));
  for (GitCommitFile& file : details.files) {
    const auto found = counts.find(file.path);
    if (found == counts.end()) continue;
    file.additions = found->second.additions;
    file.deletions = found->second.deletions;
    file.binary = found->second.binary;
    details.additions += file.additions;
    details.deletions += file.deletions;
  }
  return details;
}

std::optional<CappedGitOutput> git_commit_diff(const GitCommitDiffOptions& options,
                                               const CancelToken& cancel) {
  const auto commit = commit_name(options.id);
  if (!commit || !is_path_in_repository(options.path)) return std::nullopt;
  const auto root = find_git_toplevel(options.folder, cancel);
  if (!root) return std::nullopt;
  std::vector<std::string> arguments{
      "--no-color", "--patch", "--no-ext-diff", "--no-textconv",
      fmt::format("--unified={}", std::min(options.context, max_diff_context))};
  if (options.whitespace == Whitespace::ignored) arguments.emplace_back("--ignore-all-space");
  const bool is_renamed = options.original_path && is_path_in_repository(*options.original_path);
  // A file may seem to have become one of those in a folder that has taken its name.
  if (!is_renamed) arguments.emplace_back("--no-renames");
  arguments = show(*commit, std::move(arguments));
  arguments.insert(arguments.end(), {"--", options.path});
  if (is_renamed) arguments.push_back(*options.original_path);
  auto output = run_git_capped(*root, arguments, longest_patch, cancel);
  if (!output) return std::nullopt;
  std::string patch = patch_of_file(output->text, normalize_path_lexically(options.path));
  if (trim(patch).empty()) return std::nullopt;
  return CappedGitOutput{std::move(patch), output->truncated};
}

}  // namespace corvid
