// Sign-ins to providers as sources of events, for channels such as "auth:anthropic" and for event streams.
#pragma once

#include "core/sign_in/sign_in.h"
#include "server/state.h"
#include "server/stream/kind.h"

namespace corvid::server {

/// The sign-in of that provider, which begins when the source runs.
Result<std::unique_ptr<EventSource>, SignInRefusal> new_login_source(AppState& state,
                                                                     const std::string& provider);
OpenedSource open_login_source(AppState& state, const std::string& provider);

}  // namespace corvid::server
