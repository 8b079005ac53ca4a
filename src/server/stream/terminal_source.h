// What pages see of a terminal, and what they do to it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/record.h"
#include "core/terminals/registry.h"

namespace corvid::server {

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

}  // namespace corvid::server
