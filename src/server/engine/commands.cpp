/*
 * Carries out the commands of a session whose engine is another process. run_engine_command picks
 * a handler by the command's `type`, and the handler passes the command on or asks the extension,
 * then has the session's state read again where the command may have changed it. Commands that
 * take the engine to another session run inside change_session, whose result holds both the answer
 * and the new place. fork_at_rest uses the same way but refuses while there is work.
 */
#include "server/engine/commands.h"

#include <algorithm>

#include "core/agent/session_records.h"
#include "core/settings/json_file.h"
#include "core/settings/tools.h"
#include "harness/error.h"

namespace corvid::server {
namespace {

using Answer = Result<Json>;

Answer forward(RpcSession& session, const Json& command) {
  return session.request(command);
}

Answer abort_run(RpcSession& session, const Json& command) {
  return session.abort(command);
}

// The answer is the prompt's own, whatever becomes of the second request.
Answer prompt(RpcSession& session, const Json& command) {
  Json data = TRY(session.prompt(command));
  // It was a command of an extension, which may have taken the engine to another session.
  if (string_member(data, "disposition") == "handled") (void)session.request({{"type", "get_state"}});
  return data;
}

// The command itself isn't passed on: the session refreshes its state and answers with that.
Answer get_state(RpcSession& session, const Json& /*command*/) {
  session.refresh_state();
  return session.state();
}

// Changes what the engine reports of itself.
Answer change_setting(RpcSession& session, const Json& command) {
  // When the change fails, its error goes back and nothing is read again. When only the reading
  // fails, the change still counts as done.
  Json data = TRY(session.request(command));
  (void)session.request({{"type", "get_state"}});
  session.refresh_context_usage();
  return data;
}

Answer get_tools(RpcSession& session, const Json& /*command*/) {
  return session.ask_extension("get_tools", JsonObject());
}

Answer set_tools(RpcSession& session, const Json& command) {
  // Nothing when the command names none, and the usual ones are wanted.
  const auto chosen = text_elements(find_member(command, "toolNames"));
  const auto names = chosen ? *chosen : load_default_tools(session.paths(), session.place().cwd);
  // The engine comes first, so a selection that it refuses isn't recorded. The record gets
  // `chosen` and not `names`: without a choice the defaults are used but not written down as if
  // somebody had picked them.
  Json data = TRY(session.ask_extension("set_tools", {{"toolNames", to_json(names)}}));
  (void)record_tool_selection(session.place().file, chosen);
  session.refresh_state();
  return data;
}

Answer navigate_tree(RpcSession& session, const Json& command) {
  if (session.busy()) return busy_tree_error();
  return session.ask_extension("navigate_tree", command);
}

Answer reload(RpcSession& session, const Json& /*command*/) {
  Json data = TRY(session.ask_extension("reload", JsonObject()));
  session.refresh_state();
  return data;
}

Answer abort_compaction(RpcSession& session, const Json& /*command*/) {
  return session.ask_extension("abort_compaction", JsonObject());
}

Answer answer_question(RpcSession& session, const Json& command) {
  const auto id = string_member(command, "id");
  // When close_question returns false the command isn't sent, and the caller gets null as after a
  // success. A command without an id is sent in any case.
  if (id && !session.close_question(std::string(*id))) return nullptr;
  TRY(session.send(command));
  return nullptr;
}

Answer change_session(RpcSession& session, const Json& command) {
  return TRY(session.change_session([&] { return session.request(command); })).answer;
}

// Only an object can take the new member; any other answer, such as null, goes back unchanged.
Answer add_new_id(RpcSession::Moved moved) {
  if (moved.answer.is_object()) moved.answer.get_object()["newSessionId"] = moved.place.id;
  return std::move(moved.answer);
}

Answer fork(RpcSession& session, const Json& command) {
  auto moved = TRY(session.change_session([&] { return session.request(command); }));
  return add_new_id(std::move(moved));
}

// Like fork, but the extension is asked in place of the engine's own command.
Answer fork_branch(RpcSession& session, const Json& command) {
  auto moved = TRY(session.change_session([&] { return session.ask_extension("fork_branch", command); }));
  return add_new_id(std::move(moved));
}

struct EngineCommand {
  std::string_view name;
  Answer (*run)(RpcSession& session, const Json& command);
};
// One handler can serve several names because it passes on the whole command, `type` included.
// clone, new_session and switch_session answer without "newSessionId", unlike the two forks.
constexpr EngineCommand commands[] = {
    {"prompt", prompt},
    {"abort", abort_run},
    {"get_state", get_state},
    {"reload", reload},
    {"set_model", change_setting},
    {"set_thinking_level", change_setting},
    {"get_tools", get_tools},
    {"set_tools", set_tools},
    {"navigate_tree", navigate_tree},
    {"abort_compaction", abort_compaction},
    {"extension_ui_response", answer_question},
    {"fork", fork},
    {"fork_branch", fork_branch},
    {"clone", change_session},
    {"new_session", change_session},
    {"switch_session", change_session},
};

}  // namespace

Result<Json> run_engine_command(RpcSession& session, const Json& command) {
  // The engine would never answer it.
  if (!command.is_object()) return fail("unknown command: ");
  // A missing type becomes "", which is no name in the table, so such an object is forwarded like
  // one of an unknown type.
  const auto row =
      std::ranges::find(commands, string_member(command, "type").value_or(""), &EngineCommand::name);
  return (row == std::end(commands) ? forward : row->run)(session, command);
}

Result<SessionPlace> fork_at_rest(RpcSession& session, const std::string& entry_id) {
  // An empty id means the whole conversation, so it becomes "clone" and never a fork without an
  // entry.
  const Json command =
      entry_id.empty() ? Json{{"type", "clone"}} : Json{{"type", "fork"}, {"entryId", entry_id}};
  const auto moved = TRY(session.change_session([&]() -> Answer {
    // Checked inside the callback, at the moment of the change, since work could begin between an
    // earlier check and the request. Messages that still wait count as work too.
    if (session.busy() || session.has_waiting_messages())
      return fail(ErrorKind::busy, "The engine is at work in this session");
    return session.request(command);
  }));
  return moved.place;
}

}  // namespace corvid::server
