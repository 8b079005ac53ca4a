// What a project brings for people and agents to read, such as AGENTS.md and settings.json.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

namespace corvid {

/// Projects may come from anywhere, and these files are read as soon as somebody looks at one. A file beyond
/// 1 MB is passed over, with kind too_large, and the log says so once.
Result<std::string> read_project_file(const std::string& path);

/// One that is JSON, as `read_json_object_file` reads it.
std::optional<Json> read_project_json_file(const std::string& path);

}  // namespace corvid
