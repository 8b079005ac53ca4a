#include "os/descriptor.h"

#include <unistd.h>

#include "os/error.h"

namespace corvid {

void Descriptor::close() {
  if (number_ >= 0) ::close(release());
}

Result<> write_all(const Descriptor& descriptor, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::write(descriptor.get(), bytes.data(), bytes.size());
    if (count >= 0)
      bytes.remove_prefix(count);
    else if (errno != EINTR)
      return fail_system();
  }
  return {};
}

}  // namespace corvid
