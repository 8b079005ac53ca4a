/*
 * Measures texts and cuts them to whole lines within both limits. A TextSize can be summed up
 * piece by piece, so the totals stay right when the caller holds only one end of the text. Both
 * ways of cutting start from new_result(), which returns a text within the limits as it is;
 * otherwise they count the lines that fit and let keep() fill in the rest.
 */
#include "tools/truncation.h"

#include "base/text.h"

namespace corvid {
namespace {

TruncationResult new_result(std::string_view text, const TextSize& size, const TruncationLimits& limits) {
  TruncationResult result;
  result.total_lines = size.lines();
  result.total_bytes = size.bytes;
  result.max_lines = limits.lines;
  result.max_bytes = limits.bytes;
  result.truncated = result.total_lines > limits.lines || result.total_bytes > limits.bytes;
  if (result.truncated) return result;
  result.content = text;
  result.output_lines = result.total_lines;
  result.output_bytes = result.total_bytes;
  return result;
}

// Having reached the limit of lines goes before that of bytes. When neither holds, only a last
// line feed was cut and no reason is set: 51,200 letters and a line feed are one byte too many,
// yet the whole line stays.
void keep(TruncationResult& result, std::string_view content, uint64_t lines, bool byte_limit_reached) {
  result.content = content;
  result.output_lines = lines;
  result.output_bytes = content.size();
  if (lines == result.max_lines)
    result.truncated_by = TruncatedBy::lines;
  else if (byte_limit_reached)
    result.truncated_by = TruncatedBy::bytes;
}

}  // namespace

// The compiler makes std::count look at one byte after another: 20 times slower. A byte can count the
// matches of a short block.
[[gnu::optimize("O3")]] uint64_t count_line_feeds(std::string_view text) {
  uint64_t count = 0;
  while (!text.empty()) {
    // No more than 255, or the count in a byte could wrap around.
    const std::string_view block = text.substr(0, 240);
    uint8_t matches = 0;
    for (const char byte : block) matches += byte == '\n';
    count += matches;
    text.remove_prefix(block.size());
  }
  return count;
}

void TextSize::add(std::string_view text) {
  bytes += text.size();
  const size_t last = text.rfind('\n');
  if (last == std::string_view::npos) {
    open_line += text.size();
    return;
  }
  const size_t before = text.substr(0, last).rfind('\n');
  // Needs the old open_line, so it comes before the next assignment: "ab" and then "c\nd" give a
  // closed line of 2 + 1 = 3 bytes and an open one of 1.
  closed_line = before == std::string_view::npos ? open_line + last : last - before - 1;
  open_line = text.size() - last - 1;
  line_feeds += count_line_feeds(text);
}

constexpr Field truncation_result_fields[]{
    field<&TruncationResult::content>("content"),
    field<&TruncationResult::truncated>("truncated"),
    field<&TruncationResult::truncated_by>("truncated_by", Presence::or_null),
    field<&TruncationResult::total_lines>("total_lines"),
    field<&TruncationResult::total_bytes>("total_bytes"),
    field<&TruncationResult::output_lines>("output_lines"),
    field<&TruncationResult::output_bytes>("output_bytes"),
    field<&TruncationResult::last_line_partial>("last_line_partial"),
    field<&TruncationResult::first_line_exceeds_limit>("first_line_exceeds_limit"),
    field<&TruncationResult::max_lines>("max_lines"),
    field<&TruncationResult::max_bytes>("max_bytes"),
};
constexpr FieldList TruncationResult::fields = truncation_result_fields;

TruncationResult truncate_head(std::string_view text, const TruncationLimits& limits) {
  return truncate_head(text, TextSize(text), limits);
}

TruncationResult truncate_head(std::string_view beginning, const TextSize& size,
                               const TruncationLimits& limits) {
  TruncationResult result = new_result(beginning, size, limits);
  if (!result.truncated) return result;
  const uint64_t most = std::min(result.total_lines, limits.lines);
  uint64_t lines = 0;
  size_t end = 0;  // of the lines kept
  for (size_t start = 0; lines < most; ++lines) {
    const size_t line_end = std::min(beginning.find('\n', start), beginning.size());
    // The line feed behind the newest line isn't counted, as it won't be kept. With 5 bytes
    // allowed, "ab\ncd\nef" gives "ab\ncd". In a text of which only the beginning is there, the
    // line that breaks off ends past the limit and stops the loop here.
    if (line_end > limits.bytes) break;
    end = line_end;
    start = line_end + 1;
  }
  keep(result, beginning.substr(0, end), lines, lines < most);
  result.first_line_exceeds_limit = lines == 0 && most > 0;
  return result;
}

TruncationResult truncate_tail(std::string_view text, const TruncationLimits& limits) {
  return truncate_tail(text, TextSize(text), limits);
}

TruncationResult truncate_tail(std::string_view end, const TextSize& size, const TruncationLimits& limits) {
  TruncationResult result = new_result(end, size, limits);
  if (!result.truncated) return result;
  // Otherwise the search below would take the nothing behind it for a line.
  if (end.ends_with('\n')) end.remove_suffix(1);
  const uint64_t most = std::min(result.total_lines, limits.lines);
  uint64_t lines = 0;
  size_t begin = end.size();  // of the lines kept
  for (; lines < most; ++lines) {
    // From the second line on, this leaves out the line feed in front of the lines kept, or rfind
    // would find that one again.
    const auto before = end.substr(0, lines == 0 ? begin : begin - 1);
    const size_t line_begin = before.rfind('\n') + 1;  // 0 when there is none
    // Where only the end of a text was kept, its first line may lack its beginning. Two bytes more
    // than the limit make sure that such a line fails here, even after a line feed was removed
    // above.
    if (end.size() - line_begin > limits.bytes) break;
    begin = line_begin;
  }
  result.last_line_partial = lines == 0 && most > 0;
  if (result.last_line_partial)
    keep(result, last_bytes(end.substr(end.rfind('\n') + 1), limits.bytes), 1, true);
  else
    keep(result, end.substr(begin), lines, lines < most);
  return result;
}

bool truncate_line(std::string& line, size_t max_chars) {
  const size_t kept = first_chars(line, max_chars).size();
  if (kept == line.size()) return false;
  // The note comes on top of max_chars, so the line can end up longer than it was.
  line.resize(kept);
  line += "... [truncated]";
  return true;
}

std::string format_size(uint64_t bytes) {
  if (bytes < 1024) return fmt::format("{}B", bytes);
  // The unit is chosen before rounding: 1,048,575 bytes become "(1024.0)KB".
  if (bytes < 1024 * 1024) return fmt::format("({:.1f})KB", static_cast<double>(bytes) / 1024);
  return fmt::format("({:.1f})MB", static_cast<double>(bytes) / (1024 * 1024));
}

}  // namespace corvid
