// The services of the server in the order in which they start, are swept when idle, and stop.
#pragma once

#include <chrono>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvid::server {

struct AppState;
struct Cli;

/// Runs before anything is served; an error ends the start.
using StartStep = Result<> (*)(AppState& state, const Cli& cli);
extern const std::span<const StartStep> start_steps;

/// Closes sessions that nobody has used for `timeout`, and answers their ids.
using IdleSweep = std::vector<std::string> (*)(AppState& state, std::chrono::milliseconds timeout);
extern const std::span<const IdleSweep> idle_sweeps;

/// Runs when nothing new is accepted any more, and before answers under way are waited for: whatever
/// would keep them waiting ends here. Must not wait long.
using ShutdownStep = void (*)(AppState& state);
extern const std::span<const ShutdownStep> shutdown_steps;

}  // namespace corvid::server
