// What decides in the window program knows of toolkit and time: these two. Tests bring their own.
//
// There is one thread for all decisions, the host's own. Everything here is called there and calls back
// there, except `post`, by which other threads reach it. So nothing that decides needs a lock.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvid::desktop {

struct WindowSize {
  int width = 0;
  int height = 0;
  bool operator==(const WindowSize&) const = default;
};

/// A window is known by its label.
struct WindowOptions {
  std::string label;
  std::string url;  // empty: the program's own first page
  WindowSize size;
  std::optional<WindowSize> smallest;
  bool resizable = true;
  bool visible = true;
  bool follows_page_title = false;  // otherwise it is called "Corvid"
  std::string first_script;         // run in each of its pages before their own
  std::string page_script;          // run in each of them as soon as that has begun
  /// A page has loaded.
  std::function<void()> on_loaded = {};
  /// Somebody wants to close it. False keeps it open.
  std::function<bool()> on_close = {};
  /// A page wants a further one for an address. Nothing refuses it. A size that the page asks for holds.
  std::function<std::optional<WindowOptions>(const std::string& url)> on_new_window = {};
};

struct Question {
  std::string title;
  std::string text;
  std::string confirm;
  std::string cancel;
};

class ShellHost {
 public:
  virtual ~ShellHost() = default;

  /// Has the host's thread run a step, after those posted before. From any thread.
  virtual void post(std::function<void()> step) = 0;

  virtual Result<> open_window(WindowOptions options) = 0;
  virtual std::vector<std::string> windows() const = 0;
  bool has_window(const std::string& label) const {
    const auto open = windows();
    return std::ranges::find(open, label) != open.end();
  }
  /// Brings it to the front, minimised or hidden as it may be.
  virtual void show_window(const std::string& label) = 0;
  /// Without asking anyone.
  virtual void destroy_window(const std::string& label) = 0;
  /// Whether a person looks at it: visible, in front, and its page asks nothing that it would wait for.
  virtual bool in_use(const std::string& label) const = 0;
  /// Nothing happens when there is no such window.
  virtual void run_script(const std::string& label, const std::string& script) = 0;

  /// Answers whether it was confirmed.
  virtual void ask(Question question, std::function<void(bool)> on_answer) = 0;
  /// Opens a file or an address as a double click would.
  virtual Result<> open(const std::string& target) = 0;
  /// Ends the program with exit code 0. No further step runs.
  virtual void quit() = 0;
};

class Clock {
 public:
  using Time = std::chrono::steady_clock::time_point;
  virtual ~Clock() = default;
  virtual Time now() const = 0;
  /// Has the host's thread run a step later. It can't be taken back: the step finds out whether it still
  /// matters.
  virtual void after(std::chrono::nanoseconds delay, std::function<void()> step) = 0;
};

}  // namespace corvid::desktop
