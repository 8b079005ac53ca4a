#include "core/terminals/shell.h"

#include "base/text.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

// Of this program's own, and of the terminal that it was started in: programs would take that one's width,
// and tmux would open its windows there.
constexpr std::array not_inherited{"NIMBO_WEB_PASSWORD", "COLUMNS", "LINES", "TERMCAP", "TMUX",
                                   "TMUX_PANE",          "STY"};

// Accounts of services have a shell that only refuses.
bool lets_in(const std::string& shell) {
  const std::string name = file_name(shell);
  return name != "nologin" && name != "false";
}

std::vector<std::string> shell_arguments(const std::string& shell) {
  const std::string file = file_name(shell);
  const std::string name = to_lower_ascii(file.substr(0, file.rfind('.')));
  if (name == "pwsh" || name == "powershell") return {"-NoLogo"};
  // The login shell sets things up and gives its place to the one that is used.
  if (name == "bash") return {"-l", "-c", R"(exec "${BASH:-bash}" -i)"};
  return {};
}

// With git's own tools first, where it is named.
void add_git_tools(Environment& environment) {
  const auto git_home = env_text("CORVID_GIT_HOME");
  if (!git_home) return;
  std::vector<std::string> folders;
  for (const char* name : {"cmd", "bin", "usr/bin", "mingw64/bin", "ucrt64/bin"})
    if (std::string folder = join_path(*git_home, name); is_folder(folder))
      folders.push_back(std::move(folder));
  if (folders.empty()) return;
  const std::string& path = environment["PATH"];
  for (const std::string_view folder : split(path, ':'))
    if (!path.empty() && std::ranges::find(folders, folder) == folders.end()) folders.emplace_back(folder);
  environment["PATH"] = join(folders, ":");
}

}  // namespace

std::string choose_terminal_shell() {
  const std::string chosen = env_text("CORVID_TERMINAL_SHELL").value_or("");
  if (!trim(chosen).empty()) return std::string(trim(chosen));
  for (const auto& shell : {env_text("SHELL"), account_shell()})
    if (const auto found = shell && lets_in(*shell) ? find_in_path(*shell) : std::nullopt) return *found;
  return find_in_path("bash").value_or("/bin/sh");
}

ProcessCommand terminal_shell_command(const std::string& folder) {
  Environment environment = current_environment();
  for (const char* name : not_inherited) environment.erase(name);
  // The shell adds its own folders, and in its own order.
  if (const char* path = std::getenv("PATH")) environment["PATH"] = path;
  environment["TERM"] = "xterm-256color";
  environment["COLORTERM"] = "truecolor";
  environment.try_emplace("LANG", "C.UTF-8");
  add_git_tools(environment);
  const std::string shell = choose_terminal_shell();
  return {.program = shell,
          .arguments = shell_arguments(shell),
          .directory = folder,
          .environment = std::move(environment)};
}

}  // namespace corvid
