// Folders can lie on disks and servers that answer no more. Whoever must go on without them looks at them
// here.
#pragma once

#include <chrono>
#include <functional>
#include <set>
#include <string>

#include "base/cancel.h"

namespace corvid {

using FolderLook = std::function<void(const std::string& folder, const CancelToken& cancel)>;

/// Calls `look` for each folder, several at a time on other threads, and returns when all are done, none has
/// been for as long as `patience`, or the token fires. A folder that hasn't answered by then is left alone
/// until it has: later calls pass over it. What `look` uses must be its own or live as long as the program.
void look_at_folders(const std::set<std::string>& folders, const FolderLook& look, const CancelToken& cancel,
                     std::chrono::milliseconds patience);

}  // namespace corvid
