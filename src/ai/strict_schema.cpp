/*
 * Rewrites a tool's JSON schema into a stricter form, and finds the text parameter of a tool held
 * to a grammar. to_strict_schema works on a copy: apply_strict_rules goes down through "anyOf",
 * "items" and the properties, partly by way of the two make_ helpers that call it back, and the
 * first thing it can't express ends the walk with false. The copy, perhaps half changed, is then
 * dropped, so a caller gets a finished schema or nothing. The grammar functions only read the
 * tool.
 */
#include "ai/strict_schema.h"

#include <algorithm>
#include <set>
#include <string_view>

#include "base/text.h"

namespace corvid {
namespace {

// What strict mode can't express.
constexpr std::string_view unsupported_keywords[] = {
    "$ref",
    "$defs",
    "definitions",
    "allOf",
    "oneOf",
    "patternProperties",
    "dependentSchemas",
    "dependencies",
    "unevaluatedProperties",
    "propertyNames",
    "contains",
    "prefixItems",
    "not",
    "if",
    "then",
    "else",
};

// Takes a single string or an array of them, the two forms "type" can have; it serves "required"
// as well. A null pointer, for an absent member, lists nothing.
bool lists(const Json* value, std::string_view text) {
  if (!value) return false;
  if (value->is_array()) return std::ranges::find(value->get_array(), Json(text)) != value->get_array().end();
  return *value == Json(text);
}

// One sign is enough, and the alternatives of "anyOf" are searched in the same way. An empty
// schema shows none, so it counts as not allowing null.
bool allows_null(const Json& schema) {
  const Json* type = find_member(schema, "type");
  const Json* constant = find_member(schema, "const");
  const Json* values = find_member(schema, "enum");
  const Json* alternatives = find_member(schema, "anyOf");
  return lists(type, "null") || (constant && constant->is_null()) ||
         (values && values->is_array() &&
          std::ranges::any_of(values->get_array(), [](const Json& value) { return value.is_null(); })) ||
         (alternatives && alternatives->is_array() &&
          std::ranges::any_of(alternatives->get_array(), allows_null));
}

bool apply_strict_rules(Json& schema);

// Arrays and objects are refused as alternatives. Because make_properties_strict wraps optional
// properties in "anyOf", an optional array that doesn't allow null by itself makes the whole
// schema fail here.
bool make_alternatives_strict(Json& alternatives) {
  if (!alternatives.is_array() || alternatives.get_array().empty()) return false;
  return std::ranges::all_of(alternatives.get_array(), [](Json& schema) {
    const Json* type = find_member(schema, "type");
    return !lists(type, "array") && !lists(type, "object") && !find_member(schema, "properties") &&
           !find_member(schema, "items") && apply_strict_rules(schema);
  });
}

bool make_properties_strict(Json& properties, const Json* required) {
  if (!properties.is_object()) return false;
  for (auto& property : properties.get_object()) {
    Json& schema = property.value();
    const bool optional = !required || !required->is_array() || !lists(required, property.key());
    // An optional {"type": "string"} becomes {"anyOf": [{"type": "string"}, {"type": "null"}]}, so
    // null can stand for a property left out. The wrapping comes first because the rules below
    // must also judge the result.
    if (optional && !allows_null(schema))
      schema = JsonObject{{"anyOf", JsonArray{std::move(schema), JsonObject{{"type", "null"}}}}};
    if (!apply_strict_rules(schema)) return false;
  }
  return true;
}

// False when the schema can't be made strict; it may be half changed then.
bool apply_strict_rules(Json& schema) {
  if (!schema.is_object()) return false;
  JsonObject& object = schema.get_object();
  if (std::ranges::any_of(unsupported_keywords, [&](auto key) { return object.contains(key); })) return false;
  Json* alternatives = object.if_contains("anyOf");
  if (alternatives && !make_alternatives_strict(*alternatives)) return false;
  Json* items = object.if_contains("items");
  if (items && !apply_strict_rules(*items)) return false;
  // Schemas of other types are done here, but "properties" without the type "object" is refused.
  if (string_member(schema, "type") != "object") return !object.contains("properties");

  const Json* additional = object.if_contains("additionalProperties");
  if (additional && *additional != Json(false)) return false;
  JsonArray names;
  if (Json* properties = object.if_contains("properties")) {
    // This reads the old "required" to tell which properties are optional, so it must run before
    // that list is replaced below.
    if (!make_properties_strict(*properties, object.if_contains("required"))) return false;
    for (const auto& property : properties->get_object()) names.emplace_back(property.key());
  }
  object["required"] = std::move(names);
  object["additionalProperties"] = false;
  return true;
}

}  // namespace

std::optional<Json> to_strict_schema(const Json& schema) {
  Json strict = schema;
  // The rules accept {"type": "string"} further down, but the outermost schema must be an object.
  if (!apply_strict_rules(strict) || string_member(strict, "type") != "object") return std::nullopt;
  return strict;
}

std::optional<Json> strict_parameters(const Tool& tool) {
  const auto& sampling = tool.constrained_sampling;
  // The value of strict isn't looked at: prefer and require give the same result here.
  if (!sampling || !std::holds_alternative<JsonSchemaSampling>(*sampling)) return std::nullopt;
  return to_strict_schema(tool.parameters);
}

std::optional<std::string> grammar_tool_input_parameter(const Tool& tool) {
  const auto* grammar =
      tool.constrained_sampling ? std::get_if<GrammarSampling>(&*tool.constrained_sampling) : nullptr;
  const auto has_text = [](const auto& variant) { return !trim(variant.second).empty(); };
  if (!grammar || std::ranges::none_of(grammar->variants, has_text)) return std::nullopt;
  const Json* required = find_member(tool.parameters, "required");
  const Json* properties = find_member(tool.parameters, "properties");
  // Exactly one parameter must be required, and it must be a string. Further optional properties
  // don't matter.
  if (string_member(tool.parameters, "type") != "object" || !properties || !required ||
      !required->is_array() || required->get_array().size() != 1 || !required->get_array()[0].is_string())
    return std::nullopt;
  std::string name(std::string_view(required->get_array()[0].get_string()));
  const Json* parameter = find_member(*properties, name);
  if (!parameter || string_member(*parameter, "type") != "string") return std::nullopt;
  return name;
}

std::map<std::string, std::string> map_grammar_tool_inputs(const std::vector<Tool>& tools) {
  std::map<std::string, std::string> inputs;
  // When two tools share a name and both have such a parameter, the later one wins.
  for (const Tool& tool : tools)
    if (auto parameter = grammar_tool_input_parameter(tool)) inputs[tool.name] = *std::move(parameter);
  return inputs;
}

}  // namespace corvid
