/*
 * Turns what is known of a session into one JSON object for those who watch it. A session with a
 * running backend is described from that backend's harness and flags, another from its stored
 * conversation, as far as that can be read. Both ways fill a StateParts and pass it through
 * state_json, so the object has the same keys either way, and the system prompt joins it just when
 * the caller asks for it.
 */
#include "core/agent/state.h"

#include <cmath>

#include "core/settings/settings.h"
#include "harness/compaction/cut_point.h"
#include "harness/session/durable_store.h"

namespace corvid {
namespace {

// Stands in for an agent's own tools when the prompt of a session without a running agent is asked
// for.
const std::vector<std::string> usual_tools{"read", "write", "edit", "bash", "find", "grep", "ls", "subagent"};

// Takes the tokens from the last usage that the current branch holds. With 12345 tokens and a
// window of 200000, the ratio times 1000 is 61.725, rounds to 62 and gives 6.2 percent.
Json context_usage_json(const SessionStorage& session, uint64_t window) {
  const auto context = session.branch_context();
  const auto tokens =
      context ? std::optional(find_last_assistant_usage(context->messages).tokens) : std::nullopt;
  Json percent = nullptr;
  // A window of 0 would mean a division by zero, so percent stays null then, even if the tokens
  // are known.
  if (tokens && window > 0)
    percent = std::round(static_cast<double>(*tokens) / static_cast<double>(window) * 1000) / 10;
  return {
      {"percent", percent}, {"contextWindow", window}, {"tokens", tokens ? Json(*tokens) : Json(nullptr)}};
}

// What the two forms of the state differ in.
struct StateParts {
  // A reference, so these parts must not outlive the place they were made with.
  const SessionPlace& place;
  std::optional<std::string> name = {};
  Json model = nullptr;
  std::string thinking_level = usual_thinking_level;
  bool busy = false;
  bool compacting = false;
  bool auto_compaction = true;
  QueuedTexts queued = {};
  // The same three keys as context_usage_json gives, so readers needn't tell a sleeping session
  // apart.
  Json context_usage = {{"percent", nullptr}, {"contextWindow", 0}, {"tokens", nullptr}};
};

JsonObject state_json(const StateParts& parts) {
  return {
      {"running", parts.busy},
      {"sessionId", parts.place.id},
      {"sessionFile", parts.place.file},
      {"sessionName", to_json(parts.name)},
      {"model", parts.model},
      {"thinkingLevel", parts.thinking_level},
      {"isStreaming", parts.busy},
      {"isPromptRunning", parts.busy},
      {"isBashRunning", false},
      {"isCompacting", parts.compacting},
      {"autoCompactionEnabled", parts.auto_compaction},
      {"extensionStatuses", JsonArray()},
      {"extensionWidgets", JsonArray()},
      {"queuedMessages",
       {{"steering", to_json(parts.queued.steering)}, {"followUp", to_json(parts.queued.follow_up)}}},
      {"contextUsage", parts.context_usage},
      {"totalActiveMs", 0},
      {"lastUsage", JsonObject()},
  };
}

Json model_json(const std::string& provider, const std::string& id) {
  return {{"provider", provider}, {"id", id}};
}

// The conversation of a session without an agent; null when its file can't be read.
SessionHandle read_session(const AgentSession& session) {
  return open_durable_session_store(session.paths().sessions_dir, session.place().file).value_or(nullptr);
}

Json last_model_json(const SessionStorage& session) {
  const auto context = session.branch_context();
  if (!context || !context->model) return nullptr;
  return model_json(context->model->provider, context->model->model_id);
}

}  // namespace

Json backend_state_json(const NativeBackend& backend, SystemPrompt system_prompt) {
  const HarnessHandle& harness = backend.harness();
  // Read once, so that the model, its window, the compaction switch and the prompt in one answer
  // belong together.
  const HarnessSettings settings = harness.settings().value_or(HarnessSettings());
  JsonObject state =
      state_json({.place = backend.place(),
                  .name = harness.session().session_name(),
                  .model = model_json(settings.model.provider, settings.model.id),
                  .thinking_level = backend.thinking_level(),
                  .busy = backend.busy(),
                  .compacting = backend.summarises(),
                  .auto_compaction = settings.compaction.enabled,
                  .queued = harness.queued_messages().value_or(QueuedTexts()),
                  .context_usage = context_usage_json(harness.session(), settings.model.context_window)});
  if (system_prompt == SystemPrompt::shown) state["systemPrompt"] = settings.system_prompt;
  return state;
}

Json agent_state_json(const AgentSession& session, SystemPrompt system_prompt) {
  // The backend comes first: while there is one, the session's file isn't opened here.
  if (const auto backend = session.running_backend()) return backend_state_json(*backend, system_prompt);
  StateParts parts{.place = session.place()};
  // Without a readable file, the name and the model keep their null from StateParts.
  if (const SessionHandle stored = read_session(session)) {
    parts.name = stored->session_name();
    parts.model = last_model_json(*stored);
  }
  JsonObject state = state_json(parts);
  if (system_prompt == SystemPrompt::shown) state["systemPrompt"] = session.system_prompt(usual_tools);
  return state;
}

}  // namespace corvid
