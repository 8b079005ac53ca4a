// From the arguments that a model wrote to those that a tool can run with.
#pragma once

#include "ai/tool.h"

namespace corvid {

/// The arguments bent towards the tool's schema (a number sent as a text becomes one, an optional
/// member sent as null goes) and found valid. The error is written for the model: "schema error: ...",
/// with all that is wrong and what was received. A schema that makes no sense accepts everything.
Result<Json> validate_tool_arguments(const Tool& tool, const Json& arguments);

}  // namespace corvid
