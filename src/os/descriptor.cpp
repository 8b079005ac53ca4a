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

Result<size_t> read_at(const Descriptor& descriptor, uint64_t offset, std::span<char> buffer) {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count =
        ::pread(descriptor.get(), buffer.data() + done, buffer.size() - done, offset + done);
    if (count == 0) break;
    if (count > 0)
      done += count;
    else if (errno != EINTR)
      return fail_system();
  }
  return done;
}

uint64_t next_data(const Descriptor& file, uint64_t offset) {
  const off_t data = ::lseek(file.get(), static_cast<off_t>(offset), SEEK_DATA);
  if (data >= 0) return data;
  return errno == ENXIO ? UINT64_MAX : offset;
}

}  // namespace corvid
