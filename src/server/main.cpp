// The program `corvid`: starts the services, serves, and stops when asked to.
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "base/time.h"
#include "core/agent/live_sessions.h"
#include "core/terminals/shell.h"
#include "http/server.h"
#include "http/url.h"
#include "os/child_guard.h"
#include "os/env_text.h"
#include "os/file_claim.h"
#include "os/front_process.h"
#include "os/ip_address.h"
#include "os/memory.h"
#include "os/process.h"
#include "os/search_path.h"
#include "os/signals.h"
#include "os/spawn.h"
#include "os/standard_streams.h"
#include "server/app.h"
#include "server/auth.h"
#include "server/command_line.h"
#include "server/engine/runtime.h"
#include "server/services.h"
#include "server/session_list.h"
#include "tools/kept_outputs.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

constexpr auto sweep_interval = 30s;
constexpr auto stop_time = 1800ms;    // for all of the end, but for a moment of the process in front
constexpr auto drain_time = 1500ms;   // of it for answers under way
constexpr auto goodbye_time = 250ms;  // and for streams, once they know

/// A line that the desktop window reads.
void write_status_line(std::string_view text) {
  const std::string line = fmt::format("corvid: {}\n", text);
  std::fwrite(line.data(), 1, line.size(), stdout);
  std::fflush(stdout);
}

Result<> start_services(AppState& state, const Cli& cli) {
  for (const StartStep step : start_steps) TRY(step(state, cli));

  const std::string_view source = web_asset_source_label(state.asset_source);
  write_status_line(fmt::format("assets source={} files={}", source, state.asset_source.file_count));
  if (state.asset_source.file_count == 0)
    log_warn("corvid", "frontend assets are empty", {{"source", source}});
  return {};
}

/// Runs until the token fires.
void sweep_idle_sessions(AppState& state, const CancelToken& cancel) {
  // Work leaves small pieces behind, whose room the allocator would keep. To give it back can take a tenth of
  // a second, in which others wait.
  constexpr std::clock_t much_work = CLOCKS_PER_SEC / 2;
  std::clock_t tidied_at = std::clock();
  bool once_more = false;  // for what idle threads still held: by then they have ended
  do {
    for (const IdleSweep sweep : idle_sweeps)
      for (const std::string& session : sweep(state, state.idle_timeout)) {
        log_info("corvid", "closed an idle agent session", {{"session", session}});
        tidied_at = 0;
      }
    const bool has_worked = std::clock() - tidied_at >= much_work;
    if (!(has_worked || once_more) || !state.sessions->running_ids().empty()) continue;
    return_small_blocks();
    tidied_at = std::clock();
    once_more = has_worked;
  } while (cancel.sleep_for(sweep_interval));
}

/// The same; at the start and once a day.
void tidy_up(const CancelToken& cancel) {
  do tidy_kept_outputs(now_ms(), cancel);
  while (cancel.sleep_for(24h));
}

/// A host name stands for this machine only: nothing is looked up.
std::string listen_host(const std::string& hostname) {
  return is_ipv4_address(hostname) || is_ipv6_address(hostname) ? hostname : "127.0.0.1";
}

bool is_all_addresses(std::string_view host) {
  return host == "0.0.0.0" || host == "::";
}

/// Where a browser on this machine finds the server. All addresses together are none.
std::string browser_address(const http::Server& server, const std::string& host) {
  return is_all_addresses(host) ? fmt::format("127.0.0.1:{}", server.port()) : server.address();
}

bool is_reached_by_others(const std::string& host) {
  const auto url = http::parse_url(is_ipv6_address(host) ? "http://[" + host + "]" : "http://" + host);
  return url && !http::is_loopback(*url);
}

void tell_about_others(const AppState& state, const std::string& host) {
  if (!state.reached_by_others) return;
  std::vector<std::string> addresses;
  if (is_all_addresses(host))
    for (const std::string& address : own_ipv4_addresses())
      if (host_is_allowed(state, {{"Host", address}}))
        addresses.push_back(fmt::format("http://{}:{}", address, state.port.load()));
  if (!addresses.empty()) log_info("corvid", "Other machines find it at " + join(addresses, " or "));
  if (!state.password)
    log_warn("corvid",
             "No password is set: whoever reaches this machine can run any command here. NIMBO_WEB_PASSWORD "
             "sets one");
}

