// Records: structs declared once for code and JSON.
//
//   struct Turn {                                  // turn.h
//     std::string role;
//     std::optional<int64_t> tokens;               // absent when unknown
//     static const std::array<Field, 2> fields;
//   };
//   constexpr std::array<Field, 2> Turn::fields{   // turn.cpp
//       field<&Turn::role>("role"), field<&Turn::tokens>("tokens")};
//
// to_json(turn) writes the keys in this order. from_json<Turn>(json) takes them in any order,
// skips unknown ones, and names the key in every error. Members may be texts, numbers, booleans,
// Json, optionals, vectors, ordered maps from text, enums with EnumNames, other records, and
// types with `Json to_json() const` and `static Result<T> from_json(const Json&)`.
//
// from_json also takes an array of the values in the fields' order, unless the record keeps unknown
// keys. At its end, only fields that are `defaulted` or `skip_if_empty` may be missing.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/json.h"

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
};

struct Field {
  std::string_view key;
  const void* (*member)(const void* record);  // null: a constant, or the rest
  const Codec* codec;
  Presence presence;
  std::string_view constant = {};
  bool keeps_rest = false;  // a JsonObject that takes all unknown keys
};

template <class T>
struct EnumName {
  T value;
  std::string_view name;
};
/// Specialise to give an enum its JSON texts:
/// template <> inline constexpr std::array EnumNames<Side>{EnumName{Side::left, "left"}, ...};
template <class T>
inline constexpr std::nullptr_t EnumNames = nullptr;

template <class T>
concept NamedEnum = std::is_enum_v<T> && !std::is_same_v<decltype(EnumNames<T>), const std::nullptr_t>;

template <class T>
concept Record = requires { T::fields.size(); };

template <class T>
concept SelfCoded = requires(const T& value, const Json& json) {
  { value.to_json() } -> std::convertible_to<Json>;
  T::from_json(json);
};

namespace record_detail {

Json write_record(std::span<const Field> fields, const void* record);
/// `name` is the record's type, for errors.
Result<> read_record(std::span<const Field> fields, std::string_view name, const Json& json, void* record);
/// Puts a place before an error's text: "key: text", "[1]: text", "key[1]: text".
Error at_place(std::string place, Error error);
std::string index_place(size_t index);
Error wrong_type(const Json& found, std::string_view expected);
Error unknown_variant(std::string_view found, std::span<const std::string_view> names);

extern const Codec string_codec, bool_codec, int32_codec, int64_codec, uint32_codec, uint64_codec,
    double_codec, json_codec, object_codec;

template <class T>
struct CodecOf;
template <class T>
inline constexpr const Codec* codec_of = &CodecOf<T>::codec;

template <>
inline constexpr const Codec* codec_of<std::string> = &string_codec;
template <>
inline constexpr const Codec* codec_of<bool> = &bool_codec;
template <>
inline constexpr const Codec* codec_of<int32_t> = &int32_codec;
template <>
inline constexpr const Codec* codec_of<int64_t> = &int64_codec;
template <>
inline constexpr const Codec* codec_of<uint32_t> = &uint32_codec;
template <>
inline constexpr const Codec* codec_of<uint64_t> = &uint64_codec;
template <>
inline constexpr const Codec* codec_of<double> = &double_codec;
template <>
inline constexpr const Codec* codec_of<Json> = &json_codec;
template <>
inline constexpr const Codec* codec_of<JsonObject> = &object_codec;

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
struct CodecOf<T> {
  static Json write(const void* value) {
    for (const auto& row : EnumNames<T>)
      if (row.value == as<T>(value)) return Json(row.name);
    return Json(nullptr);
  }
  static Result<> read(const Json& json, void* value) {
    if (!json.is_string()) return std::unexpected(wrong_type(json, "a string"));
    const std::string_view text = json.get_string();
    std::array<std::string_view, EnumNames<T>.size()> names;
    for (size_t i = 0; i < names.size(); ++i) {
      names[i] = EnumNames<T>[i].name;
      if (names[i] == text) {
        as<T>(value) = EnumNames<T>[i].value;
        return {};
      }
    }
    return std::unexpected(unknown_variant(text, names));
  }
  static constexpr Codec codec{write, read, never_empty, false};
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

template <class T>
struct CodecOf<std::map<std::string, T>> {
  using Map = std::map<std::string, T>;
  static Json write(const void* value) {
    JsonObject object;
    for (const auto& [key, item] : as<Map>(value)) object.emplace(key, codec_of<T>->write(&item));
    return object;
  }
  static Result<> read(const Json& json, void* value) {
    if (!json.is_object()) return std::unexpected(wrong_type(json, "a map"));
    Map& map = as<Map>(value);
    map.clear();
    for (const auto& member : json.get_object()) {
      auto result = codec_of<T>->read(member.value(), &map[std::string(member.key())]);
      if (!result) return std::unexpected(at_place(std::string(member.key()), std::move(result).error()));
    }
    return {};
  }
  static bool empty(const void* value) { return as<Map>(value).empty(); }
  static constexpr Codec codec{write, read, empty, false};
};

template <class T>
struct MemberPointer;
template <class Owner, class Value>
struct MemberPointer<Value Owner::*> {
  using owner = Owner;
  using value = Value;
};

template <auto Member>
const void* member_address(const void* record) {
  return &(as<typename MemberPointer<decltype(Member)>::owner>(record).*Member);
}

}  // namespace record_detail

template <auto Member>
constexpr Field field(std::string_view key, Presence presence = Presence::usual) {
  using Value = typename record_detail::MemberPointer<decltype(Member)>::value;
  return {key, record_detail::member_address<Member>, record_detail::codec_of<Value>, presence};
}

/// A key that always holds the same text, such as a message's role. Reading requires it.
constexpr Field constant_field(std::string_view key, std::string_view text) {
  return {key, nullptr, nullptr, Presence::usual, text};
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
