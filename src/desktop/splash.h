// The program's own first page: how the start is going, or what went wrong.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "desktop/shell_host.h"
#include "desktop/texts.h"

namespace corvid::desktop {

struct SplashState {
  std::string status;
  std::optional<std::string> hint = {};
  std::optional<std::string> detail = {};
  std::optional<std::string> log_path = {};
  bool failed = false;
};

/// Has the page show a state. Does nothing in a page that is still loading.
std::string splash_script(const SplashState& state, Language language);

class Splash {
 public:
  static constexpr const char* label = "splash";

  /// `on_close`: somebody has closed it.
  Splash(ShellHost& host, Language language, std::function<void()> on_close)
      : host_(host), language_(language), on_close_(std::move(on_close)) {}

  /// Brings it to the front, and opens it if need be.
  void show();
  /// What it shows from now on, if there is a window, or once there is one.
  void set(SplashState state);
  void close() { host_.destroy_window(label); }

 private:
  void push() { host_.run_script(label, splash_script(state_, language_)); }

  ShellHost& host_;
  const Language language_;
  const std::function<void()> on_close_;
  SplashState state_;
};

}  // namespace corvid::desktop
