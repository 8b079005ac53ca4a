/*
 * Turns structs into JSON and back by walking tables of fields, each with a key, a way to the
 * member's address and a codec for its type. Writing asks the codecs for values in the order of
 * the fields. Reading settles whether an object or an array came, then hands each value to its
 * field's codec, which comes back here for nested records. The first failure ends the reading, and
 * the levels above it put their places before the message on the way out. Unions find their
 * alternative by its text here, before the header's templates read the value.
 */
#include "base/record.h"

#include <cmath>

namespace corvid::record_detail {
namespace {

// The first half of a type error. Strings go through write_json, so the message shows them with
// quotes and escapes, as in: string "x".
std::string describe(const Json& found) {
  switch (found.kind()) {
    case boost::json::kind::null:
      return "null";
    case boost::json::kind::bool_:
      return found.get_bool() ? "boolean `true`" : "boolean `false`";
    case boost::json::kind::int64:
    case boost::json::kind::uint64:
      return "integer `" + write_json(found) + "`";
    case boost::json::kind::double_:
      return "floating point `" + write_json(found) + "`";
    case boost::json::kind::string:
      return "string " + write_json(found);
    case boost::json::kind::array:
      return "sequence";
    case boost::json::kind::object:
      return "map";
  }
  // The cases cover the kinds of Boost.JSON; this return serves compilers that can't rule out
  // other values of the enum.
  return {};
}

// A type that isn't listed is called u64, so a further integer codec needs a row here.
template <class T>
constexpr std::string_view integer_name = std::is_same_v<T, int32_t>    ? "i32"
                                          : std::is_same_v<T, int64_t>  ? "i64"
                                          : std::is_same_v<T, uint16_t> ? "u16"
                                          : std::is_same_v<T, uint32_t> ? "u32"
                                                                        : "u64";

template <class T>
Json write_plain(const void* value) {
  // To C++ bool is an integral type too; without the exception `true` would be written as 1.
  if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
    // Signed where it fits, as the parser has it: who looks at one kind sees numbers from files and ours.
    if (std::in_range<int64_t>(as<T>(value))) return Json(static_cast<int64_t>(as<T>(value)));
    // Reached only by unsigned values above 9223372036854775807, the largest int64_t.
    return Json(static_cast<uint64_t>(as<T>(value)));
  } else {
    return Json(as<T>(value));
  }
}

template <class T>
Result<> read_integer(const Json& json, void* value) {
  // Whole floating point numbers are refused as well: `1.0` for an i64 is a wrong type, not a
  // value to convert.
  if (!json.is_int64() && !json.is_uint64()) return std::unexpected(wrong_type(json, integer_name<T>));
  // std::in_range compares by value whatever the signs. So -1 doesn't fit uint32_t, where a bare
  // cast would make it 4294967295. Nothing is stored before this check has passed.
  const bool fits =
      json.is_int64() ? std::in_range<T>(json.get_int64()) : std::in_range<T>(json.get_uint64());
  if (!fits)
    return fail(ErrorKind::invalid, "invalid value: {}, expected {}", describe(json), integer_name<T>);
  as<T>(value) = json.is_int64() ? static_cast<T>(json.get_int64()) : static_cast<T>(json.get_uint64());
  return {};
}

// The `empty` of numbers and booleans: a skip_if_empty field that holds 0 or false is left out by
// write_record.
template <class T>
bool is_zero(const void* value) {
  return as<T>(value) == T{};
}

template <class T>
constexpr Codec integer_codec{write_plain<T>, read_integer<T>, is_zero<T>, false};

Result<> read_string(const Json& json, void* value) {
  if (!json.is_string()) return std::unexpected(wrong_type(json, "a string"));
  as<std::string>(value) = std::string_view(json.get_string());
  return {};
}

Result<> read_shared_text(const Json& json, void* value) {
  if (!json.is_string()) return std::unexpected(wrong_type(json, "a string"));
  as<SharedText>(value) = std::string_view(json.get_string());
  return {};
}

Result<> read_bool(const Json& json, void* value) {
  if (!json.is_bool()) return std::unexpected(wrong_type(json, "a boolean"));
  as<bool>(value) = json.get_bool();
  return {};
}

Result<> read_double(const Json& json, void* value) {
  // Integers pass too, so `2` is read here and written back as 2.0. Those beyond 2^53 may be
  // rounded.
  if (!json.is_number()) return std::unexpected(wrong_type(json, "f64"));
  as<double>(value) = json.to_number<double>();
  return {};
}

// Takes any kind of JSON. A null is stored as a value like others, while a missing key is still an
// error for a usual field.
Result<> read_json(const Json& json, void* value) {
  as<Json>(value) = json;
  return {};
}

Result<> read_shared_json(const Json& json, void* value) {
  as<SharedJson>(value) = json;
  return {};
}

// There is nothing to store, so the target goes unused. The null may come from the JSON or from
// split_single_key, which supplies one for a bare text.
Result<> read_nothing(const Json& json, void*) {
  if (!json.is_null()) return std::unexpected(wrong_type(json, "null"));
  return {};
}

// Null would not read back as a number.
Json write_double(const void* value) {
  return Json(std::isfinite(as<double>(value)) ? as<double>(value) : 0.0);
}

Result<> read_object(const Json& json, void* value) {
  if (!json.is_object()) return std::unexpected(wrong_type(json, "a map"));
  as<JsonObject>(value) = json.get_object();
  return {};
}

// Only checks, since a constant has no member to fill. A value that isn't a string is reported
// with its key, a different text without it.
Result<> read_constant(const Field& field, const Json& json) {
  if (!json.is_string())
    return std::unexpected(at_place(std::string(field.key), wrong_type(json, "a string")));
  if (std::string_view(json.get_string()) == field.constant) return {};
  return fail(ErrorKind::invalid, "expected \"{}\", got {}", field.constant, write_json(json));
}

// `index` is the value's place when the record comes as an array.
Result<> read_field(const Field& field, const Json& json, void* record, std::optional<size_t> index = {}) {
  // Without a codec the field is a constant here. The rest field has none either, but find_field
  // passes it over and read_record takes no array for a record that ends in one.
  if (!field.codec) return read_constant(field, json);
  // The member keeps the value it had before reading. Handing the null on would fail in codecs
  // such as that of a map.
  if (field.presence == Presence::null_if_empty && json.is_null()) return {};
  // The record is the caller's own and not constant; `member` serves readers and writers alike.
  auto result = field.codec->read(json, const_cast<void*>(field.member(record)));
  if (!result)
    return std::unexpected(
        at_place(index ? index_place(*index) : std::string(field.key), std::move(result).error()));
  return {};
}

// Relies on the order of Presence: everything from `defaulted` upwards may be missing. Below that
// only an optional's codec allows it, and constants have no codec to ask.
bool may_be_missing(const Field& field) {
  return field.keeps_rest || field.presence >= Presence::defaulted || (field.codec && field.codec->optional);
}

// Keys mostly come in the order of the fields: the search starts behind the one found last.
const Field* find_field(std::span<const Field> fields, std::string_view key, size_t& next) {
  // Goes round the fields once at most. With id, parent and children, finding `children` first
  // leaves `next` at 3; a following `id` wraps to 0 and matches at once. An unknown key costs a
  // full round and leaves the search where it began.
  for (size_t i = 0; i < fields.size(); ++i) {
    if (next == fields.size()) next = 0;
    const Field& field = fields[next++];
    if (field.key == key && !field.keeps_rest) return &field;
  }
  return nullptr;
}

// Counts the required fields and takes one off for each that is found, so the object is searched
// for missing keys only when there is an error to word. This needs distinct keys in the table; a
// JsonObject holds each key once.
Result<> read_members(std::span<const Field> fields, const JsonObject& object, void* record,
                      JsonObject* rest) {
  size_t missing = std::ranges::count_if(fields, std::not_fn(may_be_missing));
  size_t next = 0;
  for (const auto& member : object) {
    if (const Field* field = find_field(fields, member.key(), next)) {
      TRY(read_field(*field, member.value(), record));
      if (!may_be_missing(*field)) --missing;
    } else if (rest) {
      rest->insert_or_assign(member.key(), member.value());
    }
  }
  if (missing == 0) return {};
  // Names the first missing field in the table's order. For {"type":"order"} read as a record that
  // requires type and name, the count goes from 2 to 1 and `name` is reported.
  const auto first = std::ranges::find_if(
      fields, [&](const Field& field) { return !may_be_missing(field) && !object.contains(field.key); });
  return fail(ErrorKind::invalid, "missing field `{}`", first->key);
}

using TaggedValue = std::pair<std::string_view, const Json*>;

// The value returned is the whole object, because the alternative's own keys stand beside the tag.
// Text and pointer both lead into `json`, which must outlive them.
Result<TaggedValue> find_tag(const Json& json, std::string_view name, std::string_view key) {
  if (!json.is_object())
    return std::unexpected(wrong_type(json, fmt::format("internally tagged enum {}", name)));
  const Json* tag = json.get_object().if_contains(key);
  if (!tag) return fail(ErrorKind::invalid, "missing field `{}`", key);
  if (!tag->is_string()) return std::unexpected(wrong_type(*tag, "variant identifier"));
  return TaggedValue(tag->get_string(), &json);
}

Result<TaggedValue> split_single_key(const Json& json, std::string_view name) {
  // Static because the result holds a pointer to it after the function has returned.
  static const Json nothing;
  // A bare text stands for an alternative with a null value. That suits std::monostate, while a
  // record refuses the null when it is read.
  if (json.is_string()) return TaggedValue(json.get_string(), &nothing);
  if (!json.is_object() || json.get_object().size() != 1)
    return std::unexpected(wrong_type(json, fmt::format("enum {} as a text or a map with one key", name)));
  const auto& member = *json.get_object().begin();
  return TaggedValue(member.key(), &member.value());
}

// Takes values by position. Unlike in an object, an optional can't be left off the end unless its
// presence is `defaulted` or above; it has to come as null.
Result<> read_elements(std::span<const Field> fields, std::string_view name, const JsonArray& array,
                       void* record) {
  for (size_t i = 0; i < fields.size(); ++i) {
    if (i < array.size())
      TRY(read_field(fields[i], array[i], record, i));
    else if (fields[i].presence < Presence::defaulted)
      return fail(ErrorKind::invalid, "invalid length {}, expected struct {} with {} element{}", array.size(),
                  name, fields.size(), fields.size() == 1 ? "" : "s");
  }
  // Checked after the elements that have fields, so an error inside one of those is reported
  // before a surplus.
  if (array.size() <= fields.size()) return {};
  return fail(ErrorKind::invalid, "invalid length {}, expected fewer elements in array", array.size());
}

}  // namespace

