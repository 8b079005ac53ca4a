// Why the agent's environment couldn't do something with a file.
#pragma once

#include <string>
#include <type_traits>

#include "agent/error.h"
#include "base/result.h"

namespace corvid {

struct FsError {
  std::string message;
  std::string path = {};  // empty when it concerns none
  ErrorKind kind = ErrorKind::other;

  /// As the model reads it: "not_found: No such file or directory (path: /work/a.txt)".
  std::string text() const;
  /// As the reason why a tool's call failed.
  operator AgentLoopError() const { return {AgentLoopErrorKind::tool, text()}; }

  bool operator==(const FsError&) const = default;
};

template <class T = void>
using FsResult = Result<T, FsError>;

inline std::unexpected<FsError> fail_aborted(std::string path = {}) {
  return std::unexpected(FsError{"operation aborted", std::move(path), ErrorKind::cancelled});
}

/// Names the path that an error concerns.
template <class T>
FsResult<T> at_path(Result<T> result, const std::string& path) {
  if (!result) return std::unexpected(FsError{result.error().message, path, result.error().kind});
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return *std::move(result);
}

}  // namespace corvid
