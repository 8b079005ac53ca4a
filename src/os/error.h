// What the operating system answers when it fails, as error values.
#pragma once

#include <cerrno>

#include "base/result.h"

namespace corvid {

/// The system's own text for an errno value, such as "No such file or directory", and its kind.
/// It names no file: callers put it into their own sentences.
Error system_error(int code = errno);

inline std::unexpected<Error> fail_system(int code = errno) {
  return std::unexpected(system_error(code));
}

}  // namespace corvid
