// The server as a child process: where its program lies, its log, and what its lines tell.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"
#include "desktop/shell_host.h"
#include "desktop/texts.h"
#include "os/environment.h"

namespace corvid::desktop {

struct Listening {
  std::string address;
};
struct BindFailed {
  std::string address = "?";
  std::string reason = "other";
};
using ServerEvent = std::variant<Listening, BindFailed>;

/// What a line of the server's output tells us, such as "corvid: listening addr=127.0.0.1:30151".
std::optional<ServerEvent> parse_server_event_line(std::string_view line);

/// Both are called on the host's thread.
struct ServerListener {
  std::function<void(ServerEvent)> on_event;
  /// It has ended. Nothing more comes. Without an exit code when it was stopped.
  std::function<void(std::optional<int> exit_code)> on_end;
};

/// One run of the server. Destroying it before `on_end` has come waits for its end.
class RunningServer {
 public:
  virtual ~RunningServer() = default;
  /// Asks it to end and doesn't wait. After 5 seconds it is killed with all that it has started.
  virtual void stop() = 0;
};

/// Which page tells of it, and what that says.
struct StartFailure {
  ErrorPage page;
  std::string details;
};

class ServerLauncher {
 public:
  virtual ~ServerLauncher() = default;
  virtual Result<std::unique_ptr<RunningServer>, StartFailure> launch(ServerListener listener) = 0;
};

/// The program `corvid` in a folder, or a text that says where it was looked for.
Result<std::string> find_server_executable(const std::string& folder, Language language);

struct ServerCommand {
  Result<std::string> executable;
  uint16_t port;
  std::string log_path;
  Language language;
  std::optional<Environment> environment = {};  // nothing: ours
};

class ProcessLauncher final : public ServerLauncher {
 public:
  ProcessLauncher(ShellHost& host, ServerCommand command) : host_(host), command_(std::move(command)) {}
  /// Both its outputs go to the log. One that has grown large is first moved aside, to "corvid.log.1".
  Result<std::unique_ptr<RunningServer>, StartFailure> launch(ServerListener listener) override;

 private:
  ShellHost& host_;
  const ServerCommand command_;
};

/// `message`, and below it the last lines of the log, if there are any.
std::string read_log_tail(const std::string& log_path, Language language, std::string message);

}  // namespace corvid::desktop
