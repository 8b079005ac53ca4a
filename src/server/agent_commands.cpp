#include "server/agent_commands.h"

#include <algorithm>

namespace corvid::server {
namespace {

AgentAnswer refusal(int status, std::string_view reason) {
  return {status, JsonObject{{"error", reason}}};
}

AgentAnswer success(Json data) {
  return {200, JsonObject{{"success", true}, {"data", std::move(data)}}};
}

AgentAnswer set_backend(AppState& state, const std::string& session_id, const Json& command) {
  const auto word = string_member(command, "backend");
  if (!word) return refusal(400, "backend is required");
  const auto kind = enum_value<AgentBackendKind>(*word);
  if (!kind) return refusal(400, "backend must be rpc or quick");
  const auto changed = state.sessions->change_backend(session_id, *kind);
  if (!changed) return refusal(409, changed.error().message);
  return success(JsonObject{{"backend", enum_text(*kind)}});
}

// What somebody chooses on one page shows on all.
void tell_choice(AppState& state, const SessionWorker& worker, std::string_view type) {
  constexpr std::string_view choices[] = {"set_model", "set_thinking_level", "set_tools",
                                          "set_auto_compaction", "reload"};
  if (std::ranges::find(choices, type) == std::end(choices)) return;
  const auto events = state.sessions->events(worker.place().id);
  if (type == "reload") (void)events->offer_equipment(std::nullopt);
  events->tell_change();
  // Whoever gets other tools is also told what to do with them, as the files say now.
  if (type == "reload" || type == "set_tools") state.sessions->equipment_news().look();
}

// A stop may be held up on its way until another run has begun.
bool means_earlier_run(AppState& state, const std::string& session_id, const Json& command) {
  const auto run = whole_number(member_or_null(command, "run"));
  return run && *run < state.sessions->events(session_id)->run();
}

Json complete_state(const AppState& state, const SessionWorker& worker, Json data) {
  if (!data.is_object()) return data;
  JsonObject& members = data.get_object();
  members["backend"] = enum_text(worker.kind());
  const auto events = state.sessions->events(worker.place().id);
  members["run"] = events->run();
  if (const auto changed_at = events->outdated_at())
    members["equipmentChangedAt"] =
        std::chrono::duration_cast<std::chrono::milliseconds>(changed_at->time_since_epoch()).count();
  return data;
}

}  // namespace

AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "set_backend") return set_backend(state, session_id, command);
  if (type == "abort" && means_earlier_run(state, session_id, command)) return success(nullptr);
  auto worker = state.sessions->wake(session_id, command);
  if (!worker)
    return refusal(worker.error().kind == ErrorKind::not_found ? 404 : 500, worker.error().message);
  const std::string place = (*worker)->place().id;
  auto data = (*worker)->run_command(command);
  // Another command has just had the engine go elsewhere: this one is for whoever works here next.
  if (!data && data.error().kind == ErrorKind::busy && (*worker)->place().id != place) {
    worker->reset();
    return handle_agent_command(state, session_id, command);
  }
  if (!data) return refusal(500, data.error().message);
  tell_choice(state, **worker, type.value_or(""));
  return success(type == "get_state" ? complete_state(state, **worker, *std::move(data)) : *std::move(data));
}

Json worker_state(const AppState& state, const SessionWorker& worker, SystemPrompt system_prompt) {
  return complete_state(state, worker, worker.state(system_prompt));
}

}  // namespace corvid::server
