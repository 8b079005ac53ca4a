#include "server/state.h"

#include "core/agent/live_sessions.h"
#include "core/subagents/runtime.h"
#include "server/stream/hub.h"

namespace corvid::server {

AppState::AppState() = default;
AppState::~AppState() = default;

std::chrono::milliseconds AppState::uptime() const {
  return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - started_at);
}

}  // namespace corvid::server
