// The commands of an agent session as the external engine understands them: rows of a table, as those of
// core/agent/commands.h. What has no row goes to the engine as it is.
#pragma once

#include "server/engine/rpc_session.h"

namespace corvid::server {

/// Does what the command's `type` says, and answers its data.
Result<Json> run_engine_command(RpcSession& session, const Json& command);

/// Has the engine go on in a copy of the conversation up to that entry, or of all of it if none is named.
/// Answers where that is, though its file may come later. Kind busy: it is at work, and stays.
Result<SessionPlace> fork_at_rest(RpcSession& session, const std::string& entry_id);

}  // namespace corvid::server
