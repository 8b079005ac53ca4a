#include "ai/json_schema_keywords.h"

#include <cmath>
#include <compare>
#include <set>
#include <unordered_set>

#include "base/text.h"

namespace corvid {
namespace {

std::partial_ordering compare_numbers(const Json& a, const Json& b) {
  if (a.is_int64() && b.is_int64()) return a.get_int64() <=> b.get_int64();
  return a.to_number<double>() <=> b.to_number<double>();
}

bool is_integer(const Json& value, int draft) {
  if (value.is_int64() || value.is_uint64()) return true;
  return draft > 4 && value.is_double() && std::trunc(value.get_double()) == value.get_double();
}

bool has_type(const Json& value, std::string_view type, int draft) {
  return (type == "string" && value.is_string()) || (type == "number" && value.is_number()) ||
         (type == "integer" && is_integer(value, draft)) || (type == "boolean" && value.is_bool()) ||
         (type == "object" && value.is_object()) || (type == "array" && value.is_array()) ||
         (type == "null" && value.is_null());
}

// A text that equal values share: numbers are equal by value, objects whatever the order of their keys.
void append_canonical(std::string& text, const Json& value) {
  if (value.is_array()) {
    text += '[';
    for (const Json& item : value.get_array()) {
      append_canonical(text, item);
      text += ',';
    }
    text += ']';
  } else if (value.is_object()) {
    std::map<std::string_view, const Json*> members;
    for (const auto& member : value.get_object()) members.emplace(member.key(), &member.value());
    text += '{';
    for (const auto& [key, member] : members) {
      append_json_string(text, key);
      text += ':';
      append_canonical(text, *member);
      text += ',';
    }
    text += '}';
  } else if (value.is_double() && std::abs(value.get_double()) < 1e15 && is_integer(value, 7)) {
    append_json(text, Json(static_cast<int64_t>(value.get_double())));
  } else {
    append_json(text, value);
  }
}

std::string canonical(const Json& value) {
  std::string text;
  append_canonical(text, value);
  return text;
}

std::map<std::string_view, Pattern> format_patterns() {
  const std::string date = R"(\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01]))";
  const std::string time = R"(([01]\d|2[0-3]):[0-5]\d:([0-5]\d|60)(\.\d+)?(z|[+-]([01]\d|2[0-3]):[0-5]\d))";
  const std::string byte = R"((25[0-5]|2[0-4]\d|1?\d?\d))";
  const std::string label = "[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?";
  const std::string reference = R"([^\s<>"{}|\\^`]*)";
  const std::pair<std::string_view, std::string> expressions[] = {
      {"date", date},
      {"time", time},
      {"date-time", date + "t" + time},
      {"email", R"([^\s@]+@[^\s@]+)"},
      {"hostname", "(?=.{1,253}$)" + label + "(\\." + label + ")*"},
      {"ipv4", "(" + byte + "\\.){3}" + byte},
      {"uri", "[a-z][a-z0-9+.-]*:" + reference},
      {"uri-reference", reference},
      {"json-pointer", "(/([^~/]|~[01])*)*"},
  };
  std::map<std::string_view, Pattern> patterns;
  for (const auto& [name, expression] : expressions)
    patterns.emplace(name, Pattern::compile("(?i)^(?:" + expression + ")$").value());
  return patterns;
}

// Formats not known here fit every text.
bool has_format(std::string_view text, std::string_view name) {
  if (name == "regex") return Pattern::compile(text).has_value();
  static const auto patterns = format_patterns();
  const auto pattern = patterns.find(name);
  return pattern == patterns.end() || pattern->second.matches(text);
}

std::string_view plural(const Json& limit, std::string_view one, std::string_view more) {
  return limit.to_number<double>() == 1 ? one : more;
}

bool check_type(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (keyword.is_string())
    return has_type(value, keyword.get_string(), run.draft()) ||
           run.fail(R"({} is not of type "{}")", value, std::string_view(keyword.get_string()));
  std::string names;
  for (const Json& type : keyword.get_array()) {
    if (has_type(value, type.get_string(), run.draft())) return true;
    names += (names.empty() ? "" : ", ") + write_json(type);
  }
  return run.fail("{} is not of types {}", value, std::string_view(names));
}

bool check_enum(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  const std::string wanted = canonical(value);
  return std::ranges::any_of(keyword.get_array(),
                             [&](const Json& item) { return canonical(item) == wanted; }) ||
         run.fail("{} is not one of {}", value, keyword);
}

bool check_const(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return canonical(value) == canonical(keyword) || run.fail("{} was expected", keyword);
}

bool check_multiple_of(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_number()) return true;
  bool multiple = false;
  if (value.is_int64() && keyword.is_int64()) {
    multiple = value.get_int64() % keyword.get_int64() == 0;
  } else {
    // 0.3 is a multiple of 0.1, although their quotient falls just short of 3.
    const double quotient = value.to_number<double>() / keyword.to_number<double>();
    multiple = std::abs(quotient - std::round(quotient)) <= 1e-9 * std::max(1.0, std::abs(quotient));
  }
  return multiple || run.fail("{} is not a multiple of {}", value, keyword);
}

// Draft 4 has a switch beside the limit that shuts out the limit itself.
bool excludes_limit(const JsonObject& schema, std::string_view key) {
  const Json* exclusive = schema.if_contains(key);
  return exclusive && exclusive->is_bool() && exclusive->get_bool();
}

bool check_exclusive_minimum(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !keyword.is_number() || !value.is_number() || compare_numbers(value, keyword) > 0 ||
         run.fail("{} is less than or equal to the minimum of {}", value, keyword);
}
bool check_minimum(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) {
  if (excludes_limit(schema, "exclusiveMinimum")) return check_exclusive_minimum(run, keyword, schema, value);
  return !value.is_number() || compare_numbers(value, keyword) >= 0 ||
         run.fail("{} is less than the minimum of {}", value, keyword);
}
bool check_exclusive_maximum(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !keyword.is_number() || !value.is_number() || compare_numbers(value, keyword) < 0 ||
         run.fail("{} is greater than or equal to the maximum of {}", value, keyword);
}
bool check_maximum(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) {
  if (excludes_limit(schema, "exclusiveMaximum")) return check_exclusive_maximum(run, keyword, schema, value);
  return !value.is_number() || compare_numbers(value, keyword) <= 0 ||
         run.fail("{} is greater than the maximum of {}", value, keyword);
}

bool check_min_length(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_string() || compare_numbers(count_chars(value.get_string()), keyword) >= 0 ||
         run.fail("{} is shorter than {} character{}", value, keyword, plural(keyword, "", "s"));
}
bool check_max_length(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_string() || compare_numbers(count_chars(value.get_string()), keyword) <= 0 ||
         run.fail("{} is longer than {} character{}", value, keyword, plural(keyword, "", "s"));
}

bool check_pattern(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  const auto text = value.if_string();
  return !text || run.matches(keyword.get_string(), *text) ||
         run.fail(R"({} does not match "{}")", value, std::string_view(keyword.get_string()));
}

bool check_format(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  const auto text = value.if_string();
  return !text || has_format(*text, keyword.get_string()) ||
         run.fail(R"({} is not a "{}")", value, std::string_view(keyword.get_string()));
}

bool check_content_encoding(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  const auto text = value.if_string();
  return !text || keyword.get_string() != "base64" || base64_decode(*text) ||
         run.fail(R"({} is not compliant with "{}" content encoding)", value,
                  std::string_view(keyword.get_string()));
}

bool check_content_media_type(SchemaRun& run, const Json& keyword, const JsonObject& schema,
                              const Json& value) {
  if (!value.is_string() || keyword.get_string() != "application/json") return true;
  const Json* encoding = schema.if_contains("contentEncoding");
  std::optional<std::string> text = std::string(value.get_string());
  if (encoding && *encoding == Json("base64")) text = base64_decode(*text);
  return !text || parse_json(*text) ||
         run.fail(R"({} is not compliant with "{}" media type)", value,
                  std::string_view(keyword.get_string()));
}

bool check_items(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) {
  if (!value.is_array()) return true;
  const JsonArray& items = value.get_array();
  bool valid = true;
  for (size_t i = 0; i < items.size() && (valid || run.reporting()); ++i) {
    if (!keyword.is_array())
      valid &= run.check_item(keyword, i, items[i]);
    else if (i < keyword.get_array().size())
      valid &= run.check_item(keyword.get_array()[i], i, items[i]);
  }
  const Json* additional = keyword.is_array() ? schema.if_contains("additionalItems") : nullptr;
  const size_t listed = additional ? keyword.get_array().size() : items.size();
  if (listed >= items.size()) return valid;
  if (*additional != Json(false)) {
    for (size_t i = listed; i < items.size(); ++i) valid &= run.check_item(*additional, i, items[i]);
    return valid;
  }
  std::vector<std::string> extra;
  for (size_t i = listed; i < items.size(); ++i) extra.push_back(write_json(items[i]));
  return run.fail("Additional items are not allowed ({} {} unexpected)", std::string_view(join(extra, ", ")),
                  std::string_view(extra.size() == 1 ? "was" : "were"));
}

bool check_min_items(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_array() || compare_numbers(value.get_array().size(), keyword) >= 0 ||
         run.fail("{} has less than {} item{}", value, keyword, plural(keyword, "", "s"));
}
bool check_max_items(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_array() || compare_numbers(value.get_array().size(), keyword) <= 0 ||
         run.fail("{} has more than {} item{}", value, keyword, plural(keyword, "", "s"));
}

bool check_unique_items(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_array() || !keyword.get_bool()) return true;
  std::unordered_set<std::string> seen;
  return std::ranges::all_of(value.get_array(),
                             [&](const Json& item) { return seen.insert(canonical(item)).second; }) ||
         run.fail("{} has non-unique elements", value);
}

bool check_contains(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_array() || std::ranges::any_of(value.get_array(), [&](const Json& item) {
    return run.accepts(keyword, item);
  }) || run.fail("None of {} are valid under the given schema", value);
}

bool check_required(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_object() || !keyword.is_array()) return true;
  bool valid = true;
  for (const Json& name : keyword.get_array())
    if (!value.get_object().contains(name.get_string())) valid = run.fail("{} is a required property", name);
  return valid;
}

bool check_properties(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_object()) return true;
  bool valid = true;
  for (const auto& property : keyword.get_object())
    if (const Json* member = value.get_object().if_contains(property.key()))
      valid &= run.check_member(property.value(), property.key(), *member);
  return valid;
}

bool check_pattern_properties(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_object()) return true;
  bool valid = true;
  for (const auto& property : keyword.get_object())
    for (const auto& member : value.get_object())
      if (run.matches(property.key(), member.key()))
        valid &= run.check_member(property.value(), member.key(), member.value());
  return valid;
}

// Whether a schema names a property itself, so that it isn't an additional one.
bool lists_property(const SchemaRun& run, const JsonObject& schema, std::string_view name) {
  const Json* properties = schema.if_contains("properties");
  if (properties && properties->get_object().contains(name)) return true;
  const Json* patterns = schema.if_contains("patternProperties");
  return patterns && std::ranges::any_of(patterns->get_object(), [&](const auto& property) {
           return run.matches(property.key(), name);
         });
}

bool check_additional_properties(SchemaRun& run, const Json& keyword, const JsonObject& schema,
                                 const Json& value) {
  if (!value.is_object()) return true;
  bool valid = true;
  std::vector<std::string> unexpected;
  for (const auto& member : value.get_object()) {
    if (lists_property(run, schema, member.key())) continue;
    if (keyword == Json(false))
      unexpected.push_back(fmt::format("'{}'", std::string_view(member.key())));
    else
      valid &= run.check_member(keyword, member.key(), member.value());
  }
  if (unexpected.empty()) return valid;
  return run.fail("Additional properties are not allowed ({} {} unexpected)",
                  std::string_view(join(unexpected, ", ")),
                  std::string_view(unexpected.size() == 1 ? "was" : "were"));
}

bool check_property_names(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  if (!value.is_object()) return true;
  bool valid = true;
  for (const auto& member : value.get_object()) valid &= run.check_name(keyword, member.key());
  return valid;
}

bool check_min_properties(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_object() || compare_numbers(value.get_object().size(), keyword) >= 0 ||
         run.fail("{} has less than {} propert{}", value, keyword, plural(keyword, "y", "ies"));
}
bool check_max_properties(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !value.is_object() || compare_numbers(value.get_object().size(), keyword) <= 0 ||
         run.fail("{} has more than {} propert{}", value, keyword, plural(keyword, "y", "ies"));
}

bool check_dependencies(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) {
  if (!value.is_object()) return true;
  bool valid = true;
  for (const auto& dependency : keyword.get_object())
    if (value.get_object().contains(dependency.key()))
      valid &= dependency.value().is_array() ? check_required(run, dependency.value(), schema, value)
                                             : run.check(dependency.value(), value);
  return valid;
}

bool check_if(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) {
  const Json* then = schema.if_contains(run.accepts(keyword, value) ? "then" : "else");
  return !then || run.check(*then, value);
}

bool check_all_of(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  bool valid = true;
  for (const Json& schema : keyword.get_array()) valid &= run.check(schema, value);
  return valid;
}

bool check_any_of(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return std::ranges::any_of(keyword.get_array(),
                             [&](const Json& schema) { return run.accepts(schema, value); }) ||
         run.fail("{} is not valid under any of the schemas listed in the 'anyOf' keyword", value);
}

bool check_one_of(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  const auto count = std::ranges::count_if(keyword.get_array(),
                                           [&](const Json& schema) { return run.accepts(schema, value); });
  if (count == 1) return true;
  return run.fail(count == 0 ? "{} is not valid under any of the schemas listed in the 'oneOf' keyword"
                             : "{} is valid under more than one of the schemas listed in the 'oneOf' keyword",
                  value);
}

bool check_not(SchemaRun& run, const Json& keyword, const JsonObject&, const Json& value) {
  return !run.accepts(keyword, value) || run.fail("{} is not allowed for {}", keyword, value);
}

using Shape = KeywordShape;
constexpr SchemaKeyword keywords[] = {
    {"type", 4, Shape::types, check_type},
    {"enum", 4, Shape::list, check_enum},
    {"const", 6, Shape::any, check_const},
    {"multipleOf", 4, Shape::divisor, check_multiple_of},
    {"minimum", 4, Shape::number, check_minimum},
    {"maximum", 4, Shape::number, check_maximum},
    {"exclusiveMinimum", 4, Shape::limit, check_exclusive_minimum},
    {"exclusiveMaximum", 4, Shape::limit, check_exclusive_maximum},
    {"minLength", 4, Shape::count, check_min_length},
    {"maxLength", 4, Shape::count, check_max_length},
    {"pattern", 4, Shape::pattern, check_pattern},
    {"format", 4, Shape::text, check_format},
    {"contentEncoding", 7, Shape::text, check_content_encoding},
    {"contentMediaType", 7, Shape::text, check_content_media_type},
    {"items", 4, Shape::items, check_items},
    {"additionalItems", 4, Shape::schema},
    {"minItems", 4, Shape::count, check_min_items},
    {"maxItems", 4, Shape::count, check_max_items},
    {"uniqueItems", 4, Shape::boolean, check_unique_items},
    {"contains", 6, Shape::schema, check_contains},
    {"required", 4, Shape::names, check_required},
    {"properties", 4, Shape::schema_map, check_properties},
    {"patternProperties", 4, Shape::pattern_map, check_pattern_properties},
    {"additionalProperties", 4, Shape::schema, check_additional_properties},
    {"propertyNames", 6, Shape::schema, check_property_names},
    {"minProperties", 4, Shape::count, check_min_properties},
    {"maxProperties", 4, Shape::count, check_max_properties},
    {"dependencies", 4, Shape::dependencies, check_dependencies},
    {"if", 7, Shape::schema, check_if},
    {"then", 7, Shape::schema},
    {"else", 7, Shape::schema},
    {"allOf", 4, Shape::schemas, check_all_of},
    {"anyOf", 4, Shape::schemas, check_any_of},
    {"oneOf", 4, Shape::schemas, check_one_of},
    {"not", 4, Shape::schema, check_not},
    {"definitions", 4, Shape::schema_map},
};

bool is_text(const Json& value) {
  return value.is_string();
}
bool is_type_name(const Json& value) {
  static const std::set<std::string_view> names{"null",   "boolean", "number", "integer",
                                                "string", "array",   "object"};
  return value.is_string() && names.contains(value.get_string());
}

}  // namespace

bool has_shape(const Json& value, KeywordShape shape) {
  using Shape = KeywordShape;
  switch (shape) {
    case Shape::boolean:
      return value.is_bool();
    case Shape::number:
      return value.is_number();
    case Shape::limit:
      return value.is_number() || value.is_bool();
    case Shape::divisor:
      return value.is_number() && value.to_number<double>() > 0;
    case Shape::count:
      return value.is_number() && value.to_number<double>() >= 0 &&
             std::trunc(value.to_number<double>()) == value.to_number<double>();
    case Shape::text:
    case Shape::pattern:
      return value.is_string();
    case Shape::names:
      return value.is_array() && std::ranges::all_of(value.get_array(), is_text);
    case Shape::types:
      return is_type_name(value) ||
             (value.is_array() && std::ranges::all_of(value.get_array(), is_type_name));
    case Shape::list:
      return value.is_array();
    case Shape::schemas:
      return value.is_array() && !value.get_array().empty();
    case Shape::schema_map:
    case Shape::pattern_map:
    case Shape::dependencies:
      return value.is_object();
    default:
      return true;
  }
}

const SchemaKeyword* find_schema_keyword(std::string_view name, int draft) {
  const auto keyword = std::ranges::find(keywords, name, &SchemaKeyword::name);
  return keyword != std::end(keywords) && keyword->since <= draft ? keyword : nullptr;
}

}  // namespace corvid
