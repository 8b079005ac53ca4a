#include "server/stream/kind.h"

#include "server/agent_commands.h"
#include "server/stream/agent_source.h"
#include "server/stream/file_source.h"
#include "server/stream/login_source.h"
#include "server/stream/terminal_source.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

std::optional<AgentAnswer> command_agent(AppState& state, const std::string& id, const Json& payload) {
  return handle_agent_command(state, id, payload);
}

constexpr ChannelKind kinds[] = {
    {.name = "agent",
     .resume = ResumeMode::seq,
     .first_ring = 524'288,
     .largest_ring = &RingBudgets::agent,
     .trimmed = 3,
     .return_time = 60s,
     .tells_gaps = false,
     .open = open_agent_source,
     .command = command_agent},
    {.name = "terminal",
     .resume = ResumeMode::offset,
     .first_ring = 1'048'576,
     .largest_ring = &RingBudgets::terminal,
     .trimmed = 1,
     .return_time = 60s,
     .tells_gaps = true,
     .largest_backlog = 262'144,
     .open = open_terminal_source,
     .command = command_terminal,
     .commands_wait = false},
    {.name = "file",
     .resume = ResumeMode::version,
     .first_ring = 65'536,
     .largest_ring = &RingBudgets::file,
     .trimmed = 2,
     .return_time = 0s,
     .tells_gaps = true,
     .open = open_file_source,
     .command = nullptr},
    {.name = "auth",
     .resume = ResumeMode::all,
     .first_ring = 65'536,
     .largest_ring = &RingBudgets::auth,
     .trimmed = 0,
     .return_time = 600s,
     .tells_gaps = false,
     .open = open_login_source,
     .command = nullptr},
};

}  // namespace

const std::span<const ChannelKind> channel_kinds = kinds;

}  // namespace corvid::server
