// The keywords of JSON Schema: what each may hold, and how a value is checked by it.
#pragma once

#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "ai/json_schema.h"
#include "base/json.h"
#include "base/pattern.h"

namespace corvid {

struct CompiledSchema {
  const Json schema;
  const int draft;
  /// By their expressions.
  std::map<std::string, Pattern, std::less<>> patterns = {};
  /// By their references; null where one leads nowhere.
  std::map<const Json*, const Json*> targets = {};
};

/// One value on its way through a schema.
class SchemaRun {
 public:
  /// Without `violations` it stops at the first one.
  SchemaRun(const CompiledSchema& compiled, std::vector<SchemaViolation>* violations)
      : compiled_(compiled), violations_(violations) {}

  bool check(const Json& schema, const Json& value);
  bool check_member(const Json& schema, std::string_view name, const Json& value);
  bool check_item(const Json& schema, size_t index, const Json& value);
  bool check_reference(const Json& schema, std::string_view reference, const Json& value);
  /// The name of a property, which is no value of its own.
  bool check_name(const Json& schema, std::string_view name);
  /// Reports nothing.
  bool accepts(const Json& schema, const Json& value);

  /// Always false. Each {} takes a text, or a value as compact JSON.
  template <class... Args>
  bool fail(std::string_view message, const Args&... args) {
    if (violations_) report(fmt::format(fmt::runtime(message), printable(args)...));
    return false;
  }

  bool reporting() const { return violations_; }
  int draft() const { return compiled_.draft; }
  bool matches(std::string_view pattern, std::string_view text) const;

 private:
  static std::string printable(const Json& value) { return shown_value(write_json(value)); }
  static std::string_view printable(std::string_view text) { return text; }
  void report(std::string message);

  const CompiledSchema& compiled_;
  std::vector<SchemaViolation>* violations_;
  std::vector<std::string> path_;
  std::deque<Json> names_;
  // What references have led to, for which value, and whether that was to be reported. While one is
  // being checked it counts as valid: a circle adds nothing.
  std::map<std::tuple<const Json*, const Json*, bool>, bool> referred_;
  int reference_depth_ = 0;  // of references being checked, each inside the one before
  static constexpr int deepest_reference = 1000;
};

/// What a keyword may hold.
enum class KeywordShape : uint8_t {
  any,
  list,
  boolean,
  number,
  limit,    // a number, or draft 4's switch beside one
  divisor,  // above zero
  count,    // a whole number, not negative
  text,
  names,  // a list of texts
  types,  // one or several
  pattern,
  schema,
  schemas,  // one at least
  schema_map,
  pattern_map,
  items,
  dependencies,
};

/// Whether that fits. What stands within lists and schemas isn't looked at.
bool has_shape(const Json& value, KeywordShape shape);

struct SchemaKeyword {
  std::string_view name;
  int since;  // draft
  KeywordShape shape;
  /// Null where another keyword looks at it.
  bool (*check)(SchemaRun& run, const Json& keyword, const JsonObject& schema, const Json& value) = nullptr;
};

/// Null for what is no keyword of that draft.
const SchemaKeyword* find_schema_keyword(std::string_view name, int draft);

}  // namespace corvid
