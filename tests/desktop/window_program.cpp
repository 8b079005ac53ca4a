/*
 * Drives the real window program on a desktop without a screen: Xvfb, a session bus and openbox,
 * started once and shared by the tests of one process. Each WindowProgram has a folder, home and
 * port of its own, writes its settings there before it starts, and checks at the end that nothing
 * is left running. What the window shows is read through the accessibility tree, and input goes
 * through accessible actions or xdotool. The program works beside the test, so checks such as
 * expect_to_read() repeat until they come true or the patience runs out.
 */
#include "desktop/window_program.h"

#include <atspi/atspi.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <stdexcept>

#include "base/guarded.h"
#include "base/line_splitter.h"
#include "base/queue.h"
#include "base/task.h"
#include "os/process.h"
#include "os/socket.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::test {
namespace {

using namespace std::chrono_literals;

// Enough for a busy machine. Nothing waits so long when all is well.
constexpr auto patience = 60s;
constexpr auto pause = 30ms;

/// A program that runs beside the test, and ends with this object.
class Background {
 public:
  explicit Background(const ProcessCommand& command)
      : process_(
            ChildProcess::start(command, {.on_output = [this](std::string_view bytes) { lines_.add(bytes); },
                                          .left_running = LeftRunning::kept})
                .value()) {
    (void)tasks_.start("program", [this] {
      // Once the process has ended, no line can come any more. Abandoning both values lets those
      // who still wait give up early; first_line() then throws and exit_code() returns -1.
      if (const auto code = process_.wait(tasks_.token())) exit_code_.set(*code);
      exit_code_.abandon();
      first_line_.abandon();
    });
  }

  std::string first_line() const {
    const auto line = first_line_.wait_for(patience);
    if (!line) throw std::runtime_error("a program that the test needs doesn't start");
    return *line;
  }
  int id() const { return process_.id(); }
  void signal(int number) const { process_.signal(number); }
  int exit_code() const { return exit_code_.wait_for(patience).value_or(-1); }

 private:
  // The order of the members counts. They are destroyed from the last to the first, so the task
  // and the process go before the values and the splitter that they write to.
  const OneShot<std::string> first_line_;
  const OneShot<int> exit_code_;
  LineSplitter lines_{[this](std::string_view line) { first_line_.set(std::string(line)); }};
  ChildProcess process_;
  TaskGroup tasks_;
};

/// Made for the first test that needs it.
class Desktop {
 public:
  // Each step sets what a later one needs: openbox the display, the accessibility library the bus.
  // add() returns after the program's first line, so each program is ready before the next one
  // starts.
  Desktop() {
    setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1);
    // With -displayfd 1, Xvfb picks a free display and prints its number when it is ready, so "5"
    // becomes ":5".
    setenv("DISPLAY",
           (":" + add("Xvfb", {"-displayfd", "1", "-noreset", "-screen", "0", "1600x1000x24"})).c_str(), 1);
    setenv("DBUS_SESSION_BUS_ADDRESS",
           add("dbus-daemon", {"--session", "--nofork", "--print-address=1"}).c_str(), 1);
    // Openbox runs this command when it has started, which gives add() a line to wait for.
    add("openbox", {"--startup", "echo ready"});
    atspi_init();
    // In milliseconds, so that a program that doesn't answer can't hold up a look for long.
    atspi_set_timeout(1000, 1000);
  }

 private:
  std::string add(const std::string& program, std::vector<std::string> arguments) {
    const ProcessCommand command{.program = program, .arguments = std::move(arguments)};
    return programs_.emplace_back(std::make_unique<Background>(command))->first_line();
  }

  TemporaryFolder folder_;
  // Held by pointer, because the callbacks of a Background keep its address, which must stay the
  // same when the vector grows.
  std::vector<std::unique_ptr<Background>> programs_;
};

using Accessible = std::unique_ptr<AtspiAccessible, decltype(&g_object_unref)>;

