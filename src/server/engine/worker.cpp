#include "server/engine/worker.h"

#include "base/text.h"
#include "core/mcp/config.h"
#include "core/resources/resources.h"
#include "core/settings/json_file.h"
#include "core/settings/trust.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"
#include "os/search_path.h"
#include "server/engine/commands.h"

namespace corvid::server {
namespace {

ProcessCommand engine_command(const EngineOptions& engine, const std::string& file,
                              const std::optional<std::vector<std::string>>& tools) {
  ProcessCommand command{.program = engine.command.program, .arguments = engine.command.arguments};
  std::vector<std::string>& arguments = command.arguments;
  const auto add = [&](auto... texts) { (arguments.emplace_back(texts), ...); };
  add("--mode", "rpc", "--session", file);
  if (engine.agent_extension) add("--extension", *engine.agent_extension);
  if (!tools) return command;
  if (tools->empty())
    add("--no-tools");
  else
    add("--tools", join(*tools, ","));
  return command;
}

// What was chosen comes before the first prompt: nobody wants their question answered by another model.
Result<> apply(const SessionChoices& choices, RpcSession& session) {
  if (choices.provider && choices.model_id)
    TRY(session.request(
        {{"type", "set_model"}, {"provider", *choices.provider}, {"modelId", *choices.model_id}}));
  if (choices.thinking_level)
    TRY(session.request({{"type", "set_thinking_level"}, {"level", *choices.thinking_level}}));
  if (choices.tool_names) TRY(record_tool_selection(session.place().file, choices.tool_names));
  return {};
}

// The choice that an earlier engine was given.
void restore_tools(RpcSession& session) {
  if (const auto names = session.record().tools)
    (void)session.ask_extension("set_tools", {{"toolNames", to_json(*names)}});
}

}  // namespace

EngineOptions find_engine() {
  EngineOptions options{.command = resolve_nimbo_command(), .agent_extension = resolve_agent_extension()};
  const auto limit = parse_unsigned(env_text("CORVID_NIMBO_RPC_MAX_SESSIONS").value_or(""));
  if (limit.value_or(0) > 0) options.limit = *limit;
  return options;
}

EngineWorkers engine_workers(EngineOptions options) {
  const size_t limit = options.limit;
  return {
      .make =
          [options = std::move(options)](LiveSessions& sessions, SessionPlace place, SessionChoices choices) {
            return std::make_shared<EngineWorker>(sessions, std::move(place), std::move(choices), options);
          },
      .limit = limit};
}

Result<> EngineWorker::wake(const Json& /*command*/) {
  const std::lock_guard lock(starting_);
  if (!started_) {
    started_ = start();
    if (session_.dismissed())
      started_ = fail_cancelled();
    else if (!*started_)
      session_.stop();
    ready_ = started_->has_value();
  }
  return *started_;
}

Result<> EngineWorker::start() {
  const SessionPlace here = session_.place();
  const std::string locks = join_path(session_.paths().agent_dir, "corvid-subagent-locks");
  if (exists(join_path(locks, here.id + ".json")))
    return fail("Session {} is owned by a running subagent process", here.id);
  const bool has_extension = options_.agent_extension.has_value();
  // Without one, nobody could tell the engine later what an earlier one was given.
  const auto tools = choices_.tool_names || has_extension ? choices_.tool_names : session_.record().tools;
  std::string equipment = read_equipment(choices_.tool_names ? choices_.tool_names : session_.record().tools);
  equipment_.with([&](std::string& found) { found = std::move(equipment); });
  TRY(session_.start(engine_command(options_, here.file, tools), has_extension));
  TRY(apply(choices_, session_));
  session_.refresh_state();
  if (!choices_.tool_names) restore_tools(session_);
  if (session_.over()) return fail("nimbo rpc process exited");
  return {};
}

Result<Json> EngineWorker::run_command(const Json& command) {
  TRY(wake(command));
  const auto type = string_member(command, "type");
  const bool reloads = type == "reload";
  // With other tools it still knows the files as it has read them, which may be old ones.
  if (!reloads && (type != "set_tools" || newer_equipment(CancelToken::none())))
    return run_engine_command(session_, command);
  std::string equipment =
      read_equipment(reloads ? session_.record().tools : text_elements(find_member(command, "toolNames")));
  Json answer = TRY(run_engine_command(session_, command));
  equipment_.with([&](std::string& found) { found = std::move(equipment); });
  return answer;
}

std::string EngineWorker::read_equipment(const std::optional<std::vector<std::string>>& chosen,
                                         const CancelToken& cancel) const {
  const AgentPaths& paths = session_.paths();
  const std::string cwd = session_.place().cwd;
  if (!expect_disk_to_answer(cwd, cancel)) return "";
  await_search_path(cancel);  // which leads to the engine's documentation
  // It is told much the same as an agent of ours.
  const auto tools = chosen ? *chosen : tool_sources_.usual_tools(paths, cwd);
  std::string text = join(tools, " ") + tool_sources_.system_prompt(paths, cwd, tools, {}, cancel);
  for (const ResourceKind kind : {ResourceKind::extensions, ResourceKind::prompts})
    for (const Resource& resource : find_resources(paths, cwd, kind, cancel).found)
      if (resource.enabled) text += '\n' + resource.file.place;
  const auto add_servers = [&](const std::string& file) {
    for (const auto& [name, key] : enabled_mcp_servers(file)) text += fmt::format("\n{} {}", name, key);
  };
  add_servers(mcp_json_path(paths));
  if (load_trust(paths, cwd).trusted) add_servers(mcp_json_path(cwd));
  return sha256_hex(text);
}

std::optional<std::string> EngineWorker::newer_equipment(const CancelToken& cancel) const {
  if (!ready_) return std::nullopt;
  std::string now = read_equipment(session_.record().tools, cancel);
  const std::string found = equipment_.with(std::identity());
  if (found.empty() || now.empty() || now == found || cancel.cancelled()) return std::nullopt;
  return now;
}

Result<SessionPlace> EngineWorker::fork(const std::string& entry_id) {
  TRY(wake({}));
  return fork_at_rest(session_, entry_id);
}

}  // namespace corvid::server
