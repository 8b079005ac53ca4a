// Brings a repository here: the files of one commit, without the history.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

struct CloneSource {
  std::string address;                       // all that git takes for one
  std::optional<std::string> revision = {};  // a branch, a tag or a whole commit id; else the usual branch
  std::chrono::minutes limit{5};
};

/// Into a folder that doesn't exist yet. The error is what git says.
Result<> clone_repository(const CloneSource& source, const std::string& folder, const CancelToken& cancel);

/// The id of a folder's content in the commit that was cloned, as git computes it; "" is the top folder.
Result<std::string> cloned_tree_id(const std::string& clone, const std::string& folder,
                                   const CancelToken& cancel);

}  // namespace corvid
