// The whole outputs of long commands, which lie in the system's temporary folder. Conversations name them, so
// they outlive the program, but not for ever.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/cancel.h"

namespace corvid {

inline constexpr std::string_view kept_output_prefix = "bash-", kept_output_suffix = ".log";

/// Whether such an output lies there, or did. Nobody finds their names by guessing.
bool is_kept_output(std::string_view place);

/// Removes those that are older than a week, and then the oldest while all together take more than
/// `most_bytes`.
void tidy_kept_outputs(int64_t now_ms, const CancelToken& cancel, uint64_t most_bytes = 1 << 30);

}  // namespace corvid
