// The agent's tools as the settings list them.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace corvid {

/// Tool names, from entries that are names or changes: "+name" adds a tool, "-name" removes one.
/// Without entries, and where there are only changes, the default tools are the start. An empty
/// list means no tools.
std::vector<std::string> resolve_tool_list(const std::optional<std::vector<std::string>>& entries);

}  // namespace corvid
