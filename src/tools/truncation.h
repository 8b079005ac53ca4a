// Keeping a tool's answer short: the beginning or the end of a text, within lines and bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/record.h"

namespace corvid {

// Lines end at a line feed. What stands behind the last one counts only when it isn't empty.

uint64_t count_line_feeds(std::string_view text);

/// The size of a text, which need not be in memory whole.
struct TextSize {
  uint64_t bytes = 0;
  uint64_t line_feeds = 0;
  uint64_t open_line = 0;    // bytes behind the last line feed
  uint64_t closed_line = 0;  // bytes of the line that it ended

  TextSize() = default;
  explicit TextSize(std::string_view text) { add(text); }
  void add(std::string_view text);

  uint64_t lines() const { return line_feeds + (open_line > 0 ? 1 : 0); }
  uint64_t last_line() const { return open_line > 0 ? open_line : closed_line; }
};

struct TruncationLimits {
  uint64_t lines = 2000;
  uint64_t bytes = 51'200;
};
constexpr uint64_t any_number_of_lines = UINT64_MAX;

enum class TruncatedBy : uint8_t { lines, bytes };
template <>
inline constexpr std::array EnumNames<TruncatedBy>{EnumName{TruncatedBy::lines, "lines"},
                                                   EnumName{TruncatedBy::bytes, "bytes"}};

struct TruncationResult {
  std::string content;  // without a line feed at its end if something was cut
  bool truncated = false;
  std::optional<TruncatedBy> truncated_by;  // absent, too, when only a last line feed was cut
  uint64_t total_lines = 0;
  uint64_t total_bytes = 0;
  uint64_t output_lines = 0;
  uint64_t output_bytes = 0;
  bool last_line_partial = false;         // the content is the end of one line
  bool first_line_exceeds_limit = false;  // which is why there is no content
  uint64_t max_lines = 0;
  uint64_t max_bytes = 0;

  static const FieldList fields;
};

/// Keeps whole lines from the beginning.
TruncationResult truncate_head(std::string_view text, const TruncationLimits& limits = {});
/// The same when only the beginning of a text was kept, more bytes of it than the limit.
TruncationResult truncate_head(std::string_view beginning, const TextSize& size,
                               const TruncationLimits& limits = {});

/// Keeps whole lines from the end, or the end of the last line when that alone is too long.
TruncationResult truncate_tail(std::string_view text, const TruncationLimits& limits = {});
/// The same when only the end of a text was kept, at least two bytes more than the limit.
TruncationResult truncate_tail(std::string_view end, const TextSize& size,
                               const TruncationLimits& limits = {});

/// Cuts a line to so many characters and says so at its end; true when it was longer.
bool truncate_line(std::string& line, size_t max_chars);

/// "512B", "(50.0)KB", "(1.5)MB"
std::string format_size(uint64_t bytes);

}  // namespace corvid
