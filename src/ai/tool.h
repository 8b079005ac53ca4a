// Tools as a model sees them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <variant>

#include "base/record.h"

namespace corvid {

enum class ConstrainedStrictness : uint8_t { prefer, require };
template <>
inline constexpr std::array EnumNames<ConstrainedStrictness>{
    EnumName{ConstrainedStrictness::prefer, "prefer"},
    EnumName{ConstrainedStrictness::require, "require"},
};

enum class GrammarSyntax : uint8_t { openai_lark, openai_regex };
template <>
inline constexpr std::array EnumNames<GrammarSyntax>{
    EnumName{GrammarSyntax::openai_lark, "openai_lark"},
    EnumName{GrammarSyntax::openai_regex, "openai_regex"},
};

struct JsonSchemaSampling {
  ConstrainedStrictness strict = ConstrainedStrictness::prefer;
  static const FieldList fields;
};
struct GrammarSampling {
  std::map<GrammarSyntax, std::string> variants;
  static const FieldList fields;
};

/// How a service that can do so holds the model to the tool's arguments.
struct ConstrainedSamplingConfig : std::variant<JsonSchemaSampling, GrammarSampling> {
  using variant::variant;
  static constexpr UnionTags<2> tags{"ConstrainedSamplingConfig", "type", {"json_schema", "grammar"}};
};

struct Tool {
  std::string name;
  std::string description;
  SharedJson parameters;  // the JSON schema of its arguments
  std::optional<ConstrainedSamplingConfig> constrained_sampling;

  static const FieldList fields;
};

}  // namespace corvid
