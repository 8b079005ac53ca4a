// Runs git, the same way for everyone: what it prints is for a program to read, nobody can be asked, and
// whoever only looks runs no program that the repository's settings name.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "base/result.h"
#include "os/environment.h"

namespace corvid {

/// Ours without secrets, and without what would lead git to another repository. For clones, too.
Environment git_environment();

/// What git prints, as text. It gets 12 seconds and no input. When git fails, the error is what it says. An
/// answer beyond all measure is an error, too.
Result<std::string> run_git(const std::string& folder, const std::vector<std::string>& arguments,
                            const CancelToken& cancel);

/// One in which git can compare files without running what the folder's repository, or another in it, names
/// for them. Finding that out takes longest, so whoever compares several times does it once.
Result<Environment> harmless_git_environment(const std::string& folder, const CancelToken& cancel);

struct CappedGitOutput {
  std::string text;
  bool truncated = false;
};
/// The same for what may grow large: git is ended when it has printed `limit` bytes, or more than any answer
/// to this question has.
Result<CappedGitOutput> run_git_capped(const std::string& folder, const std::vector<std::string>& arguments,
                                       size_t limit, const CancelToken& cancel,
                                       const Environment* harmless = nullptr);
/// The bytes themselves; fails when there are more than `limit`.
Result<std::string> run_git_for_bytes(const std::string& folder, const std::vector<std::string>& arguments,
                                      size_t limit, const CancelToken& cancel);
/// For what changes a repository: it gets a gentle end, so that git takes away what is half made.
Result<> change_with_git(const std::string& folder, const std::vector<std::string>& arguments,
                         const CancelToken& cancel, std::chrono::minutes limit = std::chrono::minutes(2));
/// The records of what git prints with -z, without one that was cut off.
std::vector<std::string> split_nul_records(const CappedGitOutput& output);

/// Trimmed; nothing when git fails or says nothing.
std::optional<std::string> ask_git(const std::string& folder, const std::vector<std::string>& arguments,
                                   const CancelToken& cancel);

}  // namespace corvid