const Codec string_codec{write_plain<std::string>, read_string,
                         [](const void* value) { return as<std::string>(value).empty(); }, false};
const Codec shared_text_codec{[](const void* value) { return Json(as<SharedText>(value).view()); },
                              read_shared_text,
                              [](const void* value) { return as<SharedText>(value).empty(); }, false};
const Codec bool_codec{write_plain<bool>, read_bool, is_zero<bool>, false};
const Codec int32_codec = integer_codec<int32_t>;
const Codec int64_codec = integer_codec<int64_t>;
const Codec uint16_codec = integer_codec<uint16_t>;
const Codec uint32_codec = integer_codec<uint32_t>;
const Codec uint64_codec = integer_codec<uint64_t>;
const Codec double_codec{write_double, read_double, is_zero<double>, false};
const Codec json_codec{write_plain<Json>, read_json,
                       [](const void* value) { return as<Json>(value).is_null(); }, false};
const Codec shared_json_codec{[](const void* value) { return Json(*as<SharedJson>(value)); },
                              read_shared_json,
                              [](const void* value) { return as<SharedJson>(value)->is_null(); }, false};
const Codec object_codec{write_plain<JsonObject>, read_object,
                         [](const void* value) { return as<JsonObject>(value).empty(); }, false};
const Codec nothing_codec{[](const void*) { return Json(nullptr); }, read_nothing,
                          [](const void*) { return true; }, false};

