// Terminals of the console: shells that run in the server, whoever watches them.
#include "base/log.h"
#include "base/text.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/responses.h"
#include "server/routes/routes.h"
#include "server/stream/event_stream.h"
#include "server/stream/terminal_source.h"

namespace corvid::server {
namespace {

constexpr const char* log_target = "corvid::routes::terminal";

struct CreateTerminalBody {
  std::optional<std::string> id;
  std::string cwd;
  std::optional<uint16_t> cols;
  std::optional<uint16_t> rows;
  static const FieldList fields;
};
constexpr Field create_terminal_fields[]{
    field<&CreateTerminalBody::id>("id"), field<&CreateTerminalBody::cwd>("cwd"),
    field<&CreateTerminalBody::cols>("cols"), field<&CreateTerminalBody::rows>("rows")};
constexpr FieldList CreateTerminalBody::fields = create_terminal_fields;

bool is_terminal_id(std::string_view id) {
  return id.size() == 32 && std::ranges::all_of(id, [](unsigned char c) { return std::isxdigit(c) != 0; });
}

/// With "?shell" it also names the shell, which others may follow under the same id.
http::Response describe(const AppState& state, const http::Request& request, JsonObject terminal,
                        const std::string& id) {
  const auto found = request.query == "shell" ? state.terminals.find(id) : nullptr;
  if (found) terminal["shell"] = found->shell();
  return json_response(std::move(terminal));
}

http::Response create_terminal(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<CreateTerminalBody>(request));
  if (body.id && !is_terminal_id(*body.id)) return json_error_response(400, "Invalid terminal id");
  if (!is_folder(body.cwd)) return json_error_response(400, "cwd must be a directory");
  if (!path_within_allowed_roots(state.workspace_roots, body.cwd)) return access_denied();
  const TerminalSize usual;
  const TerminalSize size{.columns = body.cols.value_or(usual.columns),
                          .rows = body.rows.value_or(usual.rows)};
  const auto id = state.terminals.open(body.cwd, size, body.id);
  if (!id) {
    log_warn(log_target, "terminal could not start",
             {{"cwd", to_utf8(body.cwd)}, {"error", id.error().message}});
    return internal_error_response(id.error());
  }
  log_debug(log_target, "terminal started", {{"terminal", *id}, {"cwd", to_utf8(body.cwd)}});
  return describe(state, request, {{"id", *id}}, *id);
}

http::Response get_terminal(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  const auto terminal = state.terminals.find(id);
  if (!terminal) return json_error_response(404, "Terminal expired or closed");
  return describe(state, request, {{"id", id}, {"cwd", to_utf8(terminal->folder())}}, id);
}

http::Response delete_terminal(AppState& state, http::Request& request) {
  state.terminals.close(request.parameters[0]);
  return json_response(Json{{"success", true}});
}

http::Response post_terminal_command(AppState& state, http::Request& request) {
  const auto command = TRY_OR_ANSWER(http::read_body<TerminalCommand>(request));
  const auto done = run_terminal_command(state.terminals, request.parameters[0], command);
  if (!done)
    return json_error_response(done.error().kind == ErrorKind::invalid ? 400 : 404, done.error().message);
  return json_response(Json{{"success", true}});
}

http::Response open_terminal_events(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<FollowerQuery>(request));
  const std::string& id = request.parameters[0];
  auto terminal = state.terminals.find(id);
  if (!terminal) return json_error_response(404, "Terminal not found");
  return stream_source(state, request, follow_terminal(std::move(terminal)),
                       {.kind = EventStreamKind::terminal, .target = id, .holder = query.holder});
}

constexpr Route rows[] = {
    {"POST", "/api/terminal", create_terminal},
    {"GET", "/api/terminal/{id}", get_terminal},
    {"POST", "/api/terminal/{id}", post_terminal_command},
    {"DELETE", "/api/terminal/{id}", delete_terminal},
    {"GET", "/api/terminal/{id}/events", open_terminal_events},
};

}  // namespace

const std::span<const Route> terminal_routes = rows;

}  // namespace corvid::server
