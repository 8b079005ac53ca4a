#include "core/agent/agent_session.h"

#include "core/agent/commands.h"
#include "core/agent/state.h"

namespace corvid {
namespace {

// What was chosen comes before the first prompt: nobody wants their question answered by another model.
Result<> apply(const SessionChoices& choices, NativeBackend& backend) {
  if (choices.provider && choices.model_id)
    TRY(run_agent_command(
        backend, {{"type", "set_model"}, {"provider", *choices.provider}, {"modelId", *choices.model_id}}));
  if (choices.thinking_level)
    TRY(run_agent_command(backend, {{"type", "set_thinking_level"}, {"level", *choices.thinking_level}}));
  if (choices.tool_names)
    TRY(run_agent_command(backend, {{"type", "set_tools"}, {"toolNames", to_json(*choices.tool_names)}}));
  return {};
}

}  // namespace

Result<> AgentSession::wake(const Json& command) {
  TRY(backend_for(command));
  return {};
}

Result<Json> AgentSession::run_command(const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "reload") end_backend();
  while (true) {
    Writer writer;
    if (writes_to_conversation(command))
      writer = TRY(take_turn(command));
    else
      writer.agent = TRY(backend_for(command));
    auto answer = run_agent_command(*writer.agent, command);
    // What is said to an agent that is just ending goes to the next one.
    if (answer || type != "prompt" || !writer.agent->closing().cancelled() || over()) return answer;
  }
}

Result<AgentSession::Writer> AgentSession::take_turn(const Json& command) {
  while (true) {
    const Backend backend = TRY(backend_for(command));
    auto turn = backend->take_turn();
    if (!turn && backend->closing().cancelled() && !over()) continue;
    if (!turn) return std::unexpected(std::move(turn).error());
    if (backend->busy() || !backend->is_behind()) return Writer{backend, *std::move(turn)};
    turn->reset();
    end_backend(backend);
  }
}

Result<AgentSession::Backend> AgentSession::backend_for(const Json& command) {
  // A session whose model is gone can't start, and still must take another.
  std::optional<Model> preferred;
  if (string_member(command, "type") == "set_model") preferred = TRY(find_wanted_model(paths(), command));
  if (Backend backend = running_backend()) return backend;
  const std::lock_guard lock(transition_);
  if (Backend backend = running_backend()) return backend;
  return start(preferred);
}

// With transition_ held.
Result<AgentSession::Backend> AgentSession::start(const std::optional<Model>& preferred) {
  if (over()) return fail_cancelled();
  auto model = preferred;
  if (!model && choices_.provider && choices_.model_id)
    model =
        TRY(find_wanted_model(paths(), {{"provider", *choices_.provider}, {"modelId", *choices_.model_id}}));
  const Backend backend = TRY(NativeBackend::start(place_, around_, model, ending_));
  TRY(apply(choices_, *backend));
  choices_ = {};
  if (const Backend closed = std::exchange(closed_, nullptr)) backend->take_over_queues(*closed);
  backend_.with([&](Backend& running) { running = backend; });
  if (!over()) return backend;
  backend->stop();  // whoever ended the session may have come too early for this
  return fail_cancelled();
}

// That one alone, if one is named: somebody may have begun anew before.
void AgentSession::end_backend(const Backend& which) {
  const std::lock_guard lock(transition_);
  Backend backend = backend_.with([&](Backend& running) {
    return !which || which == running ? std::exchange(running, nullptr) : nullptr;
  });
  if (!backend) return;
  backend->close();
  closed_ = std::move(backend);
}

std::shared_ptr<NativeBackend> AgentSession::running_backend() const {
  return backend_.with(std::identity());
}

Json AgentSession::state(SystemPrompt system_prompt) const {
  return agent_state_json(*this, system_prompt);
}

std::optional<std::string> AgentSession::newer_equipment(const CancelToken& cancel) const {
  const auto backend = running_backend();
  auto newer = backend ? backend->equipment().newer(cancel) : std::nullopt;
  return backend == running_backend() ? newer : std::nullopt;  // or else another has begun with it
}

bool AgentSession::busy() const {
  const auto backend = running_backend();
  return backend && backend->busy();
}

bool AgentSession::has_waiting_messages() const {
  const auto backend = running_backend();
  const auto queued = backend ? backend->harness().queued_messages() : fail("");
  return queued && !(queued->steering.empty() && queued->follow_up.empty());
}

void AgentSession::stop() {
  ending_.cancel();
  if (const auto backend = running_backend()) backend->stop();
}

void AgentSession::close() {
  stop();
  end_backend();
}

}  // namespace corvid
