// How the program takes signals: a failed write never ends it, and a request to stop lets it finish.
#pragma once

#include <cstdint>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

/// Writing to a closed pipe or socket, or beyond the size that files may have, becomes an error of that
/// write.
void ignore_write_signals();

/// From now on SIGINT, SIGTERM and SIGHUP wake wait_for_stop instead of ending the program.
/// A SIGHUP that was ignored before, as under nohup, stays ignored. Call it once.
void catch_stop_signals();

enum class StopCause : uint8_t { signal, input_ended, cancelled };
struct StopOptions {
  bool watch_input = false;  // the end of standard input is a request to stop as well
};
/// Blocks until the program is asked to stop. An error when standard input can't be read.
Result<StopCause> wait_for_stop(StopOptions options, const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
