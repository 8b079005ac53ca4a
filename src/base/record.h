// Records: structs declared once for code and JSON.
//
//   struct Turn {                                  // turn.h
//     std::string role;
//     std::optional<int64_t> tokens;               // absent when unknown
//     static const FieldList fields;
//   };
//   constexpr Field turn_fields[]{                 // turn.cpp
//       field<&Turn::role>("role"), field<&Turn::tokens>("tokens")};
//   constexpr FieldList Turn::fields = turn_fields;
//
// to_json(turn) writes the keys in this order. from_json<Turn>(json) takes them in any order,
// skips unknown ones, and names the key in every error. Members may be texts, numbers, booleans,
// Json, optionals, vectors, ordered maps from texts or enums, enums with EnumNames, other records,
// variants with UnionTags, shared pointers to constant ones of these, and types with
// `Json to_json() const` and `static Result<T> from_json(const Json&)`.
//
// from_json also takes an array of the values in the fields' order, unless the record keeps unknown
// keys. At its end, only fields that are `defaulted` or `skip_if_empty` may be missing.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/shared_json.h"
#include "base/shared_text.h"

namespace corvid {

/// How the values of one type are read and written. One constant object for each type.
struct Codec {
  Json (*write)(const void* value);
  /// Error texts begin with the place inside the value, as in "[1]: invalid type: ...".
  Result<> (*read)(const Json& json, void* value);
  /// Nothing there: an absent optional, an empty text, list or map, false, zero.
  bool (*empty)(const void* value);
  /// An optional: its key may be missing or null.
  bool optional;
};

enum class Presence : uint8_t {
  usual,          // required; an optional may be missing or null, and isn't written when absent
  or_null,        // as usual, but an absent optional is written as null
  defaulted,      // may be missing and keeps its initial value then; always written
  skip_if_empty,  // as defaulted, but not written when empty
  null_if_empty,  // as skip_if_empty, and null reads as missing
};

struct Field {
  std::string_view key;
  const void* (*member)(const void* record);  // null: a constant, or the rest
  const Codec* codec;
  Presence presence;
  std::string_view constant = {};
  bool keeps_rest = false;            // a JsonObject that takes all unknown keys
  std::string_view description = {};  // for those who fill in the record
};
using FieldList = std::span<const Field>;

template <class T>
struct EnumName {
  T value;
  std::string_view name;
  bool only_read = false;  // a further text for a value that has its own
};
/// Specialise to give an enum its JSON texts:
/// template <> inline constexpr std::array EnumNames<Side>{EnumName{Side::left, "left"}, ...};
template <class T>
inline constexpr std::nullptr_t EnumNames = nullptr;

template <class T>
concept NamedEnum = std::is_enum_v<T> && !std::is_same_v<decltype(EnumNames<T>), const std::nullptr_t>;

template <NamedEnum T>
constexpr std::string_view enum_text(T value) {
  for (const auto& row : EnumNames<T>)
    if (row.value == value) return row.name;
  return {};
}
template <NamedEnum T>
constexpr std::optional<T> enum_value(std::string_view text) {
  for (const auto& row : EnumNames<T>)
    if (row.name == text) return row.value;
  return std::nullopt;
}

/// What a variant's alternatives are called, in their order:
///   struct Shape : std::variant<Circle, Square> {
///     using variant::variant;
///     static constexpr UnionTags<2> tags{"Shape", "type", {"circle", "square"}};
///   };
/// writes {"type":"circle","radius":1}. Without a key the tag holds the value: {"circle":{...}};
/// an alternative std::monostate is the bare text then.
template <size_t N>
struct UnionTags {
  std::string_view name;  // for errors
  std::string_view key;
  std::array<std::string_view, N> texts;
};

template <class T>
concept Record = requires { T::fields.size(); };

template <class T>
concept TaggedUnion = requires { T::tags.texts.size(); };

template <class T>
concept SelfCoded = requires(const T& value, const Json& json) {
  { value.to_json() } -> std::convertible_to<Json>;
  T::from_json(json);
};

// A struct whose keys depend on its kind calls these from its own to_json and from_json.
namespace record_detail {

struct Tag {
  std::string_view key, text;
};
/// A tag comes first, unless the record has a field of that key itself.
Json write_record(std::span<const Field> fields, const void* record, const Tag& tag = {});
/// `name` is the record's type, for errors.
Result<> read_record(std::span<const Field> fields, std::string_view name, const Json& json, void* record);
/// Puts a place before an error's text: "key: text", "[1]: text", "key[1]: text".
Error at_place(const std::string& place, Error error);
std::string index_place(size_t index);
Error wrong_type(const Json& found, std::string_view expected);
Error unknown_variant(std::string_view found, std::span<const std::string_view> names);

/// A union's value as read: which alternative, and where its own value stands.
struct Alternative {
  size_t index;
  const Json* value;
};
Result<Alternative> find_alternative(const Json& json, std::string_view name, std::string_view key,
                                     std::span<const std::string_view> texts);

extern const Codec string_codec, shared_text_codec, bool_codec, int32_codec, int64_codec, uint16_codec,
    uint32_codec, uint64_codec, double_codec, json_codec, shared_json_codec, object_codec, nothing_codec;

template <class T>
struct CodecOf;
template <class T>
inline constexpr const Codec* codec_of = &CodecOf<T>::codec;

template <>
inline constexpr const Codec* codec_of<std::string> = &string_codec;
template <>
inline constexpr const Codec* codec_of<SharedText> = &shared_text_codec;
template <>
inline constexpr const Codec* codec_of<bool> = &bool_codec;
template <>
inline constexpr const Codec* codec_of<int32_t> = &int32_codec;
template <>
inline constexpr const Codec* codec_of<int64_t> = &int64_codec;
template <>
inline constexpr const Codec* codec_of<uint16_t> = &uint16_codec;
template <>
inline constexpr const Codec* codec_of<uint32_t> = &uint32_codec;
template <>
inline constexpr const Codec* codec_of<uint64_t> = &uint64_codec;
template <>
inline constexpr const Codec* codec_of<double> = &double_codec;
template <>
inline constexpr const Codec* codec_of<Json> = &json_codec;
template <>
inline constexpr const Codec* codec_of<SharedJson> = &shared_json_codec;
template <>
inline constexpr const Codec* codec_of<JsonObject> = &object_codec;
template <>
inline constexpr const Codec* codec_of<std::monostate> = &nothing_codec;

template <class T>
const T& as(const void* value) {
  return *static_cast<const T*>(value);
}
template <class T>
T& as(void* value) {
  return *static_cast<T*>(value);
}

/// The type's name as it stands in the code, without its namespaces.
template <class T>
constexpr std::string_view type_name() {
  std::string_view text = __PRETTY_FUNCTION__;  // "... [with T = corvid::Turn; ...]"
  text.remove_prefix(text.find("T = ") + 4);
  text = text.substr(0, text.find_first_of(";]"));
  return text.substr(text.rfind(':') + 1);
}

inline bool never_empty(const void*) {
  return false;
}

template <Record T>
struct CodecOf<T> {
  static Json write(const void* value) { return write_record(T::fields, value); }
  static Result<> read(const Json& json, void* value) {
    return read_record(T::fields, type_name<T>(), json, value);
  }
  static constexpr Codec codec{write, read, never_empty, false};
};

template <SelfCoded T>
  requires(!Record<T>)
struct CodecOf<T> {
  static Json write(const void* value) { return as<T>(value).to_json(); }
  static Result<> read(const Json& json, void* value) {
    auto result = T::from_json(json);
    if (!result) return std::unexpected(std::move(result).error());
    as<T>(value) = *std::move(result);
    return {};
  }
  static constexpr Codec codec{write, read, never_empty, false};
};

template <NamedEnum T>
Result<T> read_enum(std::string_view text) {
  if (const auto value = enum_value<T>(text)) return *value;
  std::vector<std::string_view> names;
  for (const auto& row : EnumNames<T>)
    if (!row.only_read) names.push_back(row.name);
  return std::unexpected(unknown_variant(text, names));
}

template <NamedEnum T>
struct CodecOf<T> {
  static Json write(const void* value) { return Json(enum_text(as<T>(value))); }
  static Result<> read(const Json& json, void* value) {
    if (!json.is_string()) return std::unexpected(wrong_type(json, "a string"));
    as<T>(value) = TRY(read_enum<T>(json.get_string()));
    return {};
  }
  static constexpr Codec codec{write, read, never_empty, false};
};

template <TaggedUnion T>
struct CodecOf<T> {
  static Json write(const void* value) {
    const T& held = as<T>(value);
    const Tag tag{T::tags.key, T::tags.texts[held.index()]};
    return std::visit([&](const auto& alternative) { return write_alternative(tag, alternative); }, held);
  }
  static Result<> read(const Json& json, void* value) {
    const Alternative found = TRY(find_alternative(json, T::tags.name, T::tags.key, T::tags.texts));
    return [&]<size_t... I>(std::index_sequence<I...>) {
      static constexpr std::array readers{read_alternative<I>...};
      return readers[found.index](*found.value, as<T>(value));
    }(std::make_index_sequence<T::tags.texts.size()>());
  }
  static constexpr Codec codec{write, read, never_empty, false};

