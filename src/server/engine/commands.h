// The commands of an agent session as the external engine understands them: rows of a table, as those of
// core/agent/commands.h. What has no row goes to the engine as it is.
#pragma once

#include "server/engine/rpc_session.h"

namespace corvid::server {

/// Does what the command's `type` says, and answers its data.
Result<Json> run_engine_command(RpcSession& session, const Json& command);

}  // namespace corvid::server
