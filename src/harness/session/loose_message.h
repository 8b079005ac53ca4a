// Messages of other programs with members that are missing, wrong or in another form.
#pragma once

#include <optional>

#include "ai/message.h"

namespace corvid {

/// What can be read of a user's, a model's or a tool's message in a session file; the rest counts as
/// absent. Nothing for other roles, and where nothing was said that can be read.
std::optional<AgentMessage> read_message_loosely(const Json& json);

}  // namespace corvid
