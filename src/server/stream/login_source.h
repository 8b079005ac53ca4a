// Sign-ins to providers that a page follows over the stream socket: "auth:anthropic".
#pragma once

#include "core/sign_in/sign_in.h"
#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {

/// What a sign-in needs of this program.
SignInContext sign_in_context(AppState& state);

/// Begins the sign-in of that provider.
OpenedSource open_login_source(AppState& state, const std::string& provider);

}  // namespace corvid::server
