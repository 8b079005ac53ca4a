// Tool schemas in the forms that services can hold a model to.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "ai/tool.h"

namespace corvid {

/// The schema as services want it in their strict mode: every property required, optional ones
/// nullable, no others allowed. Nothing when it says more than that mode can.
std::optional<Json> to_strict_schema(const Json& schema);
/// That of a tool's parameters; nothing either when the tool doesn't ask to be held to them.
std::optional<Json> strict_parameters(const Tool& tool);

/// For each tool whose input is one text held to a grammar: its name, and the parameter that takes it.
std::map<std::string, std::string> map_grammar_tool_inputs(const std::vector<Tool>& tools);
std::optional<std::string> grammar_tool_input_parameter(const Tool& tool);

}  // namespace corvid
