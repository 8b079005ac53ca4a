#include "desktop/supervisor.h"

#include <utility>

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

constexpr auto start_limit = 20s;
constexpr auto health_pause = 300ms;
constexpr auto running_health_pause = 5s;
constexpr int most_restarts = 5;

void close_all_but(ShellHost& host, std::string_view kept) {
  for (const std::string& label : host.windows())
    if (label != kept) host.destroy_window(label);
}

}  // namespace

Supervisor::Supervisor(SupervisorTools tools)
    : tools_(std::move(tools)),
      splash_(tools_.host, tools_.language, [this] { handle_splash_closed(); }),
      consoles_(tools_.host) {}

void Supervisor::start() {
  if (quitting_) return;
  phase_ = Phase::starting;
  splash_.set({.status = std::string(texts::starting.in(tools_.language))});
  splash_.show();
  close_all_but(tools_.host, Splash::label);
  // The one before still holds the port.
  start_when_ended_ = !servers_.empty();
  if (!start_when_ended_) launch();
}

void Supervisor::launch() {
  const uint64_t generation = ++generation_;
  auto server = tools_.launcher.launch({
      .on_event =
          [this, generation](const ServerEvent& event) {
            if (generation == generation_) handle_event(event);
          },
      .on_end = [this, generation](std::optional<int> code) { handle_end(generation, code); },
  });
  if (!server) return show_error(server.error().page, server.error().details);
  servers_[generation] = *std::move(server);
  address_.clear();
  console_seen_ = false;
  started_at_ = tools_.clock.now();
  later(start_limit, [this] { give_up_waiting(); });
}

void Supervisor::stop_server() {
  ++generation_;
  start_when_ended_ = false;
  for (const auto& [generation, server] : servers_) server->stop();
}

void Supervisor::retry() {
  stop_server();
  restarts_ = 0;
  start();
}

void Supervisor::quit() {
  if (std::exchange(quitting_, true)) return;
  stop_server();
  close_all_but(tools_.host, "");
  if (servers_.empty()) tools_.host.quit();
}

void Supervisor::handle_event(const ServerEvent& event) {
  if (const auto* listening = std::get_if<Listening>(&event)) {
    address_ = listening->address;
    return ask_for_health();
  }
  const auto& failure = std::get<BindFailed>(event);
  show_error(failure.reason == "permission-denied" ? ErrorPage::port_permission : ErrorPage::port_in_use,
             texts::listen_failed.fill(tools_.language, failure.address, failure.reason));
}

void Supervisor::handle_end(uint64_t generation, std::optional<int> exit_code) {
  servers_.erase(generation);
  if (quitting_) {
    if (servers_.empty()) tools_.host.quit();
  } else if (generation == generation_) {
    handle_crash(exit_code);
  } else if (servers_.empty() && std::exchange(start_when_ended_, false)) {
    launch();
  }
}

void Supervisor::handle_crash(std::optional<int> exit_code) {
  ++generation_;
  const std::string message =
      exit_code ? texts::exited_with.fill(tools_.language, fmt::format("exit code: {}", *exit_code))
                : std::string(texts::exited.in(tools_.language));
  if (restarts_ == most_restarts) return show_error(ErrorPage::stopped, with_log_path(message + "\n"));
  const auto delay = std::chrono::seconds(1 << restarts_++);
  phase_ = Phase::starting;
  splash_.set({.status = texts::restarting.fill(tools_.language, delay.count()), .detail = message});
  splash_.show();
  tools_.host.destroy_window(ConsoleWindows::main);
  later(delay, [this] { start(); });
}

void Supervisor::ask_for_health() {
  tools_.questions.health(address_, [this, generation = generation_](const HealthOutcome& outcome) {
    if (generation == generation_) handle_health(outcome);
  });
}

