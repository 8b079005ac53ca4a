#include "ai/json_schema.h"

#include <set>

#include "ai/json_schema_keywords.h"
#include "base/text.h"

namespace corvid {
namespace {

using Shape = KeywordShape;

int draft_of(const Json& schema) {
  const std::string_view dialect = string_member(schema, "$schema").value_or("");
  if (dialect.contains("/draft-04/schema")) return 4;
  return dialect.contains("/draft-06/schema") ? 6 : 7;
}

/// The absolute form of a reference that stands in a document at `base`. Without an empty fragment.
std::string resolve_uri(std::string_view base, std::string_view reference) {
  const size_t colon = reference.find(':');
  const bool absolute = colon < reference.find_first_of("/?#");
  std::string resolved(reference);
  if (!absolute) {
    base = base.substr(0, base.find('#'));
    const size_t authority = base.find("://");
    const size_t root = authority == base.npos ? 0 : std::min(base.find('/', authority + 3), base.size());
    if (reference.starts_with('/'))
      base = base.substr(0, root);
    else if (!reference.empty() && !reference.starts_with('#'))
      base = base.substr(0, std::max(root, base.rfind('/') + 1));
    resolved.insert(0, base);
  }
  if (resolved.ends_with('#')) resolved.pop_back();
  return resolved;
}

}  // namespace

std::string shown_value(std::string json) {
  constexpr size_t limit = 4096;
  if (json.size() <= limit) return json;
  return fmt::format("{}\u2026 [{} bytes in all]", first_bytes(json, limit), json.size());
}

// Checks every schema that a value may meet, and prepares its patterns and references.
class SchemaCompiler {
 public:
  explicit SchemaCompiler(CompiledSchema& compiled) : compiled_(compiled) {
    names_.emplace("", &compiled.schema);
    find_names(compiled.schema, "");
  }

  Result<> compile() {
    TRY(add_schema(compiled_.schema));
    while (!pending_.empty()) {
      const Json* schema = pending_.back();
      pending_.pop_back();
      TRY(add_schema(*schema));
    }
    return {};
  }

 private:
  Result<> add_schema(const Json& schema) {
    if (schema.is_bool() || !added_.insert(&schema).second) return {};
    if (!schema.is_object()) return fail(ErrorKind::invalid, "{} is not a schema", write_json(schema));
    // Beside a reference nothing else counts.
    if (string_member(schema, "$ref")) {
      add_reference(schema);
      return {};
    }
    for (const auto& member : schema.get_object())
      if (const SchemaKeyword* keyword = find_schema_keyword(member.key(), compiled_.draft))
        TRY(add_keyword(*keyword, member.value()));
    return {};
  }

  // Schemas can be referred to by names that they give themselves. These, and references, may be relative to
  // the name of a schema around them.
  void find_names(const Json& value, std::string_view base) {
    std::string own;
    if (const auto reference = string_member(value, "$ref")) {
      references_.emplace(&value, resolve_uri(base, *reference));
    } else if (const auto name = string_member(value, compiled_.draft == 4 ? "id" : "$id")) {
      own = resolve_uri(base, *name);
      names_.emplace(own, &value);
      if (!own.contains('#')) base = own;
    }
    if (const auto anchor = string_member(value, "$anchor"))
      names_.emplace(resolve_uri(base, fmt::format("#{}", *anchor)), &value);
    if (value.is_object())
      for (const auto& member : value.get_object()) find_names(member.value(), base);
    if (value.is_array())
      for (const Json& item : value.get_array()) find_names(item, base);
  }

  Result<> add_keyword(const SchemaKeyword& keyword, const Json& value) {
    if (!has_shape(value, keyword.shape))
      return fail(ErrorKind::invalid, "{} is not allowed for \"{}\"", write_json(value), keyword.name);
    switch (keyword.shape) {
      case Shape::pattern:
        return add_pattern(value.get_string());
      case Shape::schema:
        return add_schema(value);
      case Shape::items:
        return value.is_array() ? add_schemas(value.get_array()) : add_schema(value);
      case Shape::schemas:
        return add_schemas(value.get_array());
      case Shape::schema_map:
      case Shape::pattern_map:
      case Shape::dependencies:
        for (const auto& member : value.get_object()) {
          if (keyword.shape == Shape::pattern_map) TRY(add_pattern(member.key()));
          if (keyword.shape != Shape::dependencies || !has_shape(member.value(), Shape::names))
            TRY(add_schema(member.value()));
        }
        return {};
      default:
        return {};
    }
  }

