// The routes of agent sessions that have files of their own.
#pragma once

#include "server/routes/routes.h"

namespace corvid::server {

http::Response open_agent_events(AppState& state, http::Request& request);
http::Response get_agent_debug(AppState& state, http::Request& request);
http::Response get_bash_output(AppState& state, http::Request& request);

}  // namespace corvid::server
