/*
 * Keeps a map from session id to running engine and starts, shares, replaces and ends those
 * engines. open is the way in: it looks for the session, or else finds its file, makes room
 * through add and runs start. The map is touched only under the lock of state_, while slow work
 * such as closing an engine is done outside it. Ending an engine therefore takes three steps:
 * stop, close, which waits, and forget, which frees its place in the map.
 */
#include "server/engine/pool.h"

#include "base/text.h"
#include "core/agent/session_records.h"
#include "harness/session/file.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid::server {
namespace {

ProcessCommand engine_command(const RpcPoolOptions& engine, const std::string& file,
                              const RpcSessionOptions& options) {
  ProcessCommand command{.program = engine.command.program, .arguments = engine.command.arguments};
  std::vector<std::string>& arguments = command.arguments;
  const auto add = [&](auto... texts) { (arguments.emplace_back(texts), ...); };
  add("--mode", "rpc", "--session", file);
  if (engine.agent_extension) add("--extension", *engine.agent_extension);
  // No list and an empty list differ: without one the engine gets no tool argument and
  // restore_tools may act later, while an empty one turns all tools off. Two names go as one
  // argument, such as "read,edit".
  if (!options.tool_names) return command;
  if (options.tool_names->empty())
    add("--no-tools");
  else
    add("--tools", join(*options.tool_names, ","));
  return command;
}

// What was chosen comes before the first prompt: nobody wants their question answered by another model.
Result<> apply_options(RpcSession& session, const RpcSessionOptions& options) {
  // One without the other is ignored.
  if (options.provider && options.model_id)
    TRY(session.request(
        {{"type", "set_model"}, {"provider", *options.provider}, {"modelId", *options.model_id}}));
  if (options.thinking_level)
    TRY(session.request({{"type", "set_thinking_level"}, {"level", *options.thinking_level}}));
  // Written last, so a refused model or thinking level leaves the recorded tools as they were.
  // restore_tools reads this record when a later engine starts without a choice.
  if (options.tool_names) TRY(record_tool_selection(session.place().file, options.tool_names));
  return {};
}

// The choice that an earlier engine was given. Without an extension the engine has its own tools.
void restore_tools(RpcSession& session) {
  if (const auto names = read_tool_selection(session.place().file))
    (void)session.ask_extension("set_tools", {{"toolNames", to_json(*names)}});
}

// Nobody needs it just now. Only the pool's own handle is left: whoever uses a session holds another.
bool can_go(const RpcPool::Session& session) {
  // Holds only under the pool's lock. The pool hands out its handles there, so a count of 1 can't
  // grow between this check and the stop that follows. While open starts an engine it has a handle
  // of its own, which keeps that engine from being chosen.
  return session.use_count() == 1 && !session->busy();
}

}  // namespace

RpcPoolOptions find_engine() {
  RpcPoolOptions options{.command = resolve_nimbo_command(), .agent_extension = resolve_agent_extension()};
  const auto limit = parse_unsigned(env_text("CORVID_NIMBO_RPC_MAX_SESSIONS").value_or(""));
  // Zero or text that doesn't parse leaves the default of 8.
  if (limit.value_or(0) > 0) options.limit = *limit;
  return options;
}

RpcPool::Session RpcPool::find(const std::string& id) const {
  const Session session = state_.with([&](const State& state) {
    const auto found = state.sessions.find(id);
    return found == state.sessions.end() ? nullptr : found->second;
  });
  // An engine that has ended may still be in the map until somebody forgets it; callers get null
  // for it.
  return session && !session->over() ? session : nullptr;
}

// The mark is set under the lock: who makes room looks at it there.
RpcPool::Session RpcPool::use(const std::string& id) {
  return state_.with([&](State& state) -> Session {
    const auto found = state.sessions.find(id);
    // Unlike find, this also returns sessions that are over: open and remove need them to finish
    // the closing.
    if (found == state.sessions.end()) return nullptr;
    found->second->touch();
    return found->second;
  });
}

