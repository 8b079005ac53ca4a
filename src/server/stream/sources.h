// What a channel's name stands for. To add a kind of channel, add its row in sources.cpp.
#pragma once

#include <memory>
#include <string>

#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {

/// The channel of that name, which is made if need be: an agent is woken for it. `returns`: the client has
/// followed it before.
Result<StreamHub::SharedChannel, SubscribeError> open_channel(AppState& state, const std::string& name,
                                                              bool returns);

}  // namespace corvid::server
