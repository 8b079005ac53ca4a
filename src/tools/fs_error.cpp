/*
 * Puts an FsError into words for the model: a fixed name for its kind, the message, and the path
 * if there is one.
 */
#include "tools/fs_error.h"

#include "base/text.h"

namespace corvid {
namespace {

std::string_view kind_name(ErrorKind kind) {
  switch (kind) {
    case ErrorKind::cancelled:
    case ErrorKind::timed_out:
      return "aborted";
    case ErrorKind::not_found:
      return "not_found";
    case ErrorKind::permission_denied:
      return "permission_denied";
    case ErrorKind::not_directory:
      return "not_directory";
    case ErrorKind::is_directory:
      return "is_directory";
    case ErrorKind::exists:
    case ErrorKind::invalid:
    case ErrorKind::too_large:
      return "invalid";
    case ErrorKind::not_supported:
      return "not_supported";
    case ErrorKind::busy:
    case ErrorKind::other:
      return "unknown";
  }
  // Reached only by a value that isn't listed above. Without a `default`, compilers can warn when
  // a new kind has no case.
  return "unknown";
}

}  // namespace

std::string FsError::text() const {
  const std::string text = fmt::format("{}: {}", kind_name(kind), message);
  return path.empty() ? text : fmt::format("{} (path: {})", text, to_utf8(path));
}

}  // namespace corvid
