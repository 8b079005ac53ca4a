// The agent's tools as the settings and the sessions' files list them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace corvid {

/// Tool names, from entries that are names or changes: "+name" adds a tool, "-name" removes one.
/// Without entries, and where there are only changes, the default tools are the start. An empty
/// list means no tools.
std::vector<std::string> resolve_tool_list(const std::optional<std::vector<std::string>>& entries);

/// What a session's record of chosen tools decides: their list, or no list when the usual ones are back.
/// Null when it says nothing, so that an older record holds.
const Json* recorded_tool_choice(const Json& record);

}  // namespace corvid
