// The host that people see: GTK 3 windows with WebKitGTK pages. Only this folder knows these libraries.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "desktop/shell_host.h"
#include "os/environment.h"

namespace corvid::desktop {

struct GtkHostOptions {
  std::string identifier;      // by which desktops find the program's icon
  std::string data_directory;  // for what pages keep
  Environment environment;     // for what it opens
  /// The first page's buttons. No other page reaches it.
  std::function<Result<>(const std::string& action)> on_action;
};

class GtkHost final : public ShellHost, public Clock {
 public:
  /// Fails without a display.
  static Result<std::unique_ptr<GtkHost>> connect(GtkHostOptions options);
  ~GtkHost() override;

  /// Runs all steps until `quit`.
  void run();
  /// What the desktop gave a later start, so that the window which is shown next may come to the front.
  void take_activation(const std::string& token);

  void post(std::function<void()> step) override;
  Result<> open_window(WindowOptions options) override;
  std::vector<std::string> windows() const override;
  void show_window(const std::string& label) override;
  void destroy_window(const std::string& label) override;
  bool in_use(const std::string& label) const override;
  void run_script(const std::string& label, const std::string& script) override;
  void ask(Question question, std::function<void(bool)> on_answer) override;
  Result<> open(const std::string& target) override;
  void quit() override;

  Time now() const override { return std::chrono::steady_clock::now(); }
  void after(std::chrono::nanoseconds delay, std::function<void()> step) override;

 private:
  struct Impl;
  explicit GtkHost(std::unique_ptr<Impl> impl);
  const std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::desktop
