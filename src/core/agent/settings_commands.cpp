// Commands that choose the model, how long it thinks and what tools it has.
#include <algorithm>

#include "core/agent/commands.h"
#include "core/agent/session_model.h"
#include "core/agent/session_records.h"
#include "core/agent/system_prompt.h"
#include "core/settings/json_file.h"
#include "core/settings/tools.h"
#include "tools/builtin_tool.h"

namespace corvid {
namespace {

// A choice is part of the conversation, so that it is still there when the session is opened again.
Result<> record_choice(NativeBackend& backend, EntryContent choice) {
  SessionStorage& session = backend.harness().session();
  TRY(session.append_entry({.id = session.next_id(), .content = std::move(choice)}));
  return {};
}

Json tool_json(const AgentTool& tool, const std::vector<std::string>& active) {
  Json json = to_json(tool.definition());
  JsonObject& members = json.get_object();
  members["active"] = std::ranges::find(active, tool.name()) != active.end();
  members["declarationHidden"] = false;
  const BuiltinTool* builtin = builtin_tool_by_name(tool.name());
  if (builtin && !builtin->guidelines.empty())
    members["promptGuidelines"] = JsonArray(builtin->guidelines.begin(), builtin->guidelines.end());
  return json;
}

}  // namespace

Result<Model> find_wanted_model(const AgentPaths& paths, const Json& command) {
  const std::string provider = text_member(command, "provider").value_or(""),
                    id = text_member(command, "modelId").value_or("");
  auto model = find_model(paths, provider, id);
  if (!model) return fail("Model not found: {}/{}", provider, id);
  return *std::move(model);
}

Result<Json> set_model(NativeBackend& backend, const Json& command) {
  const Model model = TRY(find_wanted_model(backend.paths(), command));
  TRY(backend.harness().change_settings([&](HarnessSettings& settings) {
    settings.model = model;
    settings.providers = {new_session_provider(backend.paths(), model.provider)};
  }));
  TRY(record_choice(backend, ModelChangeEntry{.provider = model.provider, .model_id = model.id}));
  return JsonObject{{"provider", model.provider}, {"id", model.id}};
}

Result<Json> set_thinking_level(NativeBackend& backend, const Json& command) {
  const std::string level(string_member(command, "level").value_or("off"));
  TRY(backend.harness().change_settings([&](HarnessSettings& settings) {
    settings.thinking_level = enum_value<ThinkingLevel>(level).value_or(ThinkingLevel::off);
  }));
  backend.set_thinking_level_name(level);
  TRY(record_choice(backend, ThinkingLevelEntry{.thinking_level = level}));
  return JsonObject{{"level", level}};
}

Result<Json> get_tools(NativeBackend& backend, const Json& /*command*/) {
  const HarnessSettings settings = TRY(backend.harness().settings());
  JsonArray list;
  for (const SharedTool& tool : settings.tools) list.push_back(tool_json(*tool, settings.active_tool_names));
  return list;
}

Result<Json> set_tools(NativeBackend& backend, const Json& command) {
  const Json* wanted = find_member(command, "toolNames");
  const auto chosen = text_elements(wanted);  // nothing: the usual ones
  const std::string& cwd = backend.place().cwd;
  const std::vector<std::string> names = chosen ? *chosen : load_default_tools(backend.paths(), cwd);
  std::string system_prompt =
      build_system_prompt(backend.paths(), cwd, names, {.readable = &backend.workspace_roots()});
  // Without a word about tools the session follows the settings again.
  TRY(record_tool_selection(backend.harness().session(), wanted ? std::optional(names) : std::nullopt));
  TRY(backend.harness().change_settings([&](HarnessSettings& settings) {
    settings.active_tool_names = encode_tool_selection(names);
    settings.system_prompt = std::move(system_prompt);
  }));
  return JsonObject{{"sessionId", backend.place().id}, {"recreated", false}};
}

}  // namespace corvid
