// The real window program on a desktop of the tests' own: an X server without a screen, a window manager and
// a bus. Texts are read and buttons pressed as a screen reader does it, also inside the pages.
#pragma once

#include <signal.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "os/environment.h"

namespace corvid::test {

/// Starts that desktop, if it doesn't run yet, for the rest of this program.
void prepare_desktop();

struct WindowProgramOptions {
  std::vector<std::string> command = {};  // in place of `corvid-app`
  std::string server = {};  // a shell script in place of the real one; its second word is the port
  Environment environment = {};
  std::map<std::string, std::string> files = {};  // that it finds in its home
};

/// `corvid-app` with a home and a port of its own.
class WindowProgram {
 public:
  explicit WindowProgram(const WindowProgramOptions& options = {});
  /// Fails the test when the program ends badly or leaves a process running.
  ~WindowProgram();

  /// Starts it once more. Returns the exit code of that start when it has ended.
  int start_again() const;
  /// Sends a signal, unless it is 0, waits for the end and returns the exit code, 128 + n after signal n.
  int end(int signal = SIGTERM);
  void start();  // after its end
  void kill_server() const;

  int id() const;
  std::string home() const;
  uint16_t port() const;
  void write_server(const std::string& script) const;

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};

/// All that can be read on the desktop now.
std::string visible_text();
/// Waits for a text, and fails the test when it doesn't come.
void expect_to_read(const std::string& text);
void press(const std::string& button);
/// With the mouse, on whatever has this name.
void click(const std::string& name);
/// Once. It may be let go before the window has understood, as by a hasty hand.
void drag(const std::string& name, const std::string& to_name);
/// Whether it has the keyboard.
bool is_focused(const std::string& name);
/// Waits until a condition holds. False when that takes too long.
bool comes_true(const std::function<bool()>& condition);

/// A window of this name, out of which a file can be dragged. Until the result is gone.
std::shared_ptr<void> open_file_manager(const std::string& file);
constexpr const char* file_manager = "File manager";

/// Runs `xdotool` or `wmctrl` as a shell would, and returns what it prints.
std::string x11(const std::string& command);

}  // namespace corvid::test
