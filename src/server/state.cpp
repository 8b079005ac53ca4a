#include "server/state.h"

#include "core/agent/registry.h"
#include "server/engine/pool.h"
#include "server/stream/hub.h"

namespace corvid::server {

AppState::AppState() = default;
AppState::~AppState() = default;

}  // namespace corvid::server
