// A fresh agent directory and the app over it, asked without sockets.
#pragma once

#include <gmock/gmock.h>

#include "core/agent/live_sessions.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "server/app.h"

namespace corvid::server {

class RoutesTest : public testing::Test {
 protected:
  RoutesTest() {
    state.paths = resolve_agent_paths(folder / "agent", {}).value();
    state.sessions = std::make_unique<LiveSessions>(state.paths, state.workspace_roots, EngineWorkers());
  }

  /// The status and the body, as in "200 {}".
  std::string ask(std::string method, std::string path, std::string body = "", std::string query = "") const {
    http::Request request{.method = std::move(method),
                          .path = "/api/" + std::move(path),
                          .query = std::move(query),
                          .headers = {{"Content-Type", "application/json"}},
                          .body = std::move(body)};
    const http::Response response = app.handle(request);
    return fmt::format("{} {}", response.status, std::get<std::string>(response.body));
  }

  const TemporaryFolder folder;
  AppState state;
  const App app{state};
};

}  // namespace corvid::server
