// The packages that settings list, each with what it brings, and the extensions that stand by themselves.
#pragma once

#include "core/resources/resources.h"

namespace corvid {

/// The answer as people get it. Without a project, the user's own.
JsonObject list_packages(const AgentPaths& paths, const std::optional<std::string>& project,
                         const CancelToken& cancel = CancelToken::none());

/// "global" for the user's own.
std::string_view scope_text(ResourceScope scope);

/// "review" for review/SKILL.md, "panel" for panel/index.ts, "dark" for dark.json.
std::string resource_name(const std::string& path, ResourceKind kind);

}  // namespace corvid