Result<SessionPlace> RpcPool::locate(const std::string& id) const {
  const auto file = find_session_path(paths_.sessions_dir, id);
  if (!file) return fail(ErrorKind::not_found, "Session not found");
  const SessionHeader header = TRY(read_session_header(*file));
  const std::string locks = join_path(paths_.agent_dir, "corvid-subagent-locks");
  // The lock has the id from the file's header, as `id` may be a path.
  if (exists(join_path(locks, header.id + ".json")))
    return fail("Session {} is owned by a running subagent process", header.id);
  return SessionPlace{.id = header.id, .file = *file, .cwd = header.cwd};
}

Result<RpcPool::Session> RpcPool::open(const std::string& id, const RpcSessionOptions& options) {
  std::optional<SessionPlace> place;  // what was asked for may be a path
  // Each round starts from the map again, because other threads may have changed it. With an
  // unknown id the first round finds the file, the second looks under the real id and then starts
  // an engine. When add says that another thread was faster, the next round finds that thread's
  // session and waits for it.
  while (true) {
    const std::string& real_id = place ? place->id : id;
    if (const Session session = use(real_id)) {
      // The session may still be starting in another thread. If that fails, this caller cleans up
      // and tries with an engine of its own.
      if (!session->wait_until_settled()) {
        session->close();  // waits until the file is free
        forget(session);
      } else if (use(real_id) == session) {  // not so when its engine went elsewhere meanwhile
        return session;
      }
      continue;
    }
    if (!place) {
      place = TRY(locate(id));
      continue;
    }
    const auto session = std::make_shared<RpcSession>(
        *place, RpcSession::Surroundings{
                    .paths = paths_,
                    .events = [this](const std::string& id) { return agents_.events(id); },
                    .on_move = [this](const std::string& from, const std::string& to) { move(from, to); }});
    // From here on others can find the session, though its engine hasn't started; they wait for
    // settle below.
    if (!TRY(add(session))) continue;
    const auto started = start(session, options);
    if (!started) session->stop();  // before others get it
    // Needed after a failure too, or those waiting for this start would not go on.
    session->settle();
    if (started) return session;
    session->close();
    // Its place is freed only after close, so that the next engine for this id doesn't meet the
    // old one at the file.
    forget(session);
    return std::unexpected(started.error());
  }
}

// False when another has come first.
Result<bool> RpcPool::add(const Session& session) {
  const std::string id = session->place().id;
  // Goes round once for each engine that has to leave. Others may take the free place meanwhile,
  // so the limit, the id and `closed` are checked anew.
  while (true) {
    Session leaving;
    const Result<bool> added = state_.with([&](State& state) -> Result<bool> {
      if (state.closed) return fail("corvid is stopping");
      if (state.sessions.contains(id)) return false;
      if (state.sessions.size() < options_.limit) return state.sessions.emplace(id, session).second;
      for (const auto& [other_id, other] : state.sessions) {
        // One that has ended goes first, however recently it was used.
        if (other->over()) {
          leaving = other;
          break;
        }
        // Otherwise the longest idle goes: of two engines idle for 1 s and 5 s, the second. An
        // open question keeps an engine from being chosen.
        if (can_go(other) && other->questions().empty() &&
            (!leaving || leaving->idle_time() < other->idle_time()))
          leaving = other;
      }
      if (leaving) {
        leaving->stop();  // from here on nobody gets it
        // This value isn't used: with `leaving` set, the loop goes on below.
        return true;
      }
      return fail(
          "nimbo RPC session limit reached ({}); close idle sessions or raise CORVID_NIMBO_RPC_MAX_SESSIONS",
          options_.limit);
    });
    if (!leaving) return added;
    // Outside the lock, since it waits for the engine to end and others must be able to use the
    // pool.
    leaving->close();
    forget(leaving);
  }
}

