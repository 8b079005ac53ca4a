#include "server/engine/rpc_session.h"

#include "base/log.h"
#include "base/text.h"
#include "core/agent/equipment.h"
#include "core/agent/session_records.h"
#include "core/settings/tools.h"
#include "core/settings/trust.h"
#include "harness/session/file.h"
#include "os/search_path.h"
#include "server/engine/runtime.h"

namespace corvid::server {
namespace {

constexpr const char* log_target = "corvid::nimbo_rpc";
// An event of a growing reply holds all of it, so fewer of those are kept for slow watchers.
constexpr size_t event_room = 2048;
constexpr size_t event_bytes = 16 << 20;
// Between asking the engine's processes to end and killing them.
constexpr std::chrono::seconds grace{1};
// For an engine to end its run.
constexpr std::chrono::milliseconds abort_patience{1800};
const Error gone{"nimbo rpc process exited"};
const Error deaf{"nimbo RPC stdin is closed"};

bool is_response(const Json& message) {
  return string_member(message, "type") == "response";
}

}  // namespace

RpcSession::RpcSession(LiveSessions& sessions, SessionPlace place, std::chrono::nanoseconds patience)
    : sessions_(sessions),
      patience_(patience),
      identity_(Identity{.place = place, .events = sessions.events(place.id)}) {}

RpcSession::~RpcSession() {
  close();
}

// Its life.

Result<> RpcSession::start(ProcessCommand command, bool with_extension) {
  {
    const std::lock_guard lock(life_mutex_);
    if (dismissed_) return fail_cancelled();
    life_.active = true;
  }
  has_extension_ = with_extension;
  auto launched = launch(std::move(command));
  if (!launched) end();
  return launched;
}

Result<> RpcSession::claim(const std::string& file, std::chrono::milliseconds patience) {
  auto claim = FileClaim::take(file, patience, CancelToken::none());
  if (!claim) return fail(ErrorKind::busy, "This session is open in another corvid");
  claim_.with([&](auto& held) { held = *std::move(claim); });
  return {};
}

Result<> RpcSession::launch(ProcessCommand command) {
  TRY(claim(place().file, std::chrono::seconds(2)));
  auto control = ControlListener::open();
  if (!control) return fail("start corvid control channel: {}", control.error().message);
  control_ = *std::move(control);
  const SessionPlace here = place();
  command.directory = here.cwd;
  await_search_path();
  Environment& environment = command.environment.emplace(current_environment());
  // The keys of model services are for the engine, the login to this server isn't: its shells would have it.
  environment.erase("NIMBO_WEB_PASSWORD");
  environment["CORVID_CONTROL_ADDR"] = control_->address();
  environment["CORVID_CONTROL_TOKEN"] = control_->token();
  const Trust trust = load_trust(paths(), here.cwd);
  if (trust.decided != true) environment["PATH"] = engine_search_path();
  environment["CORVID_PROJECT_TRUSTED"] = trust.trusted ? "1" : "0";
  auto child = JsonChild::start(
      command,
      {.on_start = [this] { identity_.with(std::mem_fn(&Identity::events))->begin_backend(event_room); },
       .on_message = [this](Json message, size_t size) { take_event(std::move(message), size); },
       .on_end = [this](const Result<int>& exit_code) { take_end(exit_code); },
       .on_error_line = [this](std::string_view line) { log_error_line(line); },
       .on_round = [this] { return events_.tell_in_time(); },
       .is_reply = is_response,
       .gone = gone,
       .on_long_line =
           [this] { log_warn(log_target, "nimbo rpc line limit exceeded", {{"session", place().id}}); },
       .max_depth = max_line_depth,
       .skips_bad_text = true,
       .grace = grace});
  if (!child)
    return fail("start nimbo rpc: {} (program {}, cwd {})", child.error().message, command.program, here.cwd);
  child_ = *std::move(child);
  started_ = true;
  if (dismissed_) child_->stop();  // whoever did it couldn't see the child yet
  return {};
}

void RpcSession::log_error_line(std::string_view line) const {
  if (!line.empty() && log_enabled(LogLevel::debug, log_target))
    log_debug(log_target, fmt::format("nimbo rpc stderr: {}", line), {{"session", place().id}});
}

void RpcSession::take_end(const Result<int>& exit_code) {
  events_.tell_all();
  if (exit_code)
    log_info(log_target, "the engine has ended", {{"session", place().id}, {"status", *exit_code}});
  // For watchers it is a run that failed, unless someone wanted the engine to end.
  if (!dismissed_ && busy()) {
    tell(JsonObject{{"type", "prompt_error"}, {"errorMessage", gone.message}});
    tell(JsonObject{{"type", "agent_settled"}, {"aborted", false}});
  }
  state_.with(std::mem_fn(&EngineState::end));
  tell(JsonObject{{"type", "session_shutdown"}});
  identity_.with(std::mem_fn(&Identity::events))->end_backend();
  end();
}

void RpcSession::end() {
  if (control_) control_->close();
  claim_.with([](auto& held) { held.reset(); });
  const std::lock_guard lock(life_mutex_);
  life_.active = false;
  life_.ended = true;
  life_changed_.notify_all();
}

void RpcSession::stop() {
  dismissed_ = true;
  if (started_) child_->stop();
}

void RpcSession::close() {
  stop();
  std::unique_lock lock(life_mutex_);
  life_changed_.wait(lock, [&] { return !life_.active; });
}

bool RpcSession::over() const {
  const std::lock_guard lock(life_mutex_);
  return life_.ended || dismissed_ || (started_ && child_->over());
}

// What it is asked.

Result<Json> RpcSession::request(Json command) {
  std::string question(string_member(command, "type").value_or(""));
  return ask(std::move(command), std::move(question), patience_);
}

Result<Json> RpcSession::prompt(const Json& command) {
  state_.with([&](EngineState& state) { state.abort_requested = false; });
  return request(command);
}

Result<Json> RpcSession::abort(const Json& command) {
  const auto until = std::chrono::steady_clock::now() + abort_patience;
  const auto run_over = state_.with([](EngineState& state) {
    state.abort_requested = true;
    return state.busy ? std::optional(state.run_over) : std::nullopt;
  });
  auto answer = ask(command, "abort", abort_patience);
  const bool deaf = !answer && answer.error().kind == ErrorKind::timed_out;
  if (!deaf && !(run_over && run_over->sleep_for(until - std::chrono::steady_clock::now()))) return answer;
  log_warn(log_target, "the engine doesn't end its run, and is ended itself", {{"session", place().id}});
  given_up_ = true;
  tell(JsonObject{{"type", "agent_settled"}, {"aborted", true}});
  child_->stop();
  return nullptr;
}

Result<Json> RpcSession::ask(Json command, std::string question, std::chrono::nanoseconds patience) {
  if (!string_member(command, "id")) command.get_object()["id"] = fmt::format("corvid-{}", next_request_++);
  if (!started_ || over()) return std::unexpected(deaf);
  auto answer = child_->request(command, patience, CancelToken::none(),
                                [&](const Json& response) { return take_response(question, response); });
  if (answer) return answer;
  switch (answer.error().kind) {
    case ErrorKind::timed_out:
      return fail(ErrorKind::timed_out, "nimbo RPC command timed out");
    case ErrorKind::exists:
      return fail("nimbo RPC process exited");
    default:
      return answer;
  }
}

Result<Json> RpcSession::ask_extension(const std::string& method, Json parameters) {
  if (!started_ || !has_extension_)
    return fail("corvid agent extension is required for {}; set CORVID_AGENT_EXTENSION", method);
  const ControlRequest asked = control_->begin_request(method);
  const Json message{{"id", asked.id()}, {"method", method}, {"params", std::move(parameters)}};
  TRY(ask({{"type", "prompt"}, {"message", "/corvid-host " + write_json(message)}}, "extension", patience_));
  return asked.wait(patience_, CancelToken::none());
}

Result<> RpcSession::send(const Json& line) {
  if (!started_ || over()) return std::unexpected(deaf);
  return child_->send(line);
}

// What it tells.

void RpcSession::take_event(Json event, size_t size) {
  if (given_up_ || is_response(event)) return;  // nobody waits for it any more
  identity_.with(std::mem_fn(&Identity::events))
      ->set_room(std::clamp(event_bytes / (size + 1), size_t{64}, event_room));
  events_.take(std::move(event), size);
}

void RpcSession::tell(Json event) {
  const auto events = identity_.with(std::mem_fn(&Identity::events));
  if (auto first = state_.with([&](EngineState& state) { return state.take_event(event); }))
    events->publish(SharedJson(*std::move(first)));
  events->publish(SharedJson(std::move(event)));
}

Result<Json> RpcSession::take_response(std::string_view question, const Json& response) {
  Json answer = TRY(read_response(response, "nimbo RPC command failed"));
  if (question == "prompt") {
    const bool handled = string_member(answer, "disposition") == "handled";
    state_.with([&](EngineState& state) {
      if (handled)
        state.questions.clear();
      else if (!state.busy)
        state.prompted_at = std::chrono::steady_clock::now();
    });
  }
  if (question == "get_state" && find_member(response, "data")) {
    follow(answer);
    state_.with([&](EngineState& state) { state.take_report(answer); });
  }
  return answer;
}

void RpcSession::follow(const Json& report) {
  const auto id = string_member(report, "sessionId");
  const auto file = string_member(report, "sessionFile");
  if (!id || !file) return;
  auto events = sessions_.events(std::string(*id));
  const std::string old_id = identity_.with([&](Identity& identity) {
    identity.place.file = *file;
    std::swap(identity.events, events);
    return std::exchange(identity.place.id, *id);
  });
  if (old_id == *id) return;
  // Whoever watches the old session sees that nothing works there any more.
  if (busy()) events->publish(SharedJson(Json{{"type", "prompt_done"}, {"aborted", true}}));
  events->publish(SharedJson(Json{{"type", "session_shutdown"}}));
  events->end_backend();
  identity_.with(std::mem_fn(&Identity::events))->begin_backend(event_room);
  (void)claim(std::string(*file), {});
  sessions_.move(old_id, std::string(*id));
}

Result<RpcSession::Moved> RpcSession::change_session(const std::function<Result<Json>()>& ask) {
  const auto go = [&]() -> Result<Moved> {
    Json answer = TRY(ask());
    const auto report = request({{"type", "get_state"}});
    if (!report && report.error().kind == ErrorKind::timed_out) return std::unexpected(report.error());
    return Moved{std::move(answer), place()};
  };
  Result<Moved> moved = fail(ErrorKind::busy, "The engine has other work in this session");
  (void)sessions_.hold_back(place().id, [&] {
    moved = go();
    // It may be there by now, or go later, and would take along what is meant for this session.
    if (!moved && moved.error().kind == ErrorKind::timed_out) stop();
  });
  return moved;
}

SessionPlace RpcSession::place() const {
  return identity_.with(std::mem_fn(&Identity::place));
}

Json RpcSession::state() const {
  return state_.with(std::mem_fn(&EngineState::value));
}

bool RpcSession::busy() const {
  return state_.with(std::mem_fn(&EngineState::busy));
}

bool RpcSession::has_waiting_messages() const {
  return state_.with(std::mem_fn(&EngineState::has_waiting_messages));
}

std::map<std::string, Json> RpcSession::questions() const {
  return state_.with([](const EngineState& state) { return state.questions; });
}

Json RpcSession::debug_info() const {
  const SessionPlace here = place();
  const auto uptime = std::chrono::steady_clock::now() - started_at_;
  return {{"sessionId", here.id},
          {"sessionFile", to_utf8(here.file)},
          {"cwd", to_utf8(here.cwd)},
          {"running", busy()},
          {"backend", "nimbo-rpc"},
          {"uptimeMs", std::chrono::duration_cast<std::chrono::milliseconds>(uptime).count()}};
}

bool RpcSession::close_question(const std::string& id) {
  if (!state_.with([&](EngineState& state) { return state.take_answer(id); })) return false;
  tell(JsonObject{{"type", "extension_ui_closed"}, {"id", id}});
  return true;
}

// Refreshes.

void RpcSession::refresh_state() {
  if (!request({{"type", "get_state"}})) return;
  // Only added to what is there: a run may have begun since the engine answered.
  std::string prompt = system_prompt();
  state_.with([&](EngineState& state) {
    if (state.value.is_object()) state.value.get_object()["systemPrompt"] = std::move(prompt);
  });
  refresh_context_usage();
}

std::string RpcSession::system_prompt() {
  if (const auto answer = ask_extension("get_system_prompt", JsonObject()))
    if (const auto text = string_member(*answer, "systemPrompt"); text && !text->empty())
      return std::string(*text);
  const SessionPlace here = place();
  const auto chosen = record().tools;
  return sessions_.tool_sources().system_prompt(paths(), here.cwd,
                                                chosen ? *chosen : load_default_tools(paths(), here.cwd));
}

void RpcSession::refresh_context_usage() {
  if (!started_ || !has_extension_ || refreshing_usage_.exchange(true)) return;
  const auto answer = ask_extension("get_context_usage", JsonObject());
  refreshing_usage_ = false;
  const Json* usage = answer ? find_member(*answer, "contextUsage") : nullptr;
  if (!usage) return;
  state_.with([&](EngineState& state) {
    if (state.value.is_object()) state.value.get_object()["contextUsage"] = *usage;
  });
}

}  // namespace corvid::server
