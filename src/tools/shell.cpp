/*
 * Runs one command in bash and gives back its exit code and output, or the reason why there is
 * none. run_shell_command() first checks the token, timeout, shell and folder, so that a bad
 * request fails before a process starts. It then sets up the output, puts a very long command into
 * a temporary file, and waits for the child. What ends the wait early becomes an ExecError.
 */
#include "tools/shell.h"

#include <cmath>
#include <cstdlib>

#include "base/ids.h"
#include "base/text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/remote_disks.h"
#include "os/search_path.h"
#include "tools/tail_buffer.h"

namespace corvid {
namespace {

constexpr double longest_timeout = 2147483.647;  // seconds

std::unexpected<ExecError> fail_exec(ExecErrorKind kind, std::string message) {
  return std::unexpected(ExecError{kind, std::move(message)});
}

ExecError why_it_stopped(const Error& error, const ShellCommandOptions& options) {
  switch (error.kind) {
    case ErrorKind::cancelled:
      return {ExecErrorKind::aborted, "command aborted"};
    case ErrorKind::timed_out:
      // Reads the timeout without a check, as the child gets one only when the option is set.
      // Rounded down: 1.9 shows as "1s".
      return {ExecErrorKind::timeout,
              fmt::format("command timed out after {:.0f}s", std::floor(*options.timeout_seconds))};
    case ErrorKind::busy:
      return {ExecErrorKind::unstoppable, error.message};
    default:
      return {ExecErrorKind::spawn_error, "child wait failed: " + error.message};
  }
}

// The system takes no longer argument. Such a command lies in a file as long as it runs.
constexpr size_t longest_argument = 128 * 1024 - 1;

// Owns a file and removes it at the end. A move empties the path of the old object, so that only
// one of the two removes the file.
struct CommandFile {
  std::string path;

