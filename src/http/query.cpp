#include "http/query.h"

#include "base/text.h"

namespace corvid::http::query_detail {
namespace {

template <class T>
Result<> read_number(std::string_view text, void* value) {
  if (text.empty()) return fail("cannot parse integer from empty string");
  const auto number = parse_unsigned(text);
  if (!number && (text == "+" || text.find_first_not_of("0123456789", text.starts_with('+')) != text.npos))
    return fail("invalid digit found in string");
  if (!number || !std::in_range<T>(*number)) return fail("number too large to fit in target type");
  *static_cast<std::optional<T>*>(value) = static_cast<T>(*number);
  return {};
}

template <class T>
constexpr const Codec* codec_of = record_detail::codec_of<std::optional<T>>;

Result<> read_value(const Codec* codec, std::string_view encoded, void* value) {
  // A number may have a plus sign, which stands for a space everywhere else.
  if (codec == codec_of<uint32_t>) return read_number<uint32_t>(percent_decode(encoded), value);
  if (codec == codec_of<uint64_t>) return read_number<uint64_t>(percent_decode(encoded), value);
  return codec->read(Json(to_utf8(percent_decode(encoded, true))), value);
}

Result<> read_pair(std::string_view pair, std::span<const Field> fields, void* record) {
  const size_t equals = std::min(pair.find('='), pair.size());
  const std::string key = to_utf8(percent_decode(pair.substr(0, equals), true));
  const auto field = std::ranges::find(fields, key, &Field::key);
  if (field == fields.end()) return {};

  // The record is the caller's own and not constant; `member` serves readers and writers alike.
  void* value = const_cast<void*>(field->member(record));
  if (!field->codec->empty(value)) return fail("duplicate field `{}`", key);
  auto result = read_value(field->codec, pair.substr(std::min(equals + 1, pair.size())), value);
  if (!result) return fail("{}: {}", key, result.error().message);
  return {};
}

}  // namespace

Result<void, Refusal> read(std::string_view query, std::span<const Field> fields, void* record) {
  for (const std::string_view pair : split(query, '&')) {
    if (pair.empty()) continue;
    if (auto result = read_pair(pair, fields, record); !result)
      return std::unexpected(Refusal{400, "Failed to deserialize query string: " + result.error().message});
  }
  return {};
}

}  // namespace corvid::http::query_detail
