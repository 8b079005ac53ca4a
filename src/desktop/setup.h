// The window program without its toolkit: what happens at its start, and what the host tells it.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/result.h"
#include "desktop/shell_host.h"
#include "desktop/texts.h"
#include "os/environment.h"

namespace corvid::desktop {

struct DesktopOptions {
  std::string program_folder;  // with the server's program
  Language language;
  std::optional<Environment> environment = {};  // the server's; nothing: ours
};

class DesktopApp {
 public:
  DesktopApp(ShellHost& host, Clock& clock, DesktopOptions options);
  ~DesktopApp();

  /// Call it once the host runs.
  void set_up();
  /// The program was started a second time: brings up what there is. False when it is ending.
  bool show();
  /// Ends without asking, as when the person logs out.
  void quit();
  /// What the buttons of the first page do: "retry", "open-log", "quit". Errors are in the person's language.
  Result<> handle_desktop_action(const std::string& action);

 private:
  struct Parts;
  void show_failure(const std::string& message);
  Result<> open_log();

  ShellHost& host_;
  Clock& clock_;
  const DesktopOptions options_;
  std::unique_ptr<Parts> parts_;  // once the data directory is there
  std::unique_ptr<class Splash> failure_;
};

}  // namespace corvid::desktop
