#include "desktop/server_process.h"

#include <map>

#include "base/line_splitter.h"
#include "base/task.h"
#include "base/text.h"
#include "os/file.h"
#include "os/line_reader.h"
#include "os/path.h"
#include "os/process.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

constexpr auto time_to_end = 5s;
constexpr uint64_t large_log = 5 << 20;
constexpr size_t longest_line = 1 << 20;
constexpr uint64_t tail_size = 64 << 10;  // ample for the lines that are shown
constexpr size_t tail_lines = 20;
constexpr size_t tail_chars = 2000;

class ServerProcess final : public RunningServer {
 public:
  ServerProcess(ShellHost& host, std::string log_path, ServerListener listener)
      : host_(host), log_path_(std::move(log_path)), listener_(std::move(listener)) {}
  // Its task, the last member, ends the process.

  Result<> start(const ProcessCommand& command) {
    child_ = TRY(
        ChildProcess::start(command, {.on_output = [this](std::string_view bytes) { add(output_, bytes); },
                                      .on_errors = [this](std::string_view bytes) { add(errors_, bytes); },
                                      .takes_input = true,
                                      .grace = time_to_end,
                                      .left_running = LeftRunning::kept}));
    return task_.start("watch server", [this] { watch(); });
  }

  void stop() override { task_.cancel(); }

 private:
  void watch() {
    const Result<int> exit_code = child_->wait(task_.token());
    output_.finish();
    errors_.finish();
    write_log();
    host_.post([on_end = listener_.on_end, code = exit_code ? std::optional(*exit_code) : std::nullopt] {
      on_end(code);
    });
  }

  void add(LineSplitter& lines, std::string_view bytes) {
    lines.add(bytes);
    write_log();
  }

  void write_log() {
    if (!unwritten_.empty()) (void)append_file(log_path_, to_utf8(unwritten_), secret_mode);
    unwritten_.clear();
  }

  void log_line(std::string_view line) { (unwritten_ += line) += '\n'; }
  void take_output(std::string_view line) {
    log_line(line);
    if (auto event = parse_server_event_line(line))
      host_.post([on_event = listener_.on_event, event = *std::move(event)] { on_event(event); });
  }

  ShellHost& host_;
  const std::string log_path_;
  const ServerListener listener_;
  std::string unwritten_;
  LineSplitter output_{longest_line, [this](std::string_view line) { take_output(line); },
                       [this] { log_line(""); }, [this](std::string_view piece) { unwritten_ += piece; }};
  LineSplitter errors_{longest_line, [this](std::string_view line) { log_line(line); },
                       [this] { log_line(""); }, [this](std::string_view piece) { unwritten_ += piece; }};
  std::optional<ChildProcess> child_;
  TaskGroup task_;
};

std::unexpected<StartFailure> describe_failure(const ServerCommand& command, const Error& error) {
  const ErrorPage page = error.kind == ErrorKind::not_found           ? ErrorPage::install_incomplete
                         : error.kind == ErrorKind::permission_denied ? ErrorPage::not_executable
                                                                      : ErrorPage::spawn_failed;
  std::string_view reason = error.message;
  skip_prefix(reason, *command.executable + ": ");
  return std::unexpected(
      StartFailure{page, texts::start_failed.fill(command.language, *command.executable, reason)});
}

/// Without what colours text in a terminal.
std::string remove_escapes(std::string_view text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\x1b') {
      plain += text[i];
    } else if (i + 1 < text.size() && text[i + 1] == '[') {
      i += 2;
      while (i < text.size() && !std::isalpha(static_cast<unsigned char>(text[i]))) ++i;
    }
  }
  return plain;
}

std::vector<std::string> last_lines(const std::string& path) {
  auto file = open_file(path);
  if (!file) return {};
  const uint64_t begin = file->size > tail_size ? file->size - tail_size : 0;
  LineReader reader(*std::move(file), begin);
  std::vector<std::string> lines;
  while (reader.next().value_or(false)) {
    if (lines.size() == tail_lines) lines.erase(lines.begin());
    std::string_view line = reader.line();
    if (line.ends_with('\r')) line.remove_suffix(1);
    lines.push_back(to_utf8(line));
  }
  return lines;
}

}  // namespace

std::optional<ServerEvent> parse_server_event_line(std::string_view line) {
  if (!skip_prefix(line, "corvid: ")) return std::nullopt;
  const std::string words = collapse_whitespace(line);
  std::string_view kind;
  std::map<std::string_view, std::string_view> values;
  for (const std::string_view word : split(words, ' ')) {
    const size_t sign = word.find('=');
    if (kind.empty())
      kind = word;
    else if (sign != std::string_view::npos)
      values[word.substr(0, sign)] = word.substr(sign + 1);
  }
  if (kind == "listening" && values.contains("addr")) return Listening{std::string(values["addr"])};
  if (kind != "bind-failed") return std::nullopt;
  BindFailed failure;
  if (values.contains("addr")) failure.address = values["addr"];
  if (values.contains("kind")) failure.reason = values["kind"];
  return failure;
}

Result<std::string> find_server_executable(const std::string& folder, Language language) {
  const std::string path = join_path(folder, "corvid");
  if (exists(path) && !is_folder(path)) return path;
  return std::unexpected(Error{texts::not_found.fill(language, path), ErrorKind::not_found});
}

Result<std::unique_ptr<RunningServer>, StartFailure> ProcessLauncher::launch(ServerListener listener) {
  const std::string& log = command_.log_path;
  if (!command_.executable)
    return std::unexpected(StartFailure{ErrorPage::install_incomplete, command_.executable.error().message});
  const auto info = file_info(log);
  if (info && info->size > large_log) (void)rename_file(log, log + ".1");
  if (const auto opened = append_file(log, "", secret_mode); !opened)
    return std::unexpected(
        StartFailure{ErrorPage::spawn_failed,
                     texts::log_open_failed.fill(command_.language, log, opened.error().message)});

  auto server = std::make_unique<ServerProcess>(host_, log, std::move(listener));
  const auto started = server->start({.program = *command_.executable,
                                      .arguments = {"--hostname", "127.0.0.1", "--port",
                                                    std::to_string(command_.port), "--exit-on-stdin-eof"},
                                      .environment = command_.environment});
  if (!started) return describe_failure(command_, started.error());
  return server;
}

std::string read_log_tail(const std::string& log_path, Language language, std::string message) {
  std::string tail = remove_escapes(join(last_lines(log_path), "\n"));
  const size_t chars = count_chars(tail);
  if (chars > tail_chars) tail.erase(0, first_chars(tail, chars - tail_chars).size());
  if (tail.empty()) return message;
  return fmt::format("{}\n\n{}\n{}", message, texts::log_end.in(language), tail);
}

}  // namespace corvid::desktop