Json write_record(std::span<const Field> fields, const void* record, const Tag& tag) {
  JsonObject object;
  object.reserve(fields.size() + 1);
  // If the first field already has the tag's key, that field writes the kind and the tag is left
  // out.
  if (!tag.key.empty() && (fields.empty() || fields.front().key != tag.key))
    object.emplace(tag.key, tag.text);
  for (const Field& field : fields) {
    if (field.keeps_rest) {
      for (const auto& member : as<JsonObject>(field.member(record)))
        object.insert_or_assign(member.key(), member.value());
    } else if (!field.codec) {
      // Constants are written whatever their presence, even when reading may do without them.
      object.emplace(field.key, field.constant);
    } else {
      const void* value = field.member(record);
      // An absent `usual` optional is dropped, while `or_null` falls through and its codec writes
      // null. A `defaulted` field is written even when empty.
      const bool skipped = (field.presence == Presence::usual && field.codec->optional) ||
                           field.presence >= Presence::skip_if_empty;
      if (skipped && field.codec->empty(value)) continue;
      object.emplace(field.key, field.codec->write(value));
    }
  }
  return object;
}

Result<> read_record(std::span<const Field> fields, std::string_view name, const Json& json, void* record) {
  JsonObject* rest = nullptr;
  // Looks at the last field only, which is why the rest field must stand there.
  if (!fields.empty() && fields.back().keeps_rest)
    rest = &as<JsonObject>(const_cast<void*>(fields.back().member(record)));
  if (json.is_object()) return read_members(fields, json.get_object(), record, rest);
  // Array elements have no keys to keep, so a record with a rest field accepts objects only.
  if (json.is_array() && !rest) return read_elements(fields, name, json.get_array(), record);
  return std::unexpected(wrong_type(json, fmt::format("struct {}", name)));
}