  Result<> add_schemas(const JsonArray& schemas) {
    for (const Json& schema : schemas) TRY(add_schema(schema));
    return {};
  }

  Result<> add_pattern(std::string_view expression) {
    if (!compiled_.patterns.contains(expression))
      compiled_.patterns.emplace(expression, TRY(Pattern::compile(expression)));
    return {};
  }

  void add_reference(const Json& schema) {
    const Json* target = resolve(references_.at(&schema));
    compiled_.targets.emplace(&schema, target);
    if (target) pending_.push_back(target);
  }

  const Json* resolve(std::string_view reference) const {
    if (const auto named = names_.find(reference); named != names_.end()) return named->second;
    const size_t hash = reference.find('#');
    const auto document = names_.find(reference.substr(0, hash));
    if (hash == reference.npos || document == names_.end()) return nullptr;
    boost::json::error_code error;
    return document->second->find_pointer(percent_decode(reference.substr(hash + 1)), error);
  }

  CompiledSchema& compiled_;
  std::map<std::string, const Json*, std::less<>> names_;
  std::map<const Json*, std::string>
      references_;  // in their absolute form, by the schemas that consist of them
  std::set<const Json*> added_;
  // What references lead to. Going there at once would need as much stack as a schema's author likes.
  std::vector<const Json*> pending_;
};

Result<JsonSchema> JsonSchema::compile(const Json& schema) {
  const auto compiled = std::make_shared<CompiledSchema>(
      CompiledSchema{.schema = Json(schema, boost::json::storage_ptr()), .draft = draft_of(schema)});
  TRY(SchemaCompiler(*compiled).compile());
  return JsonSchema(compiled);
}

bool JsonSchema::accepts(const Json& value) const {
  return SchemaRun(*compiled_, nullptr).check(compiled_->schema, value);
}

std::vector<SchemaViolation> JsonSchema::find_violations(const Json& value) const {
  std::vector<SchemaViolation> violations;
  SchemaRun(*compiled_, &violations).check(compiled_->schema, value);
  return violations;
}

bool SchemaRun::check(const Json& schema, const Json& value) {
  if (schema.is_bool()) return schema.get_bool() || fail("False schema does not allow {}", value);
  if (const auto reference = string_member(schema, "$ref")) return check_reference(schema, *reference, value);
  bool valid = true;
  for (const auto& member : schema.get_object()) {
    const SchemaKeyword* keyword = find_schema_keyword(member.key(), compiled_.draft);
    if (keyword && keyword->check) valid &= keyword->check(*this, member.value(), schema.get_object(), value);
    if (!valid && !violations_) break;
  }
  return valid;
}

bool SchemaRun::check_member(const Json& schema, std::string_view name, const Json& value) {
  path_.emplace_back(name);
  const bool valid = check(schema, value);
  path_.pop_back();
  return valid;
}

bool SchemaRun::check_item(const Json& schema, size_t index, const Json& value) {
  return check_member(schema, std::to_string(index), value);
}

bool SchemaRun::check_name(const Json& schema, std::string_view name) {
  return check(schema, names_.emplace_back(name));
}

bool SchemaRun::check_reference(const Json& schema, std::string_view reference, const Json& value) {
  const Json* target = compiled_.targets.find(&schema)->second;
  if (!target) {
    const std::string_view scheme = reference.substr(0, std::min(reference.find(':'), reference.find('#')));
    if (reference.starts_with('#')) return fail("Invalid reference: {}", reference);
    if (scheme.size() < reference.size() && !scheme.starts_with("http"))
      return fail("Unknown scheme: {}", scheme);
    return fail("failed to resolve {}: {}", reference, std::string_view("a schema may only refer to itself"));
  }
  const auto [entry, first] = referred_.try_emplace({target, &value, violations_ != nullptr}, true);
  if (!first) return entry->second;
  if (reference_depth_ == deepest_reference)
    return entry->second = fail("Too many references lead to {}", reference);
  ++reference_depth_;
  entry->second = check(*target, value);
  --reference_depth_;
  return entry->second;
}

bool SchemaRun::accepts(const Json& schema, const Json& value) {
  auto* const violations = std::exchange(violations_, nullptr);
  const bool valid = check(schema, value);
  violations_ = violations;
  return valid;
}

bool SchemaRun::matches(std::string_view pattern, std::string_view text) const {
  return compiled_.patterns.find(pattern)->second.matches(text);
}

void SchemaRun::report(std::string message) {
  violations_->push_back({path_.empty() ? "root" : join(path_, "."), std::move(message)});
}

}  // namespace corvid
