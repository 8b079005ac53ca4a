// Finding a file of a project by a few letters of its path.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"

namespace corvid {

struct FileIndex {
  std::vector<std::string> files;  // from the folder, with "/" between names
  bool truncated = false;
};
/// With a query the 50 best matches, otherwise the first 5,000 files. git says which files count, and runs
/// nothing that the repository names; without git, all that is not hidden does. Ends soon when the token
/// fires, with whatever it has then.
FileIndex build_file_index(const std::string& folder, std::string_view query, const CancelToken& cancel);

}  // namespace corvid
