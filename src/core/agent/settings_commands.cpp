// Commands that choose the model, how long it thinks and what tools it has.
#include <algorithm>

#include "core/agent/commands.h"
#include "core/agent/session_model.h"
#include "core/agent/session_records.h"
#include "core/settings/json_file.h"

namespace corvid {
namespace {

Json tool_json(const AgentTool& tool, bool active, const ToolNote& note) {
  Json json = to_json(tool.definition());
  JsonObject& members = json.get_object();
  members["active"] = active;
  members["declarationHidden"] = false;
  if (!note.guidelines.empty()) members["promptGuidelines"] = to_json(note.guidelines);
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
  TRY(backend.choose(ModelChangeEntry{.provider = model.provider, .model_id = model.id},
                     [&](HarnessSettings& settings) {
                       settings.model = model;
                       settings.providers = {new_session_provider(backend.paths(), model.provider)};
                     }));
  return JsonObject{{"provider", model.provider}, {"id", model.id}};
}

Result<Json> set_thinking_level(NativeBackend& backend, const Json& command) {
  const std::string level(string_member(command, "level").value_or("off"));
  TRY(backend.choose(ThinkingLevelEntry{.thinking_level = level}, [&](HarnessSettings& settings) {
    settings.thinking_level = enum_value<ThinkingLevel>(level).value_or(ThinkingLevel::off);
  }));
  backend.set_thinking_level_name(level);
  return JsonObject{{"level", level}};
}

Result<Json> get_tools(NativeBackend& backend, const Json& /*command*/) {
  TRY(backend.fetch_all_tools(backend.closing()));
  const HarnessSettings settings = TRY(backend.harness().settings());
  const auto& active = settings.active_tool_names;
  JsonArray list;
  for (const SharedTool& tool : settings.tools)
    list.push_back(tool_json(*tool, !active || std::ranges::count(*active, tool->name()) > 0,
                             backend.equipment().note(tool->name())));
  return list;
}

Result<Json> set_tools(NativeBackend& backend, const Json& command) {
  const Json* wanted = find_member(command, "toolNames");
  auto chosen = text_elements(wanted);
  // Without a word about tools the session follows the settings again. What is no list keeps the usual ones.
  if (wanted && !chosen) chosen = backend.equipment().usual_tools();
  TRY(record_tool_selection(backend.harness().session(), chosen));
  TRY(backend.choose_tools(std::move(chosen)));
  return JsonObject{{"sessionId", backend.place().id}, {"recreated", false}};
}

}  // namespace corvid
