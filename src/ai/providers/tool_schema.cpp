#include "ai/providers/tool_schema.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>

namespace corvid {
namespace {

constexpr std::string_view alternatives[] = {"anyOf", "oneOf"};
constexpr std::string_view references[] = {"allOf", "$ref"};
constexpr std::string_view conditions[] = {"enum", "not"};

// What a schema says of an object's members, wherever it says so.
struct Members {
  JsonObject properties;
  std::set<std::string> required;
};

class MemberCollector {
 public:
  explicit MemberCollector(const Json& root) : root_(root) {}

  Members collect(const Json& schema, int depth = 0) {
    Members members;
    // A schema can refer to itself, and in many places.
    constexpr int deepest = 16, most_visits = 1000;
    if (depth > deepest || ++visits_ > most_visits) return members;
    const Json& own = member_or_null(schema, "properties");
    if (own.is_object()) members.properties = own.get_object();
    for (const Json& name : list_member(schema, "required"))
      if (name.is_string()) members.required.emplace(name.get_string());
    for (const Json& part : list_member(schema, "allOf")) add_part(members, collect(part, depth + 1));
    if (const Json* target = find_reference(schema)) add_part(members, collect(*target, depth + 1));
    for (const std::string_view key : alternatives)
      add_alternatives(members, list_member(schema, key), depth);
    return members;
  }

 private:
  // Only those within the schema: "#/$defs/Name".
  const Json* find_reference(const Json& schema) const {
    const auto reference = string_member(schema, "$ref");
    if (!reference || !reference->starts_with("#/")) return nullptr;
    boost::system::error_code missing;
    return root_.find_pointer(reference->substr(1), missing);
  }

  static void add_properties(JsonObject& all, const JsonObject& more) {
    for (const auto& property : more) {
      Json& known = all[property.key()];
      if (known.is_null() || known == property.value()) {
        known = property.value();
        continue;
      }
      // Each alternative has its own idea of it.
      Json* choices = known.is_object() && known.get_object().size() == 1
                          ? known.get_object().if_contains("anyOf")
                          : nullptr;
      if (!choices || !choices->is_array()) {
        known = Json{{"anyOf", JsonArray{known}}};
        choices = &known.get_object()["anyOf"];
      }
      auto& list = choices->get_array();
      if (std::ranges::find(list, property.value()) == list.end()) list.push_back(property.value());
    }
  }

  static void add_part(Members& members, Members part) {
    add_properties(members.properties, part.properties);
    members.required.merge(part.required);
  }

  void add_alternatives(Members& members, const JsonArray& schemas, int depth) {
    std::optional<std::set<std::string>> required;  // by all so far
    for (const Json& schema : schemas) {
      const Members own = collect(schema, depth + 1);
      add_properties(members.properties, own.properties);
      if (!required)
        required = own.required;
      else
        std::erase_if(*required, [&](const std::string& name) { return !own.required.contains(name); });
    }
    if (required) members.required.merge(*required);
  }

