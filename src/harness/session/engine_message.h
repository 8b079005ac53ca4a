// Messages as session files, commands and events hold them: told apart by `role`, where the records'
// own JSON has `kind`.
#pragma once

#include "ai/message.h"

namespace corvid {

/// Roles: "user", "assistant", "toolResult", "custom" and "bashExecution".
Result<AgentMessage> message_from_engine_json(const Json& json);
Json message_to_engine_json(const AgentMessage& message);

}  // namespace corvid