Result<> RpcPool::start(const Session& session, const RpcSessionOptions& options) {
  const SessionPlace here = session->place();
  // Asked only now that others find the session here: whoever gives it to our own agent ends it here
  // afterwards.
  if (recorded_session_backend(here.file) != AgentBackendKind::rpc)
    return fail("Session {} has been given to another backend", here.id);
  TRY(session->start(engine_command(options_, here.file, options), options_.agent_extension.has_value()));
  TRY(apply_options(*session, options));
  // After the options, so that the state already shows the chosen model.
  session->refresh_state();
  // Tools that were chosen now went along on the command line.
  if (!options.tool_names) restore_tools(*session);
  // The two steps before don't report failure, so an engine that died during them is noticed here.
  if (session->over()) return fail("nimbo rpc process exited");
  return {};
}

// Called by the session whose engine has gone elsewhere.
void RpcPool::move(const std::string& old_id, const std::string& new_id) {
  const Session replaced = state_.with([&](State& state) -> Session {
    auto moved = state.sessions.extract(old_id);
    // The pool has forgotten this session already; it isn't put back.
    if (moved.empty()) return nullptr;
    // Puts the session under its new id and gets whoever was there, or null. When a's engine goes
    // to b, a's entry vanishes and the old b is replaced.
    return std::exchange(state.sessions[new_id], std::move(moved.mapped()));
  });
  // Two engines would write to one file. It may take a while, and the caller must go on reading.
  if (replaced) endings_.start("replaced engine", [replaced] { replaced->close(); });
}

// Only that very session: the id may belong to a new one already.
void RpcPool::forget(const Session& session) {
  state_.with([&](State& state) {
    // Compares handles, not ids, which also finds a session that has moved to another id since it
    // was opened.
    std::erase_if(state.sessions, [&](const auto& entry) { return entry.second == session; });
  });
}

std::vector<RpcPool::Session> RpcPool::all() const {
  return state_.with([](const State& state) {
    // Copies of the handles, so that the caller can close the sessions without holding the lock.
    // As long as the list lives, can_go is false for them.
    std::vector<Session> list;
    for (const auto& [id, session] : state.sessions) list.push_back(session);
    return list;
  });
}

std::vector<std::string> RpcPool::running_ids() const {
  return state_.with([](const State& state) {
    std::vector<std::string> ids;
    for (const auto& [id, session] : state.sessions)
      if (session->busy()) ids.push_back(id);
    return ids;
  });
}

std::vector<std::string> RpcPool::waiting_ids() const {
  return state_.with([](const State& state) {
    std::vector<std::string> ids;
    for (const auto& [id, session] : state.sessions)
      if (!session->questions().empty()) ids.push_back(id);
    return ids;
  });
}

JsonArray RpcPool::debug_info() const {
  return state_.with([](const State& state) {
    JsonArray list;
    for (const auto& [id, session] : state.sessions)
      if (!session->over()) list.push_back(session->debug_info());
    return list;
  });
}

void RpcPool::remove(const std::string& id) {
  // Looks in the map alone: a path is not resolved to its id here, and an unknown id does nothing.
  const Session session = use(id);
  if (!session) return;
  session->close();
  forget(session);
}

std::vector<std::string> RpcPool::remove_idle(std::chrono::nanoseconds limit) {
  std::vector<std::string> removed;
  // Zero or less turns the removal off instead of ending everything.
  if (limit <= std::chrono::nanoseconds::zero()) return removed;
  std::vector<Session> idle;
  state_.with([&](State& state) {
    for (const auto& [id, session] : state.sessions) {
      const bool ended = session->over();
      if (!ended && (!can_go(session) || session->idle_time() < limit)) continue;
      // Engines that ended by themselves are cleared away as well, but their ids are not returned.
      if (!ended) removed.push_back(id);
      // Under the lock, so nobody is given the session between the choice and its end. The waiting
      // comes after the loop.
      session->stop();
      idle.push_back(session);
    }
  });
  for (const Session& session : idle) {
    session->close();
    forget(session);
  }
  return removed;
}

void RpcPool::close() {
  // Comes before the list is made: add refuses from now on, so no engine can slip in after it.
  state_.with([](State& state) { state.closed = true; });
  const std::vector<Session> sessions = all();
  // All are told to stop before the first is waited for, so their endings overlap instead of
  // adding up.
  for (const Session& session : sessions) session->stop();
  for (const Session& session : sessions) session->close();
}

}  // namespace corvid::server
