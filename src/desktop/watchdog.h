// Replaces the console's main window when its page has stopped living in front of somebody.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "desktop/health.h"
#include "desktop/shell_host.h"

namespace corvid::desktop {

struct WatchdogTools {
  ShellHost& host;
  Clock& clock;
  ServerQuestions& questions;
  std::string data_directory;  // for its notes
  std::function<void()> reopen;
};

class Watchdog {
 public:
  explicit Watchdog(WatchdogTools tools) : tools_(std::move(tools)) {}
  void start() { look_later(); }

 private:
  void look_later();
  void look();
  void judge(const std::optional<std::string>& answer);
  void rebuild(std::optional<uint64_t> silence);

  const WatchdogTools tools_;
  std::optional<Clock::Time> in_use_since_, rebuilt_at_;
  int rebuilds_ = 0;  // since the page was last heard
};

}  // namespace corvid::desktop
