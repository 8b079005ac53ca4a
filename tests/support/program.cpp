/*
 * Runs the corvid binary found beside the test's own in a temporary folder, waits until it prints
 * its address, and sends HTTP requests there. Program::Impl holds what is shared by the output
 * callbacks, the task that waits for the exit, and the test itself. start() has to learn the
 * address before url() and the requests can work. end() stops the program, then the task, and then
 * looks for processes left behind, which it knows by the folder's path in their environment.
 */
#include "support/program.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <stdexcept>

#include "base/guarded.h"
#include "base/line_splitter.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "os/file.h"
#include "os/poller.h"
#include "os/process.h"
#include "os/process_tree.h"
#include "os/temporary_folder.h"

namespace corvid::test {
namespace {

using namespace std::chrono_literals;

// Enough for a busy machine and the thread sanitizer. Nothing waits so long when all is well.
constexpr auto patience = 60s;
constexpr std::string_view listening = "corvid: listening addr=";

// The developer's own proxy has no place here.
const bool no_proxy = setenv("no_proxy", "127.0.0.1", 1) == 0;

}  // namespace

// emplace leaves a name that is already there alone, so additions win over HOME, LANG and what is
// inherited: with PATH=/x among them, PATH stays /x.
Environment clean_environment(const std::string& home, const Environment& additions) {
  Environment environment = additions;
  environment.emplace("HOME", home);
  environment.emplace("LANG", "C.UTF-8");
  for (const auto& [name, value] : current_environment())
    if (name == "PATH" || name.ends_with("SAN_OPTIONS")) environment.emplace(name, value);
  return environment;
}

// A process that can't be opened counts as ended. Otherwise an event on its descriptor within five
// seconds means the end, and an empty result means that it still runs.
bool ends_soon(pid_t id) {
  const Descriptor process = open_process(id);
  if (!process) return true;
  Poller poller;
  poller.watch(process.get(), true, false);
  return !poller.wait(std::chrono::steady_clock::now() + 5s).empty();
}

// Members are destroyed from the last to the first: tasks goes before the exit_code, process and
// output that its task and the callbacks use, and the folder goes last.
struct Program::Impl {
  TemporaryFolder folder;
  Guarded<std::string> output;
  std::string address;
  std::optional<ChildProcess> process;
  OneShot<int> exit_code;
  bool ended = false;
  TaskGroup tasks;

  std::string agent_directory;

