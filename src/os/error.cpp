#include "os/error.h"

#include <system_error>

namespace corvid {
namespace {

ErrorKind kind_of(int code) {
  switch (code) {
    case ENOENT:
      return ErrorKind::not_found;
    case EEXIST:
      return ErrorKind::exists;
    case EACCES:
    case EPERM:
      return ErrorKind::permission_denied;
    case ENOTDIR:
      return ErrorKind::not_directory;
    case EISDIR:
      return ErrorKind::is_directory;
    case EINVAL:
    case ENAMETOOLONG:
    case ELOOP:
      return ErrorKind::invalid;
    case ENOSYS:
    case ENOTSUP:
      return ErrorKind::not_supported;
    case EBUSY:
    case ETXTBSY:
      return ErrorKind::busy;
    case EFBIG:
      return ErrorKind::too_large;
    case ETIMEDOUT:
      return ErrorKind::timed_out;
    default:
      return ErrorKind::other;
  }
}

}  // namespace

Error system_error(int code) {
  return {std::generic_category().message(code), kind_of(code)};
}

}  // namespace corvid