  static Result<CommandFile> write(const std::string& command) {
    // Made before the file is written, so that its destructor also cleans up when writing fails
    // halfway.
    CommandFile file{join_path(temporary_directory(), "corvid-command-" + random_hex(32))};
    TRY(write_new_file_synced(file.path, command, secret_mode));
    return file;
  }
  explicit CommandFile(std::string path) : path(std::move(path)) {}
  CommandFile(CommandFile&& other) noexcept : path(std::exchange(other.path, {})) {}
  ~CommandFile() {
    if (!path.empty()) (void)remove_file(path);
  }
};

Environment command_environment(const ShellCommandOptions& options) {
  Environment environment = options.env;
  if (options.inherit_env) environment.merge(inherited_shell_env());
  return environment;
}

}  // namespace

std::string ExecError::text() const {
  // Indexed by the value of the kind, so the order must stay that of ExecErrorKind.
  static constexpr std::string_view names[] = {"aborted", "timeout", "shell_unavailable", "spawn_error",
                                               "unstoppable"};
  return fmt::format("{}: {}", names[static_cast<size_t>(kind)], message);
}

Result<> check_shell_timeout(double seconds) {
  // isfinite() has to be asked as well, because a NaN is not <= 0 and would pass.
  if (!std::isfinite(seconds) || seconds <= 0)
    return fail("Invalid timeout: must be a finite number of seconds");
  if (seconds > longest_timeout) return fail("Invalid timeout: maximum is {} seconds", longest_timeout);
  return {};
}

// An explicit choice is final: if the given path, or a variable that is set, doesn't name a file,
// the search fails instead of quietly taking another bash. Only when nothing was chosen does it go
// on to the search path and then to the two usual places.
Result<std::string, ExecError> find_bash(const std::optional<std::string>& shell_path) {
  if (shell_path) {
    if (is_file(*shell_path)) return *shell_path;
    return fail_exec(ExecErrorKind::shell_unavailable, "Custom shell path not found: " + *shell_path);
  }
  for (const char* name : {"CORVID_BASH", "NIMBO_DESKTOP_BASH"}) {
    const char* path = std::getenv(name);
    if (!path) continue;
    if (is_file(path)) return path;
    return fail_exec(ExecErrorKind::shell_unavailable,
                     fmt::format("{} points to '{}', which is not an executable file", name, path));
  }
  if (const auto found = find_in_path("bash")) return *found;
  for (const char* path : {"/bin/bash", "/usr/bin/bash"})
    if (is_file(path)) return path;
  return fail_exec(ExecErrorKind::shell_unavailable, "bash not found. Install bash, or set CORVID_BASH.");
}

Result<ShellCommandOutput, ExecError> run_shell_command(const std::string& command,
                                                        const ShellCommandOptions& options,
                                                        const CancelToken& cancel) {
  if (cancel.cancelled()) return fail_exec(ExecErrorKind::aborted, "command aborted");
  ChildOptions child_options{
      .on_output = options.on_stdout, .on_errors = options.on_stderr, .on_round = options.on_round};
  if (options.timeout_seconds) {
    // Must come before the conversion below: only a finite number in range gives nanoseconds that
    // fit into 64 bits. The longest timeout makes about 2.1e15.
    if (const auto valid = check_shell_timeout(*options.timeout_seconds); !valid)
      return fail_exec(ExecErrorKind::timeout, valid.error().message);
    child_options.timeout = std::chrono::nanoseconds(std::llround(*options.timeout_seconds * 1e9));
  }
  const std::string bash = TRY(find_bash(options.shell_path));
  // A failure counts as an abort if the token was cancelled meanwhile, otherwise as a failed
  // start.
  if (const auto disk = expect_disk_to_answer(options.directory, cancel); !disk)
    return fail_exec(cancel.cancelled() ? ExecErrorKind::aborted : ExecErrorKind::spawn_error,
                     disk.error().message);
  if (!exists(options.directory))
    return fail_exec(ExecErrorKind::spawn_error, "Working directory does not exist: " + options.directory);

  await_search_path(cancel);
  // Filled only for a stream without a callback of the caller; for the others the result holds an
  // empty text. The callbacks refer to these buffers, which are declared before the child and so
  // outlive it.
  TailBuffer output, errors;
  if (!child_options.on_output) child_options.on_output = [&](std::string_view text) { output.add(text); };
  if (!child_options.on_errors) child_options.on_errors = [&](std::string_view text) { errors.add(text); };
  child_options.left_running = LeftRunning::kept;
  // Startup files stay out, so they can't change what a command does. "--" ends the options, so
  // that a command beginning with "-" isn't taken for one. The command must stay last, since it is
  // replaced below if it is too long.
  std::vector<std::string> arguments{"--noprofile", "--norc", "-c", "--", command};
  // Declared before the child, so that the file is removed only after the child object is gone.
  std::optional<CommandFile> file;
  // 131071 bytes still go as an argument, 131072 go into the file.
  if (command.size() > longest_argument) {
    auto written = CommandFile::write(command);
    if (!written) return fail_exec(ExecErrorKind::spawn_error, written.error().message);
    file.emplace(*std::move(written));
    // bash reads the file and runs its text. The double quotes keep that text in one piece, and
    // the path is escaped because it stands in single quotes.
    arguments.back() = fmt::format("eval \"$(< '{}')\"", replace_all(file->path, "'", R"('\'')"));
  }
  auto child = ChildProcess::start({.program = bash,
                                    .arguments = std::move(arguments),
                                    .directory = options.directory,
                                    .environment = command_environment(options)},
                                   std::move(child_options));
  if (!child) return fail_exec(ExecErrorKind::spawn_error, "failed to spawn shell: " + child.error().message);
  const Result<int> exit_code = child->wait(cancel);
  // Only a wait that failed is an error. A command that ends with a code other than 0 is a normal
  // result, and the caller has to look at the code.
  if (!exit_code) return std::unexpected(why_it_stopped(exit_code.error(), options));
  return ShellCommandOutput{*exit_code, to_utf8(output.text()), to_utf8(errors.text()),
                            output.cut() || errors.cut()};
}

}  // namespace corvid
