// The kinds of sub-agents that there are: those of the program, of the user, and of the project.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/settings/paths.h"
#include "core/subagents/profile.h"

namespace corvid {

/// Where kinds come from.
struct ProfilePlaces {
  const AgentPaths& paths;
  std::string project;
};

enum class ProjectProfiles : uint8_t { left_out, included };

/// By what they are called for people. Of several with one name the first one counts. Never fails: what
/// can't be read isn't there.
std::vector<SubagentProfile> list_agent_profiles(const ProfilePlaces& places, ProjectProfiles project);

/// The kind that an agent asks for; without a name the usual one. A project has its say once it is trusted.
Result<SubagentProfile> resolve_subagent_profile(const ProfilePlaces& places, std::string_view name);

/// Those that an agent can ask for just now. A kind that is switched off isn't among them, but `resolve`
/// finds it.
std::vector<SubagentProfile> list_offered_profiles(const ProfilePlaces& places);

/// Our own agent runs neither extensions nor Code mode.
Result<> check_profile(const SubagentProfile& profile);

// What people change. The scope is "global" or "project"; the program's own can only be switched.

/// Answers the kind as it reads now.
Result<SubagentProfile> save_agent_profile(const ProfilePlaces& places, std::string_view scope,
                                           const Json& profile);
/// One that isn't there is fine.
Result<> delete_agent_profile(const ProfilePlaces& places, std::string_view scope, std::string_view name);
/// Kind not_found: there is none of that name.
Result<SubagentProfile> set_agent_profile_enabled(const ProfilePlaces& places, std::string_view scope,
                                                  std::string_view name, bool enabled);

}  // namespace corvid