  const Json& root_;
  int visits_ = 0;
};

bool is_list(const Json& schema) {
  const Json& type = member_or_null(schema, "type");
  return type == Json("array") ||
         (type.is_array() && std::ranges::find(type.get_array(), Json("array")) != type.get_array().end());
}

// Calls visit for each object that may be a schema. Values that only look like one are passed over.
template <class Value>
void for_each_schema(Value& value, const auto& visit) {
  constexpr std::string_view values[] = {"default", "const",    "enum",
                                         "example", "examples", "dependentRequired"};
  constexpr std::string_view named_schemas[] = {
      "properties", "$defs", "definitions", "patternProperties", "dependentSchemas", "dependencies"};
  if (value.is_array())
    for (auto& item : value.get_array()) for_each_schema(item, visit);
  if (!value.is_object()) return;
  visit(value);
  for (auto&& member : value.get_object()) {
    const std::string_view key = member.key();
    if (key.starts_with("x-") || std::ranges::find(values, key) != std::end(values)) continue;
    if (member.value().is_object() && std::ranges::find(named_schemas, key) != std::end(named_schemas))
      for (auto&& named : member.value().get_object()) for_each_schema(named.value(), visit);
    else
      for_each_schema(member.value(), visit);
  }
}

bool is_type(const Json& type) {
  constexpr std::string_view types[] = {"array", "boolean", "integer", "null", "number", "object", "string"};
  if (type.is_array()) return std::ranges::all_of(type.get_array(), is_type);
  return type.is_string() && std::ranges::find(types, std::string_view(type.get_string())) != std::end(types);
}

constexpr std::pair<std::string_view, std::string_view> limits[] = {{"exclusiveMinimum", "minimum"},
                                                                    {"exclusiveMaximum", "maximum"}};

bool has_old_words(const Json& schema) {
  const auto says = [&](std::string_view key, const auto& old) {
    const Json* value = schema.get_object().if_contains(key);
    return value && old(*value);
  };
  return says("items", [](const Json& items) { return items.is_array(); }) ||
         says("required", [](const Json& required) { return !required.is_array(); }) ||
         says("type", [](const Json& type) { return !is_type(type); }) ||
         std::ranges::any_of(limits, [&](const auto& limit) {
           return says(limit.first, [](const Json& flag) { return flag.is_bool(); });
         });
}

// A list had a schema for each of its places, and one for all behind them.
void renew_items(JsonObject& schema) {
  Json* items = schema.if_contains("items");
  if (!items || !items->is_array()) return;
  JsonArray kinds;
  const auto add = [&](const Json& kind) {
    if (std::ranges::find(kinds, kind) == kinds.end()) kinds.push_back(kind);
  };
  std::ranges::for_each(items->get_array(), add);
  if (const Json* others = schema.if_contains("additionalItems"); others && others->is_object()) add(*others);
  if (kinds.size() == 1)
    *items = Json(kinds[0]);
  else
    *items = kinds.empty() ? JsonObject() : JsonObject{{"anyOf", kinds}};
  schema.erase("additionalItems");
}

// A flag said whether the limit itself was out.
void renew_limits(JsonObject& schema) {
  for (const auto& [exclusive, limit] : limits) {
    const Json* flag = schema.if_contains(exclusive);
    if (!flag || !flag->is_bool()) continue;
    const Json* value = schema.if_contains(limit);
    if (flag->get_bool() && value) {
      schema[exclusive] = Json(*value);
      schema.erase(limit);
    } else {
      schema.erase(exclusive);
    }
  }
}

// Each property said for itself whether it was required.
void renew_required(JsonObject& schema) {
  if (const Json* required = schema.if_contains("required"); required && !required->is_array())
    schema.erase("required");
  Json* properties = schema.if_contains("properties");
  if (!properties || !properties->is_object()) return;
  JsonArray names;
  for (auto& property : properties->get_object()) {
    const Json* required = find_member(property.value(), "required");
    if (!required || !required->is_bool()) continue;
    if (required->get_bool()) names.emplace_back(property.key());
    property.value().get_object().erase("required");
  }
  if (names.empty()) return;
  Json& required = schema["required"];
  if (!required.is_array()) required = JsonArray();
  for (const Json& name : names)
    if (std::ranges::find(required.get_array(), name) == required.get_array().end())
      required.get_array().push_back(name);
}

}  // namespace

const Json& in_newest_words(const Json& schema, Json& changed) {
  bool is_old = false;
  for_each_schema(schema, [&](const Json& part) { is_old |= has_old_words(part); });
  if (!is_old) return schema;
  changed = schema;
  for_each_schema(changed, [](Json& part) {
    JsonObject& object = part.get_object();
    renew_items(object);
    renew_limits(object);
    renew_required(object);
    // "any", or a word that no draft knows.
    if (const Json* type = object.if_contains("type"); type && !is_type(*type)) object.erase("type");
  });
  changed.get_object().erase("$schema");  // names the older draft
  return changed;
}

const Json& without_alternatives(const Json& schema, Json& changed) {
  const auto stands_there = [&](std::string_view key) { return find_member(schema, key) != nullptr; };
  const bool in_parts =
      std::ranges::any_of(alternatives, stands_there) || std::ranges::any_of(references, stands_there);
  if (!in_parts && std::ranges::none_of(conditions, stands_there)) return schema;
  JsonObject object = schema.get_object();
  for (const std::string_view key : conditions) object.erase(key);
  if (!in_parts) return changed = std::move(object);
  const Members members = MemberCollector(schema).collect(schema);
  for (const std::string_view key : alternatives) object.erase(key);
  for (const std::string_view key : references) object.erase(key);
  object["type"] = "object";
  object["properties"] = members.properties;
  object["required"] = JsonArray(members.required.begin(), members.required.end());
  changed = std::move(object);
  return changed;
}

const Json& with_items(const Json& schema, Json& changed) {
  const auto lacks_items = [](const Json& schema) {
    return is_list(schema) && !find_member(schema, "items");
  };
  bool lacking = false;
  for_each_schema(schema, [&](const Json& part) { lacking |= lacks_items(part); });
  if (!lacking) return schema;
  Json complete = schema;
  for_each_schema(complete, [&](Json& part) {
    if (lacks_items(part)) part.get_object()["items"] = JsonObject();
  });
  changed = std::move(complete);
  return changed;
}

}  // namespace corvid
