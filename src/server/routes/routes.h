// The paths of the HTTP API, one table for each family. To add a route, add a row to the table in
// the family's own file: method, path and handler. A new family's table is listed here and in
// all_routes.
#pragma once

#include <span>
#include <string_view>

#include "http/message.h"
#include "server/responses.h"
#include "server/state.h"

namespace corvid::server {

/// A handler that never waits may run where the request was read, without a thread of its own.
enum class Waits : uint8_t { maybe, never };

struct Route {
  std::string_view method;
  /// "{id}" stands for one segment, "{*path}" for all that follow; see Request::parameters.
  std::string_view path;
  http::Response (*handle)(AppState& state, http::Request& request);
  Waits waits = Waits::maybe;
};

/// The project that is asked about.
struct ProjectQuery {
  std::optional<std::string> cwd;
  static const FieldList fields;
};

/// What something shall be called.
struct NameBody {
  std::string name;
  static const FieldList fields;
};

// clang-format off
extern const std::span<const Route>
    agent_routes, app_routes, desktop_routes, files_routes, folders_routes, git_routes, health_routes,
    mcp_routes, models_routes, plugins_routes, provider_login_routes, sessions_routes, settings_routes,
    skills_routes, stream_routes, subagents_routes, terminal_routes, web_auth_routes, worktrees_routes;
// clang-format on

/// All of the above.
std::vector<Route> all_routes();

}  // namespace corvid::server