 private:
  template <class V>
  static Json write_alternative(const Tag& tag, const V& alternative) {
    if constexpr (Record<V>)
      if (!tag.key.empty()) return write_record(V::fields, &alternative, tag);
    if constexpr (std::is_same_v<V, std::monostate>) return Json(tag.text);
    return JsonObject{{tag.text, codec_of<V>->write(&alternative)}};
  }
  template <size_t I>
  static Result<> read_alternative(const Json& json, T& value) {
    auto& alternative = value.template emplace<I>();
    return codec_of<std::remove_reference_t<decltype(alternative)>>->read(json, &alternative);
  }
};

template <class T>
struct CodecOf<std::optional<T>> {
  static Json write(const void* value) {
    const auto& optional = as<std::optional<T>>(value);
    return optional ? codec_of<T>->write(&*optional) : Json(nullptr);
  }
  static Result<> read(const Json& json, void* value) {
    auto& optional = as<std::optional<T>>(value);
    optional.reset();
    if (json.is_null()) return {};
    auto result = codec_of<T>->read(json, &optional.emplace());
    if (!result) optional.reset();
    return result;
  }
  static bool empty(const void* value) { return !as<std::optional<T>>(value); }
  static constexpr Codec codec{write, read, empty, true};
};

template <class T>
struct CodecOf<std::vector<T>> {
  static Json write(const void* value) {
    JsonArray array;
    array.reserve(as<std::vector<T>>(value).size());
    for (const T& item : as<std::vector<T>>(value)) array.push_back(codec_of<T>->write(&item));
    return array;
  }
  static Result<> read(const Json& json, void* value) {
    if (!json.is_array()) return std::unexpected(wrong_type(json, "a sequence"));
    auto& items = as<std::vector<T>>(value);
    items.clear();
    items.reserve(json.get_array().size());
    for (const Json& element : json.get_array()) {
      auto result = codec_of<T>->read(element, &items.emplace_back());
      if (!result) return std::unexpected(at_place(index_place(items.size() - 1), std::move(result).error()));
    }
    return {};
  }
  static bool empty(const void* value) { return as<std::vector<T>>(value).empty(); }
  static constexpr Codec codec{write, read, empty, false};
};

template <class Key, class T>
struct CodecOf<std::map<Key, T>> {
  using Map = std::map<Key, T>;
  static Json write(const void* value) {
    JsonObject object;
    for (const auto& [key, item] : as<Map>(value)) {
      if constexpr (NamedEnum<Key>)
        object.emplace(enum_text(key), codec_of<T>->write(&item));
      else
        object.emplace(key, codec_of<T>->write(&item));
    }
    return object;
  }
  static Result<> read(const Json& json, void* value) {
    if (!json.is_object()) return std::unexpected(wrong_type(json, "a map"));
    Map& map = as<Map>(value);
    map.clear();
    for (const auto& member : json.get_object()) {
      Key key;
      if constexpr (NamedEnum<Key>)
        key = TRY(read_enum<Key>(member.key()));
      else
        key = member.key();
      auto result = codec_of<T>->read(member.value(), &map[key]);
      if (!result) return std::unexpected(at_place(std::string(member.key()), std::move(result).error()));
    }
    return {};
  }
  static bool empty(const void* value) { return as<Map>(value).empty(); }
  static constexpr Codec codec{write, read, empty, false};
};

template <class T>
struct CodecOf<std::shared_ptr<const T>> {
  using Pointer = std::shared_ptr<const T>;
  static Json write(const void* value) {
    const Pointer& pointer = as<Pointer>(value);
    return pointer ? codec_of<T>->write(pointer.get()) : Json(nullptr);
  }
  static Result<> read(const Json& json, void* value) {
    auto pointee = std::make_shared<T>();
    auto result = codec_of<T>->read(json, pointee.get());
    as<Pointer>(value) = std::move(pointee);
    return result;
  }
  static constexpr Codec codec{write, read, never_empty, false};
};

// What leads from a record to a value inside it.
template <class T>
struct Step;
template <class Owner, class Value>
struct Step<Value Owner::*> {
  using owner = Owner;
  using value = Value;
};
template <class Owner, class Value>
struct Step<const Value& (*)(const Owner&)> {
  using owner = Owner;
  using value = Value;
};

template <auto First, auto... Rest>
const void* member_address(const void* record) {
  const void* member = &std::invoke(First, as<typename Step<decltype(First)>::owner>(record));
  if constexpr (sizeof...(Rest) == 0)
    return member;
  else
    return member_address<Rest...>(member);
}

template <auto First, auto... Rest>
struct LastStep : LastStep<Rest...> {};
template <auto First>
struct LastStep<First> : Step<decltype(First)> {};

}  // namespace record_detail

/// Several members lead into a nested struct whose keys stand beside the record's own:
/// field<&Order::price, &Price::amount>("amount"). Functions from reference to reference may
/// stand between them.
template <auto... Path>
constexpr Field field(std::string_view key, Presence presence = Presence::usual) {
  using Value = typename record_detail::LastStep<Path...>::value;
  return {key, record_detail::member_address<Path...>, record_detail::codec_of<Value>, presence};
}

template <auto... Path>
constexpr Field field(std::string_view key, std::string_view description) {
  Field described = field<Path...>(key);
  described.description = description;
  return described;
}

/// A key that always holds the same text, such as a message's role. Reading requires it, unless
/// it is `defaulted`.
constexpr Field constant_field(std::string_view key, std::string_view text,
                               Presence presence = Presence::usual) {
  return {key, nullptr, nullptr, presence, text};
}

/// A JsonObject member that keeps the unknown keys, written after the others. Must stand last.
template <auto Member>
constexpr Field rest_field() {
  return {"", record_detail::member_address<Member>, nullptr, Presence::usual, {}, true};
}

template <class T>
Json to_json(const T& value) {
  return record_detail::codec_of<T>->write(&value);
}

template <class T>
Result<T> from_json(const Json& json) {
  T value{};
  auto result = record_detail::codec_of<T>->read(json, &value);
  if (!result) return std::unexpected(std::move(result).error());
  return value;
}

}  // namespace corvid
