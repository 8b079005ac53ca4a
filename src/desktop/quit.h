// Asks before the program ends while something runs in it.
#pragma once

#include <functional>

#include "desktop/health.h"
#include "desktop/shell_host.h"

namespace corvid::desktop {

class QuitConfirmation {
 public:
  QuitConfirmation(ShellHost& host, ServerQuestions& questions, std::function<void()> quit)
      : host_(host), questions_(questions), quit_(std::move(quit)) {}

  /// Quits, unless sessions or programs in terminals run and the person then thinks better of it. Asks only
  /// once at a time.
  void ask();

 private:
  void decide(const std::string& sessions, const std::string& terminals);

  ShellHost& host_;
  ServerQuestions& questions_;
  const std::function<void()> quit_;
  bool asking_ = false;
};

}  // namespace corvid::desktop
