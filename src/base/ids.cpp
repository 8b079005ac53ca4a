#include "base/ids.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>

#include "base/text.h"
#include "base/time.h"

namespace corvid {
namespace {

std::string format_uuid(std::string bytes, char version) {
  bytes[6] = static_cast<char>((bytes[6] & 0x0F) | version << 4);
  bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
  std::string text = hex_encode_lower(bytes);
  for (const size_t at : {20, 16, 12, 8}) text.insert(at, 1, '-');
  return text;
}

}  // namespace

std::string random_bytes(size_t count) {
  // Not OpenSSL's generator: setting it up would be half of the work of the program's start.
  std::string bytes(count, '\0');
  for (size_t filled = 0; filled < count;) {
    const ssize_t size = getrandom(bytes.data() + filled, count - filled, 0);
    // Without a random source no secret can be made: going on would be worse than ending.
    if (size < 0 && errno != EINTR) std::abort();
    filled += std::max<ssize_t>(size, 0);
  }
  return bytes;
}

std::string random_hex(size_t digits) {
  return hex_encode_lower(random_bytes((digits + 1) / 2)).substr(0, digits);
}

std::string random_uuid() {
  return format_uuid(random_bytes(16), 4);
}

std::string time_uuid() {
  // Milliseconds and a 12-bit counter; a full counter borrows from the next millisecond.
  static std::mutex mutex;
  static uint64_t last = 0;
  uint64_t stamp;
  {
    std::lock_guard lock(mutex);
    stamp = last = std::max(last + 1, static_cast<uint64_t>(now_ms()) << 12);
  }
  std::string bytes = random_bytes(16);
  for (int i = 0; i < 6; ++i) bytes[i] = static_cast<char>(stamp >> (52 - 8 * i));
  bytes[6] = static_cast<char>(stamp >> 8 & 0x0F);
  bytes[7] = static_cast<char>(stamp);
  return format_uuid(std::move(bytes), 7);
}

}  // namespace corvid
