#include "os/error.h"

#include <system_error>

namespace corvid {
namespace {

constexpr std::pair<int, ErrorKind> kinds[] = {
    {ENOENT, ErrorKind::not_found},
    {EEXIST, ErrorKind::exists},
    {EACCES, ErrorKind::permission_denied},
    {EPERM, ErrorKind::permission_denied},
    {ENOTDIR, ErrorKind::not_directory},
    {EISDIR, ErrorKind::is_directory},
    {EINVAL, ErrorKind::invalid},
    {ENAMETOOLONG, ErrorKind::invalid},
    {ELOOP, ErrorKind::invalid},
    {ENOSYS, ErrorKind::not_supported},
    {ENOTSUP, ErrorKind::not_supported},
    {EXDEV, ErrorKind::not_supported},
    {EBUSY, ErrorKind::busy},
    {EADDRINUSE, ErrorKind::busy},
    {ETXTBSY, ErrorKind::busy},
    {EFBIG, ErrorKind::too_large},
    {ETIMEDOUT, ErrorKind::timed_out},
};

}  // namespace

Error system_error(int code) {
  const auto row = std::ranges::find(kinds, code, &std::pair<int, ErrorKind>::first);
  return {std::generic_category().message(code), row == std::end(kinds) ? ErrorKind::other : row->second};
}

}  // namespace corvid
