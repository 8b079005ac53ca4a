// JSON Schema, drafts 4, 6 and 7: whether a value fits, and in words what doesn't.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/json.h"

namespace corvid {

struct SchemaViolation {
  std::string location;  // "path.0.name", or "root"
  std::string message;
};

/// What a model gets back of a long value that it has written itself: the beginning.
std::string shown_value(std::string json);

struct CompiledSchema;

/// A schema ready for use; copies share it. Schemas may come from strangers: references never leave
/// them, circles of references end, and patterns give up in time.
class JsonSchema {
 public:
  /// Fails where a keyword holds what makes no sense there. `$schema` names the draft; without it, or
  /// with any other, it is draft 7.
  static Result<JsonSchema> compile(const Json& schema);

  bool accepts(const Json& value) const;
  /// In the order of the schema's keywords.
  std::vector<SchemaViolation> find_violations(const Json& value) const;

 private:
  explicit JsonSchema(std::shared_ptr<const CompiledSchema> compiled) : compiled_(std::move(compiled)) {}
  std::shared_ptr<const CompiledSchema> compiled_;
};

}  // namespace corvid