/// Shows the function all that a screen reader finds, until it returns true.
bool look(AtspiAccessible* parent, const std::function<bool(AtspiAccessible*)>& function) {
  if (function(parent)) return true;
  // Things can vanish during a look: a failed count is below 0 and skips the loop, and a child
  // that is gone comes as null.
  const int count = atspi_accessible_get_child_count(parent, nullptr);
  for (int i = 0; i < count; ++i) {
    const Accessible child(atspi_accessible_get_child_at_index(parent, i, nullptr), g_object_unref);
    if (child && look(child.get(), function)) return true;
  }
  return false;
}
bool look(const std::function<bool(AtspiAccessible*)>& function) {
  const Accessible desktop(atspi_get_desktop(0), g_object_unref);
  // Without this, names and children could come from an earlier look.
  atspi_accessible_clear_cache(desktop.get());
  return look(desktop.get(), function);
}

std::string take(char* text) {
  const std::unique_ptr<char, decltype(&g_free)> owned(text, g_free);
  return text ? text : "";
}

std::string text_of(AtspiAccessible* found) {
  AtspiText* text = atspi_accessible_get_text_iface(found);
  if (!text) return "";
  const std::string all = take(atspi_text_get_text(text, 0, -1, nullptr));
  g_object_unref(text);
  return all;
}

}  // namespace

void prepare_desktop() {
  static const Desktop desktop;
}

struct WindowProgram::Impl {
  ProcessCommand command() const {
    return {.program = words.front(),
            .arguments = {words.begin() + 1, words.end()},
            .directory = folder.path(),
            .environment = environment};
  }

  TemporaryFolder folder;
  std::vector<std::string> words;
  // Port 0 lets the system choose a free one; its number is kept for the settings file.
  uint16_t port = local_address(listen_on("127.0.0.1", 0).value()).port;
  Environment environment;
  std::unique_ptr<Background> run;
};

WindowProgram::WindowProgram(const WindowProgramOptions& options) : impl_(std::make_unique<Impl>()) {
  prepare_desktop();
  const std::string built = parent_path(absolute_normalized_path("/proc/self/exe")) + "/corvid-app";
  impl_->words = options.command.empty() ? std::vector{built} : options.command;
  // The program is copied so that the script can lie beside it under the name "corvid". A server
  // script thus goes before options.command.
  if (!options.server.empty()) {
    impl_->words = {impl_->folder / "corvid-app"};
    std::filesystem::copy(built, impl_->words[0]);
    write_server(options.server);
  }
  write_file(home() + "/.local/share/app.corvid.Corvid/desktop.toml", fmt::format("port = {}\n", port()))
      .value();
  impl_->environment = clean_environment(home(), options.environment);
  // Written after the settings, so a test can replace those too.
  for (const auto& [name, content] : options.files) write_file(home() + "/" + name, content).value();
  // prepare_desktop() has set all three, so getenv() doesn't return null here.
  for (const char* name : {"DISPLAY", "DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR"})
    impl_->environment.emplace(name, getenv(name));
  start();
}

WindowProgram::~WindowProgram() {
  if (!impl_->run) return;
  EXPECT_EQ(end(), 0);
}

void WindowProgram::start() {
  impl_->run = std::make_unique<Background>(impl_->command());
}

int WindowProgram::start_again() const {
  return Background(impl_->command()).exit_code();
}

int WindowProgram::end(int signal) {
  // With 0 no signal is sent, and the program has to end by itself.
  if (signal != 0) impl_->run->signal(signal);
  const int code = impl_->run->exit_code();
  // Comes before the look at what is left running. The empty pointer also tells the destructor
  // that the program has already been ended.
  impl_->run.reset();
  expect_nothing_left_running(impl_->folder.path());
  return code;
}

void WindowProgram::kill_server() const {
  // In /proc a zero byte ends each argument. With both of them in the text, port 4100 doesn't
  // match a process that was given 41001.
  const std::string told = fmt::format("--port{}{}{}", '\0', port(), '\0');
  const auto processes = list_folder("/proc").value();  // which a loop alone wouldn't keep
  // Entries such as cpuinfo have no cmdline and count as empty, so stoi() isn't reached for them.
  for (const FolderEntry& process : processes)
    if (read_file("/proc/" + process.name + "/cmdline").value_or("").contains(told))
      ::kill(std::stoi(process.name), SIGKILL);
}

int WindowProgram::id() const {
  return impl_->run->id();
}
std::string WindowProgram::home() const {
  return impl_->folder / "home";
}
uint16_t WindowProgram::port() const {
  return impl_->port;
}

