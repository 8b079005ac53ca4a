#include "server/services.h"

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "core/agent/live_sessions.h"
#include "core/mcp/runtime.h"
#include "core/settings/proxy.h"
#include "core/subagents/tools.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/staging_folder.h"
#include "server/command_line.h"
#include "server/engine/worker.h"
#include "server/session_list.h"
#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {
namespace {

Result<> choose_console_files(AppState& state, const Cli& cli) {
  state.asset_source = TRY(load_web_asset_source(cli.ui_dir));
  return {};
}

Result<> open_agent_directory(AppState& state, const Cli& cli) {
  state.paths = TRY(resolve_agent_paths(cli.agent_dir, cli.ui_dir));
  (void)create_folders(state.paths.agent_dir, secret_folder_mode);
  // Looking at what is there works all the same.
  if (const auto room = StagingFolder::make(state.paths.agent_dir); !room)
    log_error("corvid", "nothing can be kept: the agent folder can't be written",
              {{"folder", state.paths.agent_dir}, {"error", room.error().message}});
  return {};
}

Result<> read_access_settings(AppState& state, const Cli& cli) {
  state.password = cli.password;
  const std::string allowed_hosts = env_text("NIMBO_WEB_ALLOWED_HOSTS").value_or("");
  for (const std::string_view host : split(allowed_hosts, ','))
    if (!trim(host).empty()) state.allowed_hosts.emplace_back(trim(host));
  return {};
}

Result<> read_idle_timeout(AppState& state, const Cli&) {
  const auto milliseconds = parse_unsigned(env_text("NIMBO_WEB_IDLE_TIMEOUT_MS").value_or(""));
  state.idle_timeout = std::chrono::milliseconds(milliseconds.value_or(600'000));
  return {};
}

Result<> take_up_proxy(AppState& state, const Cli&) {
  apply_http_proxy_setting(state.paths);
  return {};
}

/// The console may work at once where it has worked before.
Result<> list_stored_sessions(AppState& state, const Cli&) {
  if (const auto sessions = state.session_index.refresh(Detail::quick))
    allow_session_folders(state, *sessions);
  else
    log_warn("corvid", "could not list the stored sessions", {{"error", sessions.error().message}});
  return {};
}

Result<> start_clocks(AppState& state, const Cli&) {
  state.started_at = std::chrono::steady_clock::now();
  state.started_at_ms = now_ms();
  return {};
}

Result<> open_agent_sessions(AppState& state, const Cli&) {
  state.sessions =
      std::make_unique<LiveSessions>(state.paths, state.workspace_roots, engine_workers(find_engine()));
  state.sessions->tool_sources().add(new_mcp_tool_source());
  state.subagents = std::make_unique<Subagents>(*state.sessions);
  state.sessions->tool_sources().add(new_subagent_tool_source(state.paths, *state.subagents));
  state.streams = std::make_unique<StreamHub>(read_ring_budgets());
  return {};
}

std::vector<std::string> close_idle_agent_sessions(AppState& state, std::chrono::milliseconds timeout) {
  return state.sessions->remove_idle(timeout);
}

/// Sessions that were only looked at don't count as closed.
std::vector<std::string> forget_session_views(AppState& state, std::chrono::milliseconds timeout) {
  if (timeout > std::chrono::milliseconds::zero()) state.recent_views.forget_unused(timeout);
  return {};
}

std::vector<std::string> forget_first_answers(AppState& state, std::chrono::milliseconds) {
  state.first_answers.tidy();
  return {};
}

void say_goodbye_to_streams(AppState& state) {
  state.streams->shut_down();
  state.stream_subscribers.end_all();
}

void stop_agents(AppState& state) {
  state.subagents->stop();
  state.sessions->stop_all();
}

void end_lasting_changes(AppState& state) {
  state.lasting_changes.end.cancel();
}

void hang_up_terminals(AppState& state) {
  state.terminals.close_all();
}

constexpr StartStep start[] = {
    choose_console_files, open_agent_directory, read_access_settings, read_idle_timeout,
    take_up_proxy,        list_stored_sessions, start_clocks,         open_agent_sessions,
};
constexpr IdleSweep sweeps[] = {close_idle_agent_sessions, forget_session_views, forget_first_answers};
constexpr ShutdownStep shutdown[] = {say_goodbye_to_streams, stop_agents, hang_up_terminals,
                                     end_lasting_changes};

}  // namespace

const std::span<const StartStep> start_steps = start;
const std::span<const IdleSweep> idle_sweeps = sweeps;
const std::span<const ShutdownStep> shutdown_steps = shutdown;

}  // namespace corvid::server
