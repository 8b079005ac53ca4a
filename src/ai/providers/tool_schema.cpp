#include "ai/providers/tool_schema.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "ai/json_schema_keywords.h"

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

bool is_schema(const Json& value) {
  return value.is_object() || value.is_bool();
}

// What a keyword may hold, also one that says nothing about values or that only newer drafts have.
KeywordShape shape_of(std::string_view key) {
  using enum KeywordShape;
  constexpr std::pair<std::string_view, KeywordShape> others[] = {
      {"title", text},    {"description", text}, {"$comment", text},
      {"examples", list}, {"$defs", schema_map}, {"prefixItems", schemas},
  };
  const auto other = std::ranges::find(others, key, &std::pair<std::string_view, KeywordShape>::first);
  if (other != std::end(others)) return other->second;
  const SchemaKeyword* keyword = find_schema_keyword(key, /*draft=*/7);
  return keyword ? keyword->shape : any;
}

// Whether the newest draft lets a keyword hold this. Some servers write null for all that they leave out, or
// [] for an object without members.
bool makes_sense(std::string_view key, const Json& value) {
  using enum KeywordShape;
  if (value.is_null()) return key == "default" || key == "const";
  const KeywordShape shape = shape_of(key);
  if (shape == limit) return value.is_number();
  if (shape == schema || shape == items) return is_schema(value);
  return has_shape(value, shape) && (shape != schemas || std::ranges::all_of(value.get_array(), is_schema));
}

bool has_sense(const Json& schema) {
  const auto& named = member_or_null(schema, "properties");
  return std::ranges::all_of(schema.get_object(),
                             [](const auto& member) { return makes_sense(member.key(), member.value()); }) &&
         (!named.is_object() || std::ranges::all_of(named.get_object(), [](const auto& property) {
           return is_schema(property.value());
         }));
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
  constexpr std::pair<std::string_view, std::string_view> limits[] = {{"exclusiveMinimum", "minimum"},
                                                                      {"exclusiveMaximum", "maximum"}};
  for (const auto& [exclusive, limit] : limits) {
    Json* flag = schema.if_contains(exclusive);
    const Json* value = schema.if_contains(limit);
    if (!flag || *flag != Json(true) || !value) continue;
    *flag = Json(*value);
    schema.erase(limit);
  }
}

// Each property said for itself whether it was required.
void renew_properties(JsonObject& schema) {
  Json* properties = schema.if_contains("properties");
  if (!properties || !properties->is_object()) return;
  JsonArray names;
  for (auto& property : properties->get_object()) {
    if (!is_schema(property.value())) property.value() = JsonObject();
    if (member_or_null(property.value(), "required") == Json(true)) names.emplace_back(property.key());
  }
  if (names.empty()) return;
  Json& required = schema["required"];
  if (!required.is_array()) required = JsonArray();
  for (const Json& name : names)
    if (std::ranges::find(required.get_array(), name) == required.get_array().end())
      required.get_array().push_back(name);
}

void leave_out_nonsense(JsonObject& schema) {
  std::vector<std::string> odd;
  for (const auto& member : schema)
    if (!makes_sense(member.key(), member.value())) odd.emplace_back(member.key());
  for (const std::string& key : odd) schema.erase(key);
}

}  // namespace

const Json& in_newest_words(const Json& schema, Json& changed) {
  bool is_new = true;
  for_each_schema(schema, [&](const Json& part) { is_new &= has_sense(part); });
  if (is_new) return schema;
  changed = schema;
  for_each_schema(changed, [](Json& part) {
    JsonObject& object = part.get_object();
    renew_items(object);
    renew_limits(object);
    renew_properties(object);
    leave_out_nonsense(object);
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
