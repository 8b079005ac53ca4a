/*
 * Checks and parses a request's JSON body and fills a record through its codec, or refuses it with
 * a status and a reason. read goes in a fixed order: content type, syntax, repeated fields, the
 * codec, and surplus array elements last, so a body with several faults is refused for the first
 * in that order. The position of a fault in the data is found by walking the raw text again with
 * JsonParts.
 */
#include "http/body.h"

#include "base/json_text.h"
#include "base/text.h"

namespace corvid::http {
namespace {

bool is_json_type(std::string_view content_type) {
  const std::string type = to_lower_ascii(trim(content_type.substr(0, content_type.find(';'))));
  // The outer blanks are trimmed by now, so one that is left stands inside the value, as in
  // "application/json, text/plain", which names two types.
  if (type.find_first_of(" \t,") != std::string::npos) return false;
  return type == "application/json" || (type.starts_with("application/") && type.ends_with("+json"));
}

std::unexpected<Refusal> refuse(int status, std::string_view what, std::string_view why) {
  return std::unexpected(Refusal{status, fmt::format("{}: {}", what, why)});
}

std::unexpected<Refusal> refuse_syntax(std::string_view why) {
  return refuse(400, "Failed to parse the request body as JSON", why);
}

// `end` is where the part of the text ends that can't be used.
std::unexpected<Refusal> refuse_data(std::string_view why, std::string_view text, const char* end) {
  return refuse(422, "Failed to deserialize the JSON body into the target type",
                fmt::format("{} at {}", why, describe_position(text, end - text.data())));
}

// The key stands in the text as JSON, with its quotes, so it is parsed before it is compared with
// a field's name.
std::string key_text(const JsonParts& parts) {
  return std::string(parse_json(parts.key())->get_string());
}

// A record's error begins with the place of its value, as in "names[1]: invalid type: ...".
std::string_view find_faulty_value(std::string_view text, std::string_view message) {
  size_t index = 0;
  // Follows the place step by step: for "fileNames[1]: ..." the key leads to the array and "[1]"
  // to its second element. Where no part matches any more, the text reached so far is the faulty
  // value.
  for (JsonParts parts(text); parts.next(); ++index) {
    const std::string place = parts.key().empty() ? fmt::format("[{}]", index) : key_text(parts);
    if (!message.starts_with(place)) continue;
    const std::string_view rest = message.substr(place.size());
    if (rest.starts_with('[')) return find_faulty_value(parts.value(), rest);
    if (rest.starts_with(": ")) return find_faulty_value(parts.value(), rest.substr(2));
  }
  return text;
}

Result<void, Refusal> check_repeated(std::string_view text, std::span<const Field> fields) {
  std::set<std::string> given;
  for (JsonParts parts(text); parts.next();) {
    const std::string key = key_text(parts);
    // Only the record's own fields are checked; a key that is no field may repeat.
    if (std::ranges::find(fields, key, &Field::key) != fields.end() && !given.insert(key).second)
      return refuse_data(fmt::format("duplicate field `{}`", key), text, parts.key().end());
  }
  return {};
}

// Elements beyond the last field; the offset in the text of the first of them.
std::optional<size_t> cut_surplus(Json& json, std::string_view text, std::span<const Field> fields) {
  if (!json.is_array() || fields.empty() || fields.back().keeps_rest) return std::nullopt;
  if (json.get_array().size() <= fields.size()) return std::nullopt;
  json.get_array().resize(fields.size());
  JsonParts parts(text);
  // Takes one step more than there are fields: with one field and `["a", "b"]` the second step
  // stops at "b", offset 6, which read reports as column 7.
  for (size_t i = 0; i <= fields.size(); ++i) parts.next();
  return parts.value().begin() - text.begin();
}

}  // namespace

Result<void, Refusal> body_detail::read(const Request& request, const Codec& codec,
                                        std::span<const Field> fields, void* value) {
  if (!is_json_type(request.headers.find_text("Content-Type").value_or("")))
    return std::unexpected(Refusal{415, "Expected request with `Content-Type: application/json`"});

  const std::string_view text = request.body;
  std::vector<std::string> repeated;
  auto json = parse_json(text, {.repeated_keys = &repeated});
  if (!json) return refuse_syntax(json.error().message);
  if (!repeated.empty()) TRY(check_repeated(text, fields));

  // Cut before the codec reads, so that a wrong type among the elements that count is reported
  // ahead of the surplus.
  const auto surplus = cut_surplus(*json, text, fields);
  if (auto result = codec.read(*json, value); !result) {
    const std::string& message = result.error().message;
    return refuse_data(message, text, find_faulty_value(text, message).end());
  }
  if (surplus)
    return refuse_syntax(fmt::format("trailing characters at {}", describe_position(text, *surplus + 1)));
  return {};
}

}  // namespace corvid::http
