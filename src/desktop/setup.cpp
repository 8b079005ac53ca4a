#include "desktop/setup.h"

#include <cstdlib>

#include "desktop/health.h"
#include "desktop/quit.h"
#include "desktop/server_process.h"
#include "desktop/settings.h"
#include "desktop/splash.h"
#include "desktop/supervisor.h"
#include "desktop/watchdog.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid::desktop {
namespace {

constexpr std::string_view login_entry = "autostart/Corvid.desktop";

std::string settings_folder() {
  const char* folder = std::getenv("XDG_CONFIG_HOME");
  return folder && folder[0] == '/' ? folder : join_path(home_dir().value_or("/"), ".config");
}

// An earlier version could start when the person logs in. Nothing could turn that off any more.
void remove_login_entry(const std::string& data_directory) {
  const std::string entry = join_path(settings_folder(), login_entry);
  if (!exists(entry)) return;
  const auto removed = remove_file(entry);
  append_desktop_log(data_directory, removed ? "已移除旧版“开机自启动”登录项（该功能随托盘下线）"
                                             : "移除遗留开机自启动项失败：" + removed.error().message);
}

uint16_t settle_port(const std::string& data_directory) {
  const DesktopSettings settings = read_desktop_config(data_directory);
  if (settings.complete) return settings.port;
  if (const auto written = write_desktop_config(data_directory, settings.port); !written)
    append_desktop_log(data_directory, "写入桌面偏好失败：" + written.error().message);
  return settings.port;
}

}  // namespace

struct DesktopApp::Parts {
  Parts(ShellHost& host, Clock& clock, const DesktopOptions& options, const std::string& data_directory,
        uint16_t port)
      : log_path(join_path(data_directory, "corvid.log")),
        questions(host, port, options.language),
        launcher(host, {.executable = find_server_executable(options.program_folder, options.language),
                        .port = port,
                        .log_path = log_path,
                        .language = options.language,
                        .environment = options.environment}),
        confirmation(host, questions, [this] { supervisor.quit(); }),
        supervisor({.host = host,
                    .clock = clock,
                    .launcher = launcher,
                    .questions = questions,
                    .language = options.language,
                    .log_path = log_path,
                    .ask_to_quit = [this] { confirmation.ask(); }}),
        watchdog({.host = host,
                  .clock = clock,
                  .questions = questions,
                  .data_directory = data_directory,
                  .reopen = [this] { supervisor.show_console(); }}) {}

  const std::string log_path;
  HttpQuestions questions;
  ProcessLauncher launcher;
  QuitConfirmation confirmation;
  Supervisor supervisor;
  Watchdog watchdog;
};

DesktopApp::DesktopApp(ShellHost& host, Clock& clock, DesktopOptions options)
    : host_(host), clock_(clock), options_(std::move(options)) {}
DesktopApp::~DesktopApp() = default;

void DesktopApp::set_up() {
  const auto directory = data_directory();
  if (!directory)
    return show_failure(texts::no_data_directory.fill(options_.language, directory.error().message));
  if (const auto made = create_folders(*directory, secret_folder_mode); !made)
    return show_failure(
        texts::data_directory_failed.fill(options_.language, *directory, made.error().message));
  if (failure_) failure_->close();
  failure_.reset();
  const uint16_t port = settle_port(*directory);
  remove_login_entry(*directory);
  parts_ = std::make_unique<Parts>(host_, clock_, options_, *directory, port);
  parts_->watchdog.start();
  parts_->supervisor.start();
}

void DesktopApp::show_failure(const std::string& message) {
  if (!failure_) failure_ = std::make_unique<Splash>(host_, options_.language, [this] { host_.quit(); });
  failure_->set({.status = std::string(texts::startup_failed.in(options_.language)),
                 .detail = message,
                 .failed = true});
  failure_->show();
}

bool DesktopApp::show() {
  if (parts_) return parts_->supervisor.show_console();
  if (failure_) failure_->show();
  return true;
}

void DesktopApp::quit() {
  if (parts_) return parts_->supervisor.quit();
  host_.quit();
}

Result<> DesktopApp::handle_desktop_action(const std::string& action) {
  if (action == "open-log") return open_log();
  if (action == "retry")
    parts_ ? parts_->supervisor.retry() : set_up();
  else if (action == "quit")
    quit();
  else
    return std::unexpected(Error{texts::unknown_action.fill(options_.language, action), ErrorKind::invalid});
  return {};
}

Result<> DesktopApp::open_log() {
  if (!parts_) return std::unexpected(Error{std::string(texts::no_supervisor.in(options_.language))});
  const std::string& path = parts_->log_path;
  if (const auto made = append_file(path, "", secret_mode); !made)
    return std::unexpected(Error{texts::log_create_failed.fill(options_.language, made.error().message)});
  if (const auto opened = host_.open(path); !opened)
    return std::unexpected(Error{texts::open_failed.fill(options_.language, path, opened.error().message)});
  return {};
}

}  // namespace corvid::desktop
