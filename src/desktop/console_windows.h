// The windows that show the console, and what becomes of pages that want to open further ones.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "desktop/shell_host.h"

namespace corvid::desktop {

class ConsoleWindows {
 public:
  static constexpr const char* main = "main";

  explicit ConsoleWindows(ShellHost& host) : host_(host) {}

  /// Opens the main window. It stays hidden until its page has loaded.
  Result<> open_main(const std::string& address, std::function<void()> on_loaded,
                     std::function<bool()> on_close);

 private:
  /// Pages of the console get a window; what else a person may want to see opens outside.
  std::optional<WindowOptions> request_window(const std::string& console_origin, const std::string& url);

  ShellHost& host_;
  uint64_t next_window_number_ = 0;
};

}  // namespace corvid::desktop
