// Keeps one server running and shows in the windows how it is.
//
// Each start and each stop moves the generation on. What belongs to one start, such as a late answer, carries
// its generation and does nothing once that has passed.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "desktop/console_windows.h"
#include "desktop/health.h"
#include "desktop/server_process.h"
#include "desktop/shell_host.h"
#include "desktop/splash.h"
#include "desktop/texts.h"

namespace corvid::desktop {

struct SupervisorTools {
  ShellHost& host;
  Clock& clock;
  ServerLauncher& launcher;
  ServerQuestions& questions;
  Language language;
  std::string log_path;
  /// Somebody wants to close the console while the server runs.
  std::function<void()> ask_to_quit;
};

class Supervisor {
 public:
  explicit Supervisor(SupervisorTools tools);

  void start();
  /// Starts afresh, with all restarts before it again.
  void retry();
  /// The windows vanish at once. The program ends when the server has.
  void quit();
  /// Brings up the console, or the first page while there is none. False when the program is ending.
  bool show_console();

 private:
  enum class Phase : uint8_t { starting, running, failed };

  void launch();
  void stop_server();

  void handle_event(const ServerEvent& event);
  void handle_end(uint64_t generation, std::optional<int> exit_code);
  void handle_crash(std::optional<int> exit_code);
  void ask_for_health();
  void handle_health(const HealthOutcome& outcome);
  void handle_ready(uint64_t files);
  void give_up_waiting();

  void open_console();
  void handle_console_loaded();
  bool may_close_console();
  void handle_splash_closed();

  void show_error(ErrorPage page, const std::string& details);
  std::string with_log_path(const std::string& text) const;
  /// Runs a step later, unless the generation has moved on.
  void later(std::chrono::nanoseconds delay, std::function<void()> step);

  const SupervisorTools tools_;
  Splash splash_;
  ConsoleWindows consoles_;

  Phase phase_ = Phase::starting;
  uint64_t generation_ = 0;
  int restarts_ = 0;
  bool quitting_ = false;
  bool start_when_ended_ = false;
  std::string address_;
  Clock::Time started_at_;
  uint64_t console_ = 0;                                        // counts the main windows
  uint64_t loaded_console_ = 0;                                 // the last whose page has loaded
  bool console_seen_ = false;                                   // since the start
  std::map<uint64_t, std::unique_ptr<RunningServer>> servers_;  // by generation, those that are ending too
};

}  // namespace corvid::desktop
