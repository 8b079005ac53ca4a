// What the user has set: the global settings.json, and a project's own .nimbo/settings.json.
//
// People and other programs edit these files too. So nothing is kept between calls, a value that
// doesn't fit counts as not set, and a change touches its own keys only. To add a setting, add a
// member with its default here, and its row in settings.cpp.
#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/settings/notice_switches.h"
#include "core/settings/paths.h"
#include "harness/run/queue_modes.h"
#include "harness/run/retry.h"

namespace corvid {

struct Settings {
  std::optional<std::string> default_provider;
  std::optional<std::string> default_model;
  std::optional<std::string> default_thinking_level;      // any text; usual_thinking_level without it
  std::vector<std::string> enabled_models;                // patterns; empty: all models
  std::optional<std::string> http_proxy;                  // only an address that can be used
  std::optional<std::vector<std::string>> default_tools;  // entries for resolve_tool_list
  bool powershell = true;
  bool codemode_only = false;
  std::optional<uint64_t> codemode_inline_budget;
  // A project's own values count before the global ones, but for `retry` only within limits unless the user
  // trusts it:
  QueueModes queue_modes;
  NoticeSwitches notices;
  RetryPolicy retry;
  uint32_t request_max_retries = 0;                   // of a single request, before `retry` begins
  std::chrono::milliseconds request_max_wait{60000};  // that a service may ask for before each; 0: any
};

constexpr const char* usual_thinking_level = "medium";

/// The global settings. Never fails: a missing or damaged file sets nothing.
Settings load_settings(const AgentPaths& paths);
/// The settings for sessions in a project.
Settings load_settings(const AgentPaths& paths, const std::string& project);

/// The files themselves, for keys that have no row; empty when missing, damaged or no object.
JsonObject load_global_settings(const AgentPaths& paths);
JsonObject load_project_settings(const std::string& project);

/// Changes the global file as change_json_file does: one that is damaged is an error and stays.
Result<> change_global_settings(const AgentPaths& paths, const std::function<Result<>(JsonObject&)>& change);

Result<> set_model_defaults(const AgentPaths& paths, const std::string& provider, const std::string& model,
                            const std::optional<std::string>& thinking_level = {});
Result<> set_default_thinking_level(const AgentPaths& paths, const std::string& level);
/// `change` turns the patterns that are stored into those that will be.
Result<> change_enabled_models(
    const AgentPaths& paths,
    const std::function<std::vector<std::string>(const std::vector<std::string>&)>& change);

// These take the members that the request has, and answer the global settings afterwards.
Result<QueueModes> set_queue_modes(const AgentPaths& paths, const Json& request);
Result<NoticeSwitches> set_notices(const AgentPaths& paths, const Json& request);

/// What is set for sub-agents, in agents/settings.json of the agent directory.
struct AgentsSettings {
  bool built_in_enabled = false;
  std::vector<std::string> disabled_built_ins;  // as written
  uint32_t max_concurrent = 10;                 // 1 to 32
};
std::string agents_settings_json_path(const AgentPaths& paths);
AgentsSettings load_agents_settings(const AgentPaths& paths);
Result<> set_subagents_enabled(const AgentPaths& paths, bool enabled);
/// Refuses numbers outside of 1 to 32.
Result<> set_subagent_max_concurrent(const AgentPaths& paths, uint64_t count);
Result<> set_builtin_profile_disabled(const AgentPaths& paths, std::string_view name, bool disabled);

}  // namespace corvid
