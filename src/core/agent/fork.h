// New sessions made from stored ones. They appear in the list whole, and the old ones stay as they are.
#pragma once

#include <optional>
#include <string>

#include "base/result.h"

namespace corvid {

/// A session with the branch that ends at an entry, or at the last one, and a name that tells it from the
/// old one. Returns its file.
Result<std::string> fork_session_at_entry(const std::string& sessions_dir, const std::string& source,
                                          const std::optional<std::string>& entry_id);

/// A session with everything that the old one holds, for another working folder.
Result<std::string> copy_session_to_folder(const std::string& sessions_dir, const std::string& source,
                                           const std::string& cwd);

}  // namespace corvid
