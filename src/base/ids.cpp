#include "base/ids.h"

#include <cstring>
#include <mutex>
#include <random>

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
  // The system's source. To set up OpenSSL's generator would double the work of the program's start.
  std::random_device source("getentropy");
  std::string bytes(count, '\0');
  for (size_t at = 0; at < count; at += sizeof(unsigned)) {
    const unsigned word = source();
    std::memcpy(bytes.data() + at, &word, std::min(sizeof word, count - at));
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
