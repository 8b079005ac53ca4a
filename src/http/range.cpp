#include "http/range.h"

#include "base/text.h"

namespace corvid::http {
namespace {

struct Range {
  uint64_t first;
  uint64_t last;
};

// Reads "bytes=0-99", "bytes=100-" and, for the last hundred, "bytes=-100".
std::optional<Range> find_range(std::string_view value, uint64_t size) {
  constexpr std::string_view unit = "bytes=";
  const size_t dash = value.find('-');
  if (!value.starts_with(unit) || dash == std::string_view::npos || size == 0) return std::nullopt;
  const std::string_view before = value.substr(0, dash).substr(unit.size());
  const std::string_view after = value.substr(dash + 1);
  const auto last = after.empty() && !before.empty() ? size - 1 : parse_unsigned(after);
  if (before.empty()) {
    if (!last || *last == 0) return std::nullopt;
    return Range{size - std::min(*last, size), size - 1};
  }
  const auto first = parse_unsigned(before);
  if (!first || !last || *first >= size || *last < *first) return std::nullopt;
  return Range{*first, std::min(*last, size - 1)};
}

}  // namespace

Response answer_range(const Request& request, Response whole) {
  auto* text = std::get_if<std::string>(&whole.body);
  auto* file = std::get_if<FileBody>(&whole.body);
  if (!text && !file) return whole;

  const uint64_t size = text ? text->size() : file->length;
  const auto wanted = request.headers.find_text("Range");
  const auto range = wanted ? find_range(*wanted, size) : std::nullopt;
  if (wanted && !range) return {416, {{"Content-Range", fmt::format("bytes */{}", size)}}, ""};

  whole.headers.set("Accept-Ranges", "bytes");
  if (!range) return whole;
  const auto [first, last] = *range;
  whole.status = 206;
  whole.headers.set("Content-Range", fmt::format("bytes {}-{}/{}", first, last, size));
  if (text)
    *text = text->substr(first, last - first + 1);
  else
    *file = {std::move(file->descriptor), file->offset + first, last - first + 1};
  return whole;
}

}  // namespace corvid::http
