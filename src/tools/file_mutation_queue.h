// Changes of one file happen one after another, whichever session they come from.
#pragma once

#include <string>

#include "base/turns.h"
#include "tools/fs_error.h"

namespace corvid {

/// The right to change a file, for as long as it lives.
using FileTurn = Turns::Turn;

/// Waits until all who asked before have finished with the file that the path leads to, which need
/// not exist yet. Take one turn at a time. Fails when its disk doesn't answer.
FsResult<FileTurn> take_file_turn(const std::string& path, const CancelToken& cancel);

}  // namespace corvid
