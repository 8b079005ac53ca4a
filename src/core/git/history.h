// Commits: the history of the current one, and what each has changed.
#pragma once

#include "base/cancel.h"
#include "base/record.h"
#include "core/git/diff.h"
#include "core/git/run.h"

namespace corvid {

struct GitHistoryCommit {
  std::string sha;
  std::string short_sha;
  std::vector<std::string> parents;
  std::string author;
  std::string author_email;
  std::string date;
  std::string subject;
  std::vector<std::string> refs;  // branches and tags that point at it, as git shows them
  static const FieldList fields;
};

struct GitCommitFile {
  std::string path;
  std::optional<std::string> old_path;  // of a renamed or copied file
  std::string status;                   // "added", "copied", "deleted", "renamed", "modified"
  uint64_t additions = 0;
  uint64_t deletions = 0;
  bool binary = false;
  static const FieldList fields;
};

struct GitCommitDetails {
  GitHistoryCommit commit;
  std::string body;  // the whole message
  uint64_t additions = 0;
  uint64_t deletions = 0;
  std::vector<GitCommitFile> files;  // against the first parent
  static const FieldList fields;
};

/// The newest first, 200 at most. Empty when there is none, or no repository. It ends early at a commit whose
/// message is beyond all measure.
std::vector<GitHistoryCommit> git_commit_history(const std::string& folder, uint64_t limit, uint64_t skip,
                                                 const CancelToken& cancel);

/// Nothing unless `id` is the beginning of one commit's id.
std::optional<GitCommitDetails> git_commit_details(const std::string& folder, const std::string& id,
                                                   const CancelToken& cancel);

struct GitCommitDiffOptions {
  std::string folder;
  std::string id;
  std::string path;  // from the top folder on, as the next one
  std::optional<std::string> original_path;
  uint32_t context = 3;  // lines around each change, 500 at most
  Whitespace whitespace = Whitespace::counts;
};
/// The patch of one file in one commit; nothing when the commit didn't change it.
std::optional<CappedGitOutput> git_commit_diff(const GitCommitDiffOptions& options,
                                               const CancelToken& cancel);

}  // namespace corvid
