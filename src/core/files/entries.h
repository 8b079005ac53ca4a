// Making, renaming, moving and deleting files and folders. Nothing is ever overwritten, and repositories keep
// what they need.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace corvid {

// The first three answer the entry's new path.

Result<std::string> create_folder(const std::string& parent, std::string_view name);
Result<std::string> rename_entry(const std::string& path, std::string_view name);
/// Into a folder on the same disk.
Result<std::string> move_entry(const std::string& path, const std::string& destination);

/// A folder goes with all that is in it; of a link only the link.
Result<> delete_entry(const std::string& path);

}  // namespace corvid
