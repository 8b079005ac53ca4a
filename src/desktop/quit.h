// Asks before the program ends while sessions run.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "desktop/health.h"
#include "desktop/shell_host.h"
#include "desktop/texts.h"

namespace corvid::desktop {

struct RunningSessions {
  size_t count = 0;
  Language language = Language::english;  // of the console
};
/// Of the server's answer; none when there was none.
RunningSessions read_running_sessions(const std::optional<std::string>& answer);

class QuitConfirmation {
 public:
  QuitConfirmation(ShellHost& host, ServerQuestions& questions, std::function<void()> quit)
      : host_(host), questions_(questions), quit_(std::move(quit)) {}

  /// Quits, unless sessions run and the person then thinks better of it. Asks only once at a time.
  void ask();

 private:
  void decide(const RunningSessions& running);

  ShellHost& host_;
  ServerQuestions& questions_;
  const std::function<void()> quit_;
  bool asking_ = false;
};

}  // namespace corvid::desktop
