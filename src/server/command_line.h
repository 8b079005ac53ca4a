// The command line of `corvid`, with the environment variables that stand in for its options.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

namespace corvid::server {

struct Cli {
  uint16_t port = 30151;
  std::string hostname = "127.0.0.1";
  bool open = false;
  std::optional<std::string> ui_dir;
  bool exit_on_stdin_eof = false;
  std::optional<std::string> agent_dir;
  std::optional<std::string> password;  // from the environment alone, where it doesn't stay
};

/// The options; or, when help or the version was asked for or an option is wrong, the exit status
/// after the answer has been printed.
std::variant<Cli, int> parse_cli_options(int argument_count, const char* const* arguments);

}  // namespace corvid::server
