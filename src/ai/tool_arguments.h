// The arguments of a tool call, while they arrive and when they are complete.
#pragma once

#include <memory>

#include "base/json.h"
#include "base/shared_text.h"

namespace corvid {

/// One JSON value that never changes, shared by its copies.
class ToolArguments {
 public:
  /// The empty object.
  ToolArguments() = default;
  ToolArguments(const Json& value);
  ToolArguments(Json&& value);

  /// Arguments that are still arriving: the value is what the text gives so far, and is made when
  /// someone first asks for it.
  static ToolArguments unfinished(SharedText text);

  /// Arguments that have all arrived. Odd escapes are repaired.
  static ToolArguments finished(SharedText text);
  /// False for those that break off, or aren't JSON at all: a tool must not run with what they seem to say.
  bool whole() const;

  /// Safe from any thread.
  const Json& value() const;
  operator const Json&() const { return value(); }

  /// About the memory it holds. Never parses, and walks a value once at most.
  size_t estimate_bytes() const;

  Json to_json() const { return value(); }
  static Result<ToolArguments> from_json(const Json& json) { return ToolArguments(json); }
  bool operator==(const ToolArguments& other) const;

 private:
  struct State;
  explicit ToolArguments(std::shared_ptr<const State> state) : state_(std::move(state)) {}
  std::shared_ptr<const State> state_;
};

/// A fixed amount for each value, and the lengths of its texts and keys.
size_t estimate_json_value_bytes(const Json& value);

}  // namespace corvid
