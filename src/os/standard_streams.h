// Standard streams for a program that must go on when nobody reads what it writes there.
#pragma once

#include <string_view>

namespace corvid {

/// Call it first in `main`. Streams that were closed before the start lead nowhere then; otherwise whatever
/// is opened next would take their place, and get what is meant for them.
void open_closed_streams();

/// Writes whole lines, one caller after the other. What a pipe or terminal doesn't take at once is dropped;
/// the next lines that get through begin by telling how often that happened.
void write_output_without_waiting(std::string_view lines);

}  // namespace corvid
