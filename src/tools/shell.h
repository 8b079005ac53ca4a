// Shell commands, run to their end.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/result.h"
#include "os/environment.h"

namespace corvid {

enum class ExecErrorKind : uint8_t {
  aborted,
  timeout,
  shell_unavailable,
  spawn_error,
  unstoppable,  // it should have ended, but can't be
};

struct ExecError {
  ExecErrorKind kind;
  std::string message;

  /// "shell_unavailable: bash not found. ..."
  std::string text() const;
};

struct ShellCommandOptions {
  std::string directory;
  std::optional<double> timeout_seconds;
  std::optional<std::string> shell_path;  // a bash to take instead of looking for one
  Environment env;                        // on top of what the command inherits
  bool inherit_env = true;                // but for credentials and our own settings

  /// Get the output as it comes, in the calling thread. Each piece holds whole characters, but need
  /// not be UTF-8.
  std::function<void(std::string_view)> on_stdout, on_stderr;
  /// See ChildOptions.
  std::function<std::chrono::steady_clock::time_point()> on_round;
};

struct ShellCommandOutput {
  int exit_code = 0;  // 128 + n after signal n
  // For streams without a function, their last 102,400 bytes.
  std::string output;
  std::string errors;
  bool truncated = false;  // there was more
};

/// Runs a command with bash. Its input is empty. Whatever it leaves running in the background goes on,
/// but a time-out and the token end all that it started.
Result<ShellCommandOutput, ExecError> run_shell_command(const std::string& command,
                                                        const ShellCommandOptions& options,
                                                        const CancelToken& cancel);

/// Says what is wrong with a time-out.
Result<> check_shell_timeout(double seconds);

/// The configured bash, else that of CORVID_BASH or NIMBO_DESKTOP_BASH, else the system's.
Result<std::string, ExecError> find_bash(const std::optional<std::string>& shell_path);

}  // namespace corvid
