#include "os/search_path.h"

#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "base/text.h"
#include "os/path.h"
#include "os/process.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr auto longest_answer = 5s;
// Counted from the question: a shell that hangs holds up nobody who comes later.
constexpr auto longest_wait = 2s;

// Start-up files may print something as well.
constexpr std::string_view mark = "The folders of PATH:";

struct Learned {
  std::mutex mutex;
  std::condition_variable_any changed;
  std::optional<std::chrono::steady_clock::time_point> asked;  // nothing: nobody waits for an answer
  std::string folders;                                         // each with a ":" in front
};

Learned& learned() {
  static Learned& learned = *new Learned;  // others may ask until the very end
  return learned;
}

std::string own_path() {
  const char* path = std::getenv("PATH");
  return path ? path : "";
}

std::string ask_shell(const std::string& shell, const CancelToken& cancel) {
  const ProcessCommand command{.program = shell,
                               .arguments = {"-i", "-c", fmt::format("echo; echo '{}'; printenv PATH", mark)},
                               .directory = home_dir().value_or("/"),
                               .environment = inherited_shell_env()};
  const auto answer =
      run_process(command, {.timeout = longest_answer, .output = 1 << 20, .errors = 0}, cancel);
  const std::string_view output = answer ? std::string_view(answer->output) : std::string_view();
  const size_t at = output.rfind(fmt::format("\n{}\n", mark));
  if (at == output.npos) return "";
  const std::string_view path = output.substr(at + mark.size() + 2);
  return std::string(path.substr(0, path.find('\n')));
}

std::string new_folders(std::string_view path) {
  const std::string own = own_path();
  std::string added;
  for (const std::string_view folder : split(path, ':'))
    if (!std::ranges::count(split(own, ':'), folder)) (added += ':') += folder;
  return added;
}

}  // namespace

std::string absolute_folders(std::string_view path) {
  std::string folders;
  for (const std::string_view folder : split(path, ':'))
    if (folder.starts_with('/')) (folders += folders.empty() ? "" : ":") += folder;
  return folders;
}

std::string search_path() {
  const std::lock_guard lock(learned().mutex);
  return absolute_folders(own_path() + learned().folders);
}

void learn_search_path(const std::string& shell, TaskGroup& tasks) {
  {
    const std::lock_guard lock(learned().mutex);
    learned().asked = std::chrono::steady_clock::now();
  }
  const auto asks = tasks.start("ask shell", [shell, &tasks] {
    std::string folders = new_folders(ask_shell(shell, tasks.token()));
    const std::lock_guard lock(learned().mutex);
    learned().folders = std::move(folders);
    learned().asked.reset();
    learned().changed.notify_all();
  });
  if (asks) return;
  const std::lock_guard lock(learned().mutex);
  learned().asked.reset();
}

void await_search_path(const CancelToken& cancel) {
  std::unique_lock lock(learned().mutex);
  if (const auto asked = learned().asked)
    learned().changed.wait_until(lock, cancel.stop_token(), *asked + longest_wait,
                                 [] { return !learned().asked; });
}

bool is_search_path_whole() {
  const std::lock_guard lock(learned().mutex);
  return !learned().asked;
}

}  // namespace corvid
