// Which shell a terminal starts, and what it gets to know.
#pragma once

#include <string>

#include "os/process.h"

namespace corvid {

/// CORVID_TERMINAL_SHELL, whatever it names, or else the person's own shell.
std::string choose_terminal_shell();

/// Starts that shell in a folder, as a terminal window would.
ProcessCommand terminal_shell_command(const std::string& folder);

}  // namespace corvid
