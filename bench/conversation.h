// Conversations to measure with.
#pragma once

#include <string>

#include "harness/session/storage.h"

namespace corvid::bench {

ProvisionedEntry message_entry(std::string id, AgentMessage message);

/// The lines of a session file, some more bytes than `size`: turns of an agent at work, each a question, a
/// reply with a tool call and its result; now and then an image.
std::string conversation(size_t size);

/// How long the JSON library alone needs for these lines, in milliseconds.
double parse_lines(const std::string& lines);

}  // namespace corvid::bench
