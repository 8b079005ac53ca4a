#include "server/state.h"

#include "core/agent/live_sessions.h"
#include "core/subagents/runtime.h"
#include "server/stream/hub.h"

namespace corvid::server {

AppState::AppState() = default;
AppState::~AppState() = default;

}  // namespace corvid::server