std::string index_place(size_t index) {
  return fmt::format("[{}]", index);
}

Error at_place(const std::string& place, Error error) {
  // A place that begins with an index belongs directly behind its list's key.
  const bool joined = error.message.starts_with('[');
  // Places are added from the inside out: "amount: invalid type" becomes "[1]: amount: invalid
  // type", then "prices[1]: amount: invalid type", with no colon between key and index.
  error.message = place + (joined ? "" : ": ") + error.message;
  return error;
}

Error wrong_type(const Json& found, std::string_view expected) {
  return {fmt::format("invalid type: {}, expected {}", describe(found), expected), ErrorKind::invalid};
}

// The index is the text's position in `texts`, so these must stand in the order of the variant's
// alternatives. The value points into `json`, or to the shared null for a bare text.
Result<Alternative> find_alternative(const Json& json, std::string_view name, std::string_view key,
                                     std::span<const std::string_view> texts) {
  const auto [text, value] = TRY(key.empty() ? split_single_key(json, name) : find_tag(json, name, key));
  const auto at = std::ranges::find(texts, text);
  if (at == texts.end()) return std::unexpected(unknown_variant(text, texts));
  return Alternative{static_cast<size_t>(at - texts.begin()), value};
}

// Two names give "`left` or `right`", three give "one of `a`, `b`, `c`", and a single one stands
// alone.
Error unknown_variant(std::string_view found, std::span<const std::string_view> names) {
  std::string expected = names.size() > 2 ? "one of " : "";
  const std::string_view between = names.size() > 2 ? ", " : " or ";
  for (size_t i = 0; i < names.size(); ++i) expected += fmt::format("{}`{}`", i ? between : "", names[i]);
  return {fmt::format("unknown variant `{}`, expected {}", found, expected), ErrorKind::invalid};
}

}  // namespace corvid::record_detail
