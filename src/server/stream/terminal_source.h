// What pages see of a terminal, and what they do to it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/record.h"
#include "server/state.h"
#include "server/stream/kind.h"

namespace corvid::server {

/// Begins with what is kept of the output, in one event that says `reset`. Goes on with output as it comes,
/// and ends with the shell.
OpenedSource open_terminal_source(AppState& state, const std::string& id);

/// The same for a client that follows it alone: nothing says `reset`, and `closed` is told too. Whoever reads
/// so slowly that something is missing has to begin anew.
std::unique_ptr<EventSource> follow_terminal(TerminalRegistry::SharedTerminal terminal);

/// Keys or a new size.
struct TerminalCommand {
  std::string type;                 // "input" or "resize"
  std::optional<std::string> data;  // what is typed
  std::optional<uint16_t> cols;
  std::optional<uint16_t> rows;
  static const FieldList fields;
};

/// Never waits for the program that runs there. Kind invalid: there is no such command.
Result<> run_terminal_command(const TerminalRegistry& terminals, const std::string& id,
                              const TerminalCommand& command);

/// The same for pages on the stream socket. They hear something only of input that names its `page` and its
/// `number` there (`Terminal::write_once`): how many such inputs were `taken`, with 503 when this one isn't
/// among them, or 404 where the shell has ended. It also brings the size in which that page shows the
/// terminal, and tells whose `browser` it is and whether it `isAnswer` to a program.
std::optional<AgentAnswer> command_terminal(AppState& state, const std::string& id, const Json& payload);

}  // namespace corvid::server
