/*
 * Bends tool arguments towards a JSON schema and then validates them. validate_tool_arguments
 * works on a copy in a fixed order: first nulls that the schema rejects are dropped from optional
 * members, then coerce_to_schema walks value and schema side by side and converts what it can
 * read, and last the whole result is checked. What cannot be converted stays as it was, so that
 * the final check can report it. Validators for whole schemas and for parts of them come from one
 * cache shared by all calls.
 */
#include "ai/schema.h"

#include <charconv>
#include <cmath>
#include <set>
#include <unordered_map>

#include "ai/json_schema.h"
#include "base/guarded.h"
#include "base/text.h"

namespace corvid {
namespace {

// Each distinct schema is compiled once in the life of the process. Nothing when it makes no sense.
std::optional<JsonSchema> cached_schema_validator(const Json& schema) {
  static Guarded<std::unordered_map<std::string, std::optional<JsonSchema>>> cache;
  return cache.with([&](auto& validators) {
    // The written schema is the key. A failed compile leaves the empty optional in place, so a
    // senseless schema is not compiled again.
    const auto [entry, missing] = validators.try_emplace(write_json(schema));
    if (missing)
      if (auto compiled = JsonSchema::compile(schema)) entry->second = *std::move(compiled);
    return entry->second;
  });
}

// Turns whatever can be read as the type that the schema wants into it.
Json coerce_to_schema(Json value, const Json& schema);

const JsonObject* object_member(const Json& schema, std::string_view key) {
  const Json* member = find_member(schema, key);
  return member ? member->if_object() : nullptr;
}
const JsonArray* array_member(const Json& schema, std::string_view key) {
  const Json* member = find_member(schema, key);
  return member ? member->if_array() : nullptr;
}

// Calls function(item, schema) for each item of an array that `items` speaks of.
template <class Function>
void for_each_item(JsonArray& array, const Json& schema, const Function& function) {
  const Json* items = find_member(schema, "items");
  if (!items) return;
  for (size_t i = 0; i < array.size(); ++i) {
    // One schema serves all items, a list serves by position; items past its end are left alone.
    if (items->is_object())
      function(array[i], *items);
    else if (items->is_array() && i < items->get_array().size())
      function(array[i], items->get_array()[i]);
  }
}

bool null_is_in_place(const Json& schema) {
  // A part is compiled apart from its root, so a `$ref` into that root would lead nowhere. The
  // null stays, and the check of the whole schema decides.
  if (string_member(schema, "$ref")) return true;
  const auto validator = cached_schema_validator(schema);
  return !validator || validator->accepts(Json(nullptr));
}

// Models fill what they leave out with null, also where the schema has no room for it.
void drop_rejected_null_members(Json& value, const Json& schema) {
  const JsonObject* properties = object_member(schema, "properties");
  if (value.is_object() && properties) {
    JsonObject& object = value.get_object();
    // A required member keeps its null, since dropping it would only trade one error for another.
    // Coercion may still turn it into 0, "" or false.
    std::set<std::string_view> required;
    if (const JsonArray* names = array_member(schema, "required"))
      for (const Json& name : *names)
        if (name.is_string()) required.insert(name.get_string());
    std::vector<std::string_view> rejected;
    for (const auto& property : *properties) {
      Json* member = object.if_contains(property.key());
      if (!member) continue;
      if (!member->is_null())
        drop_rejected_null_members(*member, property.value());
      else if (!required.contains(property.key()) && !null_is_in_place(property.value()))
        rejected.push_back(property.key());
    }
    // The names point into the schema's keys, so erasing members of the object leaves them valid.
    for (const std::string_view name : rejected) object.erase(name);
  } else if (value.is_array()) {
    for_each_item(value.get_array(), schema, drop_rejected_null_members);
  }
}

std::optional<double> read_number(std::string_view text) {
  text = trim(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // from_chars also reads "inf" and "nan", which JSON has no numbers for, and stops early in
  // "7kg", which the test of `end` turns away.
  if (text.empty() || error != std::errc() || end != text.data() + text.size() || !std::isfinite(number))
    return std::nullopt;
  return number;
}

Json whole_number(double number) {
  // 2^63 is one more than the largest int64_t, so it must be caught too: casting a double outside
  // the range is undefined. Such numbers end at the nearest limit, 1e300 at the largest.
  constexpr double limit = 0x1p63;
  if (number >= limit) return std::numeric_limits<int64_t>::max();
  if (number <= -limit) return std::numeric_limits<int64_t>::min();
  return static_cast<int64_t>(number);
}

Json to_number(const Json& value, bool integer) {
  if (value.is_null()) return 0;
  if (value.is_bool()) return value.get_bool() ? 1 : 0;
  const auto number = value.is_string() ? read_number(value.get_string()) : std::nullopt;
  // Values that are numbers already end here too, since only texts are read, and stay as they are.
  if (!number) return value;
  if (std::trunc(*number) == *number) return whole_number(*number);
  // "7.5" stays a text where an integer is wanted, so that validation names it instead of a
  // rounded number passing.
  return integer ? value : Json(*number);
}

Json to_boolean(const Json& value) {
  if (value.is_null() || value == Json("false")) return false;
  if (value == Json("true")) return true;
  if (!value.is_number()) return value;
  const double number = value.to_number<double>();
  return number == 0 ? Json(false) : number == 1 ? Json(true) : value;
}

Json convert(const Json& value, std::string_view type) {
  if (type == "number" || type == "integer") return to_number(value, type == "integer");
  if (type == "boolean") return to_boolean(value);
  if (type == "string") {
    if (value.is_null()) return "";
    return value.is_bool() || value.is_number() ? Json(write_json(value)) : value;
  }
  const bool nothing =
      value == Json(false) || value == Json("") || (value.is_number() && value.to_number<double>() == 0);
  return type == "null" && nothing ? Json(nullptr) : value;
}

bool has_type(const Json& value, std::string_view type) {
  return (type == "null" && value.is_null()) || (type == "boolean" && value.is_bool()) ||
         (type == "string" && value.is_string()) || (type == "array" && value.is_array()) ||
         (type == "object" && value.is_object()) || (type == "number" && value.is_number()) ||
         (type == "integer" && (value.is_int64() || value.is_uint64()));
}

std::vector<std::string_view> type_names(const Json& schema) {
  std::vector<std::string_view> names;
  if (const auto name = string_member(schema, "type")) names.push_back(*name);
  if (const JsonArray* types = array_member(schema, "type"))
    for (const Json& type : *types)
      if (type.is_string()) names.push_back(type.get_string());
  return names;
}

Json coerce_to_type(Json value, const std::vector<std::string_view>& types) {
  // With several types, a value that already has one is kept: "5" stays a text for
  // ["integer","string"]. Otherwise the first type that changes it wins: 2.5 does not become an
  // integer there, so it becomes "2.5".
  if (types.size() > 1 && std::ranges::any_of(types, [&](auto type) { return has_type(value, type); }))
    return value;
  for (const std::string_view type : types)
    if (Json converted = convert(value, type); converted != value) return converted;
  return value;
}

void coerce_members(JsonObject& object, const Json& schema) {
  const JsonObject* properties = object_member(schema, "properties");
  if (properties)
    for (const auto& property : *properties)
      if (Json* member = object.if_contains(property.key()))
        *member = coerce_to_schema(std::move(*member), property.value());
  const Json* additional = find_member(schema, "additionalProperties");
  if (!additional || !additional->is_object()) return;
  for (auto& member : object)
    if (!properties || !properties->contains(member.key()))
      member.value() = coerce_to_schema(std::move(member.value()), *additional);
}

Json coerce_to_first_alternative(Json value, const JsonArray& alternatives) {
  const auto fits = [](const Json& value, const Json& schema) {
    const auto validator = cached_schema_validator(schema);
    return validator && validator->accepts(value);
  };
  // An untouched fit in any alternative goes before a conversion to an earlier one: "1" stays a
  // text for integer or string.
  for (const Json& schema : alternatives)
    if (fits(value, schema)) return value;
  // Each try starts from the original value. For integer or boolean, "true" cannot be read as a
  // number and fails the first, then fits the second as true.
  for (const Json& schema : alternatives)
    if (Json coerced = coerce_to_schema(value, schema); fits(coerced, schema)) return coerced;
  return value;
}

// Each step works on what the one before it returned: the parts of `allOf`, the alternatives, the
// schema's own type, then members and items. These last are reached only if `type` names object or
// array. No reference is followed, so the recursion goes no deeper than the schema as written.
Json coerce_to_schema(Json value, const Json& schema) {
  if (const JsonArray* all = array_member(schema, "allOf"))
    for (const Json& part : *all) value = coerce_to_schema(std::move(value), part);
  for (const char* key : {"anyOf", "oneOf"})
    if (const JsonArray* alternatives = array_member(schema, key))
      value = coerce_to_first_alternative(std::move(value), *alternatives);
  const auto types = type_names(schema);
  const auto wants = [&](std::string_view type) { return std::ranges::find(types, type) != types.end(); };
  value = coerce_to_type(std::move(value), types);
  if (value.is_object() && wants("object")) coerce_members(value.get_object(), schema);
  if (value.is_array() && wants("array"))
    for_each_item(value.get_array(), schema,
                  [](Json& item, const Json& schema) { item = coerce_to_schema(std::move(item), schema); });
  return value;
}

std::string describe_violations(const JsonSchema& validator, const Json& value) {
  std::string lines;
  for (const SchemaViolation& violation : validator.find_violations(value))
    lines += fmt::format("{}  - {}: {}", lines.empty() ? "" : "\n", violation.location, violation.message);
  return lines.empty() ? "Unknown validation error" : lines;
}

}  // namespace

Result<Json> validate_tool_arguments(const Tool& tool, const Json& arguments) {
  // The copy keeps `arguments` as received for the error, while the violations speak of the
  // converted value.
  Json value = arguments;
  // This has to come before coercion, which would turn the null of an optional integer into 0 and
  // hand the tool a number that the model did not send.
  drop_rejected_null_members(value, tool.parameters);
  value = coerce_to_schema(std::move(value), tool.parameters);
  const auto validator = cached_schema_validator(tool.parameters);
  if (!validator || validator->accepts(value)) return value;
  std::string name;
  append_json_string(name, tool.name);
  return fail(ErrorKind::invalid,
              "schema error: Validation failed for tool {}:\n{}\n\nReceived arguments:\n{}", name,
              describe_violations(*validator, value), shown_value(write_json_pretty(arguments)));
}

}  // namespace corvid
