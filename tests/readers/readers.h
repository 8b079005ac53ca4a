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
std::span<const Reader> all_readers();

/// Where one input holds several texts, such as a pattern and what it is tried on, this stands between them.
inline constexpr char part_separator = '\x1f';

/// Inputs that once did harm, or that show a reader what to expect.
std::vector<std::string> kept_inputs(const Reader& reader);

}  // namespace corvid::test