void WindowProgram::write_server(const std::string& script) const {
  write_file(impl_->folder / "corvid", "#!/bin/bash\nport=$4\n" + script, 0755).value();
}

std::string visible_text() {
  std::string all;
  look([&](AtspiAccessible* found) {
    all += take(atspi_accessible_get_name(found, nullptr)) + "\n" + text_of(found) + "\n";
    return false;
  });
  return all;
}

void expect_to_read(const std::string& text) {
  EXPECT_TRUE(comes_true([&] { return visible_text().contains(text); })) << text << "\n" << visible_text();
}

void press(const std::string& button) {
  EXPECT_TRUE(comes_true([&] {
    return look([&](AtspiAccessible* found) {
      if (atspi_accessible_get_role(found, nullptr) != ATSPI_ROLE_PUSH_BUTTON ||
          take(atspi_accessible_get_name(found, nullptr)) != button)
        return false;
      AtspiAction* action = atspi_accessible_get_action_iface(found);
      const bool done = action && atspi_action_do_action(action, 0, nullptr);
      if (action) g_object_unref(action);
      return done;
    });
  })) << button;
}

namespace {

/// The middle of what has a name that begins so, as xdotool takes it. Empty while it can't be seen.
std::string place_of(const std::string& name) {
  std::string place;
  look([&](AtspiAccessible* found) {
    if (!take(atspi_accessible_get_name(found, nullptr)).starts_with(name)) return false;
    AtspiComponent* component = atspi_accessible_get_component_iface(found);
    if (!component) return false;
    const std::unique_ptr<AtspiRect, decltype(&g_free)> area(
        atspi_component_get_extents(component, ATSPI_COORD_TYPE_SCREEN, nullptr), g_free);
    g_object_unref(component);
    // A match without an area is passed over, and the look goes on. An area at 100, 40 that is 50
    // wide and 20 high gives "125 50".
    if (area && area->width > 0 && area->height > 0)
      place = fmt::format("{} {}", area->x + area->width / 2, area->y + area->height / 2);
    return !place.empty();
  });
  return place;
}

std::string wait_for_place(const std::string& name) {
  std::string place;
  EXPECT_TRUE(comes_true([&] { return !(place = place_of(name)).empty(); })) << name << "\n"
                                                                             << visible_text();
  return place;
}

}  // namespace

void click(const std::string& name) {
  x11("xdotool mousemove " + wait_for_place(name) + " click 1");
}

void drag(const std::string& name, const std::string& to_name) {
  // There is no waiting here: when either place can't be seen now, nothing is dragged and no
  // failure is reported.
  const std::string from = place_of(name), to = place_of(to_name);
  if (from.empty() || to.empty()) return;
  // The small steps with the button down are needed because toolkits begin a drag only after some
  // distance. The last step gives the target a motion of its own before the drop.
  x11("xdotool mousemove " + from +
      " mousedown 1 sleep 0.1 mousemove_relative 5 5 sleep 0.1 "
      "mousemove_relative 5 5 sleep 0.2 mousemove " +
      to + " sleep 0.1 mousemove_relative 1 1 sleep 0.3 mouseup 1");
}

bool is_focused(const std::string& name) {
  return look([&](AtspiAccessible* found) {
    if (take(atspi_accessible_get_name(found, nullptr)) != name) return false;
    AtspiStateSet* states = atspi_accessible_get_state_set(found);
    const bool focused = atspi_state_set_contains(states, ATSPI_STATE_FOCUSED);
    g_object_unref(states);
    return focused;
  });
}

std::shared_ptr<void> open_file_manager(const std::string& file) {
  const std::string program = parent_path(absolute_normalized_path("/proc/self/exe")) + "/file-manager";
  // The caller holds the process by this pointer, and it ends when the last copy is gone.
  return std::make_shared<Background>(ProcessCommand{.program = program, .arguments = {file}});
}

bool comes_true(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    CancelToken::none().sleep_for(pause);
  }
  return true;
}

std::string x11(const std::string& command) {
  return run_process({.program = "sh", .arguments = {"-c", command}}, {.timeout = patience},
                     CancelToken::none())
      .value()
      .output;
}

}  // namespace corvid::test