void report_bind_failure(const Error& error, const http::ServerOptions& options) {
  const std::string host = is_ipv6_address(options.host) ? "[" + options.host + "]" : options.host;
  const std::string address = fmt::format("{}:{}", host, options.port);
  const char* kind = error.kind == ErrorKind::busy                ? "address-in-use"
                     : error.kind == ErrorKind::permission_denied ? "permission-denied"
                                                                  : "other";
  write_status_line(fmt::format("bind-failed kind={} addr={}", kind, address));
  log_error("corvid", "failed to bind: " + error.message, {{"addr", address}});
  if (error.kind == ErrorKind::busy)
    log_error("corvid",
              fmt::format("Port {} is taken, perhaps by another corvid; --port takes another", options.port));
}

void wait_for_shutdown_request(const Cli& cli) {
  const auto cause = wait_for_stop({.watch_input = cli.exit_on_stdin_eof});
  if (!cause)
    log_warn("corvid", "stdin read failed; shutting down", {{"error", cause.error().message}});
  else if (*cause == StopCause::input_ended)
    log_info("corvid", "stdin closed; shutting down");
  else
    log_info("corvid", "shutdown requested; closing connections");
}

/// False when something doesn't come to its end, and still uses the state.
bool shut_down(http::Server& server, AppState& state) {
  end_at_latest_in(stop_time);
  server.stop_accepting();
  // First, since streams have no end of their own to wait for.
  for (const ShutdownStep step : shutdown_steps) step(state);
  if (!server.drain(drain_time)) log_warn("corvid", "graceful shutdown timed out; terminating open streams");
  const bool ended = server.stop(goodbye_time);
  state.sessions->close_all();
  return ended && TaskGroup::left_behind() == 0;
}

/// The exit status.
int serve(const Cli& cli) {
  AppState state;
  TaskGroup chores;
  auto started = start_services(state, cli);
  if (started && state.idle_timeout > 0ms)
    started = chores.start("idle sweeps", [&] { sweep_idle_sessions(state, chores.token()); });
  if (started) started = chores.start("tidy up", [&] { tidy_up(chores.token()); });
  if (!started) {
    fmt::print(stderr, "Error: {}\n", started.error().message);
    return 1;
  }
  const App app(state);

  catch_stop_signals();
  const http::ServerOptions options{
      .host = listen_host(cli.hostname),
      .port = cli.port,
      .admit = [&](http::Request& request) { return app.admit(request); },
      .handle = [&](http::Request& request) { return app.handle(request); },
      .immediate = [&](const http::Request& request) { return app.immediate(request); },
  };
  state.reached_by_others = is_reached_by_others(options.host);
  const auto server = http::Server::start(options);
  if (!server) {
    report_bind_failure(server.error(), options);
    return 2;
  }
  state.port = (*server)->port();
  // Nobody has typed our name in a shell that knows all of the person's programs.
  if (!env_text("TERM")) learn_search_path(choose_terminal_shell(), chores);
  write_status_line("listening addr=" + (*server)->address());
  const std::string address = browser_address(**server, options.host);
  log_info("corvid", "Corvid is running at http://" + address);
  tell_about_others(state, options.host);
  if (options.host != cli.hostname && cli.hostname != "localhost")
    log_warn("corvid", "--hostname takes addresses; a name stands for this machine alone",
             {{"name", cli.hostname}});
  // The first page that lists them does the same.
  (void)chores.start("project roots", [&] { (void)list_sessions(state, Detail::quick, chores.token()); });
  // A browser that can't be started is no reason to complain: the address stands in the log.
  if (cli.open) (void)open_on_desktop("http://" + address);

  wait_for_shutdown_request(cli);
  const bool is_over = shut_down(**server, state);
  FileClaim::release_all();
  if (!is_over) end_now(0);
  return 0;
}

}  // namespace
}  // namespace corvid::server

int main(int argument_count, char** arguments) {
  using namespace corvid;
  open_closed_streams();
  guard_children(argument_count, arguments);
  const auto cli = server::parse_cli_options(argument_count, arguments);
  if (const int* status = std::get_if<int>(&cli)) return *status;
  go_on_behind_front();
  share_memory_pools();
  allow_many_open_files();
  ignore_write_signals();
  set_log_output(write_output_without_waiting);
  return_large_blocks();
  set_log_filter(env_text("CORVID_LOG").value_or("corvid=info,http=warn"));
  const auto& options = std::get<server::Cli>(cli);
  // These change our environment, which no thread may read meanwhile. A program in a terminal of ours would
  // take our own port for the one that it should listen on.
  if (parse_unsigned(env_text("PORT").value_or("")) == options.port) unsetenv("PORT");
  server::discover_nimbo_runtime();
  const int status = server::serve(options);
  if (TaskGroup::left_behind() > 0) end_now(status);
  return status;
}
