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
  constexpr std::string_view values[] = {"default", "const", "enum", "examples"};
  constexpr std::string_view named_schemas[] = {"properties", "$defs", "definitions"};
  if (value.is_array())
    for (auto& item : value.get_array()) for_each_schema(item, visit);
  if (!value.is_object()) return;
  visit(value);
  for (auto&& member : value.get_object()) {
    const std::string_view key = member.key();
    if (std::ranges::find(values, key) != std::end(values)) continue;
    if (member.value().is_object() && std::ranges::find(named_schemas, key) != std::end(named_schemas))
      for (auto&& named : member.value().get_object()) for_each_schema(named.value(), visit);
    else
      for_each_schema(member.value(), visit);
  }
}

}  // namespace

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
