// A desktop for tests: an X server without a screen, a window manager, a bus, and the real window program.
// Texts are read and buttons pressed as a screen reader does it, also inside the pages.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "os/environment.h"
#include "os/temporary_folder.h"

namespace corvid::test {

/// The folder that the build has put the programs into.
std::string program_folder();

/// What a person has: a home, and `corvid-app` with a port of its own.
class Person {
 public:
  Person();
  ~Person();

  const TemporaryFolder& home() const { return home_; }
  uint16_t port() const { return port_; }
  /// Puts a copy of the window program beside a server that is this shell script.
  void script_server(const std::string& script);

  /// One run of the window program.
  class App {
   public:
    /// 128 + n after signal n. Fails the test when it doesn't end, or leaves a process running.
    int exit_code();
    int id() const;

   private:
    friend Person;
    struct Impl;
    std::shared_ptr<Impl> impl_;
  };
  App start(const Environment& additions = {}) const;

 private:
  TemporaryFolder home_;
  std::string programs_;
  const uint16_t port_;
};

/// All that can be read on the desktop.
std::string visible_text();
/// Waits until it can be read; fails the test when that takes too long.
void expect_text(const std::string& text);
void press_button(const std::string& name);

/// `xdotool` and `wmctrl`, as on a command line. Returns what they print.
std::string x_tool(const std::string& command);

}  // namespace corvid::test