  void start(const ProgramOptions& options);
  std::string printed() const {
    return output.with([](const std::string& text) { return text; });
  }
};

void Program::Impl::start(const ProgramOptions& options) {
  const std::string home = folder / "home";
  agent_directory = options.agent_directory.empty() ? folder / "agent" : options.agent_directory;
  create_folders(home).value();
  ProcessCommand command{.program = parent_path(absolute_normalized_path("/proc/self/exe")) + "/corvid",
                         .arguments = {"--port", "0", "--agent-dir", agent_directory},
                         .directory = home,
                         .environment = clean_environment(home, options.environment)};
  std::ranges::copy(options.arguments, std::back_inserter(command.arguments));

  // The lambdas below hold copies that share one state with this one, so what they set reaches
  // wait_for.
  const OneShot<std::string> listens;
  // Output comes in pieces that may cut a line in two. The splitter is shared so that copies of
  // the callback go on with the same unfinished line.
  const auto lines = std::make_shared<LineSplitter>([=](std::string_view line) {
    if (line.starts_with(listening)) listens.set(std::string(line.substr(listening.size())));
  });
  const auto keep = [this](std::string_view bytes) {
    output.with([&](std::string& text) { text += bytes; });
  };
  const auto keep_and_read = [=](std::string_view bytes) {
    // Kept first, so the listening line is already in the output when start() goes on.
    keep(bytes);
    lines->add(bytes);
  };
  process = ChildProcess::start(
                command, {.on_output = keep_and_read, .on_errors = keep, .left_running = LeftRunning::kept})
                .value();
  (void)tasks.start("program", [this, listens] {
    if (const auto code = process->wait(tasks.token())) exit_code.set(*code);
    // Giving up both frees whoever waits: a program that dies before it listens makes start()
    // throw without sitting out the 60 seconds.
    exit_code.abandon();
    listens.abandon();
  });
  const auto found = listens.wait_for(patience);
  if (!found) throw std::runtime_error("corvid doesn't listen. It printed:\n" + printed());
  address = *found;
}

// The mark must be in no other process's environment, the test's own included, as whatever
// contains it is killed. An environment that can't be read counts as not having it.
void expect_nothing_left_running(const std::string& mark) {
  const auto entries = list_folder("/proc").value();
  for (const FolderEntry& entry : entries) {
    const pid_t id = std::atoi(entry.name.c_str());
    const std::string about = "/proc/" + entry.name;
    const auto runs = [&] { return read_file(about + "/environ").value_or("").contains(mark); };
    // What has ended may still be listed, kept by a disk that doesn't answer.
    if (id <= 0 || !runs() || ends_soon(id) || !runs()) continue;
    // Zero bytes part the arguments in cmdline. The string is built by count because a plain "\0"
    // literal would convert to an empty one.
    const std::string command =
        replace_all(read_file(about + "/cmdline").value_or(""), std::string(1, '\0'), " ");
    ADD_FAILURE() << "A process was left running: " << command;
    kill(id, SIGKILL);
  }
}

Program::Program(const ProgramOptions& options) : impl_(std::make_unique<Impl>()) {
  impl_->start(options);
}

Program::~Program() {
  if (impl_->ended) return;
  EXPECT_EQ(end(), 0) << "corvid has ended badly. It printed:\n" << output();
}

int Program::end(int signal) {
  impl_->ended = true;
  impl_->process->signal(signal);
  const auto code = impl_->exit_code.wait_for(patience);
  if (!code) ADD_FAILURE() << "corvid hasn't ended. It printed:\n" << output();
  // The task may still be waiting for a program that ignored the signal, so it is cancelled before
  // it is waited for. Such a program is then killed below if its HOME lies in the folder, and the
  // result is -1.
  impl_->tasks.cancel();
  impl_->tasks.wait();
  // Whoever its parent is now, a process that the program has started has the folder's name there.
  expect_nothing_left_running(impl_->folder.path());
  return code.value_or(-1);
}

std::string Program::url(std::string_view path) const {
  return fmt::format("http://{}{}", impl_->address, path);
}

http::ClientResponse Program::send(http::ClientRequest request) const {
  request.url = url(request.url);
  auto response = http::send(std::move(request), impl_->tasks.token());
  if (!response) throw std::runtime_error(response.error().message + ". corvid printed:\n" + output());
  return *std::move(response);
}

Answer Program::ask(http::ClientRequest request) const {
  http::ClientResponse response = send(std::move(request));
  return {response.status(), response.headers(), response.read_all(SIZE_MAX).value()};
}

Answer Program::get(std::string path) const {
  return ask({.url = std::move(path)});
}

Answer Program::post(std::string path, const Json& body) const {
  return ask({.method = "POST",
              .url = std::move(path),
              .headers = {{"content-type", "application/json"}},
              .body = std::make_shared<const std::string>(write_json(body))});
}

Json Answer::json() const {
  return parse_json(body).value_or(nullptr);
}

// The file lists the children with spaces between them, and atoi stops at the first space: "4711
// 4712" gives 4711. With no child the result is 0.
int Program::id() const {
  return std::atoi(read_file(fmt::format("/proc/{0}/task/{0}/children", front_id())).value().c_str());
}
int Program::front_id() const {
  return impl_->process->id();
}
std::string Program::home() const {
  return impl_->folder / "home";
}
std::string Program::agent_directory() const {
  return impl_->agent_directory;
}
std::string Program::output() const {
  return impl_->printed();
}

}  // namespace corvid::test
