/*
 * Clones one commit with git at depth 1 and reads tree ids from the result. A branch or tag takes
 * one command; a full commit id takes three, which have to run in order: clone without files,
 * fetch the commit, check it out.
 */
#include "core/git/clone.h"

#include "base/text.h"
#include "core/git/run.h"
#include "os/path.h"

namespace corvid {
namespace {

bool is_commit_id(std::string_view text) {
  // 40 digits are SHA-1, 64 are SHA-256; a shortened id is taken for a branch or tag.
  return (text.size() == 40 || text.size() == 64) &&
         text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

}  // namespace

Result<> clone_repository(const CloneSource& source, const std::string& folder, const CancelToken& cancel) {
  if (source.address.starts_with('-'))
    return fail(ErrorKind::invalid, "\"{}\" is no address of a repository", source.address);
  const std::string parent = parent_path(folder);
  std::vector<std::string> clone{"clone", "--quiet", "--depth", "1"};
  // A clone begins with a branch or a tag; a commit has to be asked for.
  const bool is_commit = source.revision && is_commit_id(*source.revision);
  if (is_commit)
    clone.emplace_back("--no-checkout");
  else if (source.revision)
    clone.push_back("--branch=" + *source.revision);
  clone.insert(clone.end(), {"--", source.address, folder});
  // Runs in the parent, as the folder is only made by this command.
  TRY(change_with_git(parent, clone, cancel, source.limit));
  if (!is_commit) return {};
  // Each of the two downloads gets the whole limit for itself.
  TRY(change_with_git(folder, {"fetch", "--quiet", "--depth", "1", "origin", *source.revision}, cancel,
                      source.limit));
  return change_with_git(folder, {"checkout", "--quiet", "--detach", *source.revision}, cancel);
}

Result<std::string> cloned_tree_id(const std::string& clone, const std::string& folder,
                                   const CancelToken& cancel) {
  const std::string id = TRY(run_git(clone, {"rev-parse", "--verify", "HEAD:" + folder}, cancel));
  return std::string(trim(id));
}

}  // namespace corvid
