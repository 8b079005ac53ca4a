// The program `corvid-app`: a window that starts the server and shows its console.
#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <span>
#include <string_view>

#include "desktop/gtk/host.h"
#include "desktop/settings.h"
#include "desktop/setup.h"
#include "os/child_guard.h"
#include "os/file.h"
#include "os/memory.h"
#include "os/path.h"
#include "os/signals.h"
#include "os/sole_instance.h"

namespace corvid::desktop {
namespace {

constexpr int fatal = 101;

// Starts from /proc/self/exe, Linux's link to the running program, and not from arguments[0],
// which a caller may set freely.
std::string program_folder() {
  return parent_path(absolute_normalized_path("/proc/self/exe"));
}

/// What the desktop gives a program that it starts, so that its window may come to the front. No other
/// program has a use for it.
std::string take_activation(Environment& environment) {
  // extract() takes each variable out of the map, even an empty one, so copies of the environment
  // made later lack both. The later name wins: with both set the result is the value of
  // XDG_ACTIVATION_TOKEN, while an empty one leaves the first in place.
  std::string activation;
  for (const char* name : {"DESKTOP_STARTUP_ID", "XDG_ACTIVATION_TOKEN"})
    if (const auto found = environment.extract(name); found && !found.mapped().empty())
      activation = found.mapped();
  return activation;
}

constexpr const char* help = R"(Usage: corvid-app

Shows the console of corvid in a window, and runs corvid for as long as that is open. A second start brings
the window to the front. It takes the variables that "corvid --help" lists.

The port stands in {}.
)";

int run() {
  Environment environment = current_environment();
  const std::string activation = take_activation(environment);
  const auto folder = data_directory();
  if (folder) (void)create_folders(*folder, secret_folder_mode);
  // Without its folder the program runs all the same, and shows what is wrong.
  auto instance = SoleInstance::claim(folder.value_or(""), activation);
  // A claim that succeeds with a null pointer means another start holds the place, so this one
  // ends with 0. A failed claim goes on, but then nothing listens for later starts.
  if (instance && !*instance) return 0;

  std::unique_ptr<DesktopApp> app;
  // on_action holds app by reference because app is made only afterwards, from this host. No
  // action may arrive before that.
  const auto host = GtkHost::connect(
      {.identifier = identifier,
       .data_directory = folder.value_or(""),
       .environment = environment,
       .on_action = [&](const std::string& action) { return app->handle_desktop_action(action); }});
  const auto fail_to_start = [](const Error& error) {
    fmt::print(stderr, "corvid-app: {}\n", error.message);
    return fatal;
  };
  if (!host) return fail_to_start(host.error());
  app = std::make_unique<DesktopApp>(**host, **host,
                                     DesktopOptions{.program_folder = program_folder(),
                                                    .language = language_from_tag(system_language_tag()),
                                                    .environment = environment});
  (*host)->post([&] { app->set_up(); });

  catch_stop_signals();
  // Declared after app and host and so destroyed before them, as its tasks use both by reference.
  TaskGroup tasks;
  auto listens = tasks.start("stop signals", [&] {
    if (wait_for_stop({}, tasks.token()) == StopCause::signal) (*host)->post([&] { app->quit(); });
  });
  if (listens && instance)
    listens = (*instance)->listen(tasks, [&](const LaterStart& later) {
      (*host)->post([&, later] {
        (*host)->take_activation(later.message);
        // The activation is handed over first, so that the window may come to the front. The later
        // start is accepted only if show() returns true.
        if (app->show()) later.accept();
      });
    });
  // Holds the result of the last start tried, so a failure of either ends with 101 before the host
  // runs.
  if (!listens) return fail_to_start(listens.error());
  (*host)->run();
  return 0;
}

void print_help() {
  fmt::print(help, join_path(data_directory().value_or("~"), "desktop.toml"));
}

}  // namespace
}  // namespace corvid::desktop

int main(int argument_count, char** arguments) {
  corvid::guard_children(argument_count, arguments, corvid::desktop::program_folder() + "/corvid");
  const std::span words(arguments, static_cast<size_t>(argument_count));
  // A help word counts at any place among the arguments. It is handled before run(), so that help
  // needs no window and claims no instance.
  if (std::ranges::any_of(words, [](std::string_view word) { return word == "--help" || word == "-h"; })) {
    corvid::desktop::print_help();
    return 0;
  }
  corvid::share_memory_pools();
  corvid::ignore_write_signals();
  return corvid::desktop::run();
}
