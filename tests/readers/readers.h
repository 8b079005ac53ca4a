// Everything that reads bytes from outside, as rows of one table: whatever they get, they must come back.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace corvid::test {

struct Reader {
  std::string_view name;
  /// Throws when something comes out that can't be.
  void (*read)(std::string_view input);
};
const std::vector<Reader>& all_readers();

// What it is made of.
extern const std::span<const Reader> answer_readers;  // of services and programs
extern const std::span<const Reader> file_readers;
extern const std::span<const Reader> request_readers;  // what clients send
extern const std::span<const Reader> text_readers;

/// Replaces a file at once, without waiting for the disk.
void put_file(const std::string& path, std::string_view content);

/// Where one input holds several texts, such as a pattern and what it is tried on, this stands between them.
inline constexpr char part_separator = '\x1f';

/// Inputs that once did harm, or that show a reader what to expect.
std::vector<std::string> kept_inputs(const Reader& reader);

}  // namespace corvid::test
