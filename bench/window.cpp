// How soon the desktop window shows the console, and what that takes of the machine's memory.
#include "bench/measurement.h"
#include "desktop/window_program.h"
#include "os/file.h"
#include "support/program.h"

// Last, because of its macros.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace corvid::bench {
namespace {

using namespace std::chrono_literals;

// Compares the root window with how it looked the last time. It has to be made before the program
// whose window is awaited, since its first picture is the one without that window.
class Screen {
 public:
  ~Screen() { XCloseDisplay(display_); }

  /// Milliseconds on the watch when a large part of the picture has changed for the last time.
  double wait_until_painted(const Stopwatch& watch) {
    double painted = 0;
    // Goes on until 1.5 seconds have passed since the last large change: with changes at 400 and
    // 900 ms it looks until 2,400 and returns 900. The limit of 30 seconds also ends a picture
    // that never comes to rest.
    for (double now = 0; painted == 0 || now < painted + 1500; now = watch.milliseconds()) {
      if (now > 30'000) throw std::runtime_error("nothing shows");
      auto seen = look();
      size_t different = 0;
      for (size_t i = 0; i < seen.size(); ++i) different += seen[i] != before_[i];
      // A look has 160 times 100 points, so more than 320 of the 16,000 must differ. Smaller
      // changes, such as a blinking cursor, don't count as painting.
      if (different > seen.size() / 50) painted = watch.milliseconds();
      before_ = std::move(seen);
      CancelToken::none().sleep_for(2ms);
    }
    return painted;
  }

 private:
  /// Every tenth point in every tenth line.
  std::vector<unsigned long> look() const {
    // The area must lie within the root window, or the request fails, so the screen needs at least
    // 1600 by 1000 points.
    XImage* image = XGetImage(display_, DefaultRootWindow(display_), 0, 0, 1600, 1000, AllPlanes, ZPixmap);
    std::vector<unsigned long> points;
    for (int y = 0; y < image->height; y += 10)
      for (int x = 0; x < image->width; x += 10) points.push_back(XGetPixel(image, x, y));
    // Xlib leaves the image to its caller, and there is a new one every few milliseconds.
    XDestroyImage(image);
    return points;
  }

  // Must stay above the picture, whose first look already uses the display.
  Display* const display_ = XOpenDisplay(nullptr);
  std::vector<unsigned long> before_ = look();
};

/// Runs a program with a window, and then what the function measures.
double with_window(const std::vector<std::string>& command,
                   double (*measure)(const test::WindowProgram&, Screen&, const Stopwatch&)) {
  test::prepare_desktop();
  // Made after the desktop is ready, as it connects to the display, and before the watch starts,
  // so that its first look isn't counted.
  Screen screen;
  const Stopwatch watch;
  test::WindowProgram program({.command = command});
  // Measured while the program still runs, since the function may read its memory or kill its
  // server.
  const double figure = measure(program, screen, watch);
  program.end();
  return figure;
}

Figures beside_browser(double (*measure)(const test::WindowProgram&, Screen&, const Stopwatch&)) {
  // Started once and kept for all runs of the browser, so its start is not part of the browser's
  // time.
  const test::Program server;
  const std::vector<std::string> browser{MINI_BROWSER, server.url("/")};
  return {.ours = median(5, [=] { return with_window({}, measure); }),
          .peer = median(5, [=] { return with_window(browser, measure); })};
}

const Registration start({
    .name = "window-start",
    .work = "start of the desktop window until the console is painted, server included",
    .unit = "ms",
    .peer = "MiniBrowser with a server that runs already",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure =
        [] {
          return beside_browser([](const test::WindowProgram&, Screen& screen, const Stopwatch& watch) {
            return screen.wait_until_painted(watch);
          });
        },
});

const Registration memory({
    .name = "window-memory",
    .work = "memory of its own of the desktop window",
    .unit = "MiB",
    .peer = "MiniBrowser",
    .aim = {Aim::Kind::at_most_times_peer, 1.1},
    .measure =
        [] {
          return beside_browser(
              [](const test::WindowProgram& program, Screen& screen, const Stopwatch& watch) {
                // The window must be there before it can be made larger.
                screen.wait_until_painted(watch);
                // The browser begins with a smaller page.
                test::x11("wmctrl -r :ACTIVE: -b add,maximized_vert,maximized_horz");
                // Counts from a new watch, as the change it waits for begins here. It needs a
                // large one: if nothing changes, it throws after 30 seconds.
                screen.wait_until_painted(Stopwatch());
                // Anonymous memory leaves out pages backed by files, such as the code of libraries
                // that other programs use too.
                return memory_of(program.id(), "RssAnon");
              });
        },
});

Figures measure_return() {
  return {.ours = median(3, [] {
            return with_window(
                {}, [](const test::WindowProgram& program, Screen& screen, const Stopwatch& watch) {
                  // The console must be complete before the server is killed, or the rest of the
                  // first painting would be taken for the return.
                  screen.wait_until_painted(watch);
                  program.kill_server();
                  // The new watch starts once the server has been killed. If the picture changes
                  // several times on the way, the last large change counts, which is the console
                  // coming back to rest.
                  return screen.wait_until_painted(Stopwatch());
                });
          })};
}

const Registration back({
    .name = "window-return",
    .work = "from a crash of the server until the console is painted again",
    .unit = "ms",
    .peer = "",
    .aim = {Aim::Kind::at_most, 2000},
    .measure = measure_return,
});

}  // namespace
}  // namespace corvid::bench