void Supervisor::handle_health(const HealthOutcome& outcome) {
  // Once ours has answered, nobody else can be there. It refuses us, too, while somebody guesses its
  // password.
  if (const auto* failed = std::get_if<Failed>(&outcome); failed && phase_ == Phase::starting)
    return show_error(ErrorPage::port_foreign, failed->text);
  const auto* healthy = std::get_if<Healthy>(&outcome);
  if (healthy && phase_ == Phase::starting) handle_ready(healthy->files);
  if (phase_ == Phase::failed) return;
  later(phase_ == Phase::running ? std::chrono::nanoseconds(running_health_pause) : health_pause,
        [this] { ask_for_health(); });
}

void Supervisor::handle_ready(uint64_t files) {
  if (files == 0)
    return show_error(ErrorPage::assets_missing,
                      with_log_path(texts::empty_console.fill(tools_.language, address_)));
  phase_ = Phase::running;
  splash_.set({.status = texts::running.fill(tools_.language, address_)});
  show_console();
}

void Supervisor::give_up_waiting() {
  if (phase_ != Phase::starting) return;
  const Text& reason = address_.empty() ? texts::never_listened : texts::never_healthy;
  show_error(ErrorPage::not_ready,
             with_log_path(texts::after_seconds.fill(tools_.language, reason.in(tools_.language),
                                                     std::chrono::seconds(start_limit).count())));
}

bool Supervisor::show_console() {
  if (quitting_) return false;
  if (tools_.host.has_window(ConsoleWindows::main))
    tools_.host.show_window(ConsoleWindows::main);
  else if (phase_ == Phase::running)
    open_console();
  else
    splash_.show();
  return true;
}

void Supervisor::open_console() {
  const uint64_t console = ++console_;
  const auto opened = consoles_.open_main(
      address_,
      [this, console] {
        loaded_console_ = console;
        handle_console_loaded();
      },
      [this] { return may_close_console(); });
  if (!opened)
    return show_error(ErrorPage::page_load_timeout,
                      texts::window_failed.fill(tools_.language, opened.error().message));

  // The first has the rest of the start's time. One that takes another's place later has as much anew.
  const auto passed = std::exchange(console_seen_, true) ? 0ns : tools_.clock.now() - started_at_;
  const auto limit = std::max<std::chrono::nanoseconds>(start_limit - passed, 0ns);
  later(limit, [this, console, limit] {
    if (loaded_console_ >= console || console_ != console) return;
    const auto seconds =
        std::max<int64_t>(std::chrono::duration_cast<std::chrono::seconds>(limit).count(), 1);
    show_error(ErrorPage::page_load_timeout,
               with_log_path(texts::console_timeout.fill(tools_.language, seconds)));
  });
}

void Supervisor::handle_console_loaded() {
  tools_.host.show_window(ConsoleWindows::main);
  splash_.close();
}

bool Supervisor::may_close_console() {
  if (phase_ != Phase::running || quitting_) return true;
  tools_.ask_to_quit();
  return false;
}

// The console may still be loading, in a window that nobody sees yet.
void Supervisor::handle_splash_closed() {
  if (phase_ != Phase::running && tools_.host.windows().empty()) quit();
}

void Supervisor::show_error(ErrorPage page, const std::string& details) {
  const ErrorPageTexts& about = error_page_texts(page);
  phase_ = Phase::failed;
  stop_server();
  splash_.set({.status = std::string(about.title.in(tools_.language)),
               .hint = std::string(about.body.in(tools_.language)),
               .detail = read_log_tail(tools_.log_path, tools_.language, details),
               .log_path = tools_.log_path,
               .failed = true});
  splash_.show();
  close_all_but(tools_.host, Splash::label);
}

std::string Supervisor::with_log_path(const std::string& text) const {
  return fmt::format("{}\n{}{}", text, texts::log_prefix.in(tools_.language), tools_.log_path);
}

void Supervisor::later(std::chrono::nanoseconds delay, std::function<void()> step) {
  tools_.clock.after(delay, [this, generation = generation_, step = std::move(step)] {
    if (generation == generation_) step();
  });
}

}  // namespace corvid::desktop
