#include "desktop/watchdog.h"

#include <fmt/format.h>

#include "base/json.h"
#include "desktop/console_windows.h"
#include "desktop/settings.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

constexpr auto pause = 2s;
constexpr auto patience = 20s;
constexpr auto long_patience = 120s;  // when new windows don't help
constexpr int rebuilds_in_a_row = 3;
constexpr uint64_t longest_silence = 8000;  // milliseconds
constexpr auto pause_before_reopening = 800ms;

std::optional<uint64_t> read_silence(const std::optional<std::string>& answer) {
  if (!answer) return std::nullopt;
  const auto json = parse_json(*answer);
  return json ? whole_number(member_or_null(*json, "ageMs")) : std::nullopt;
}

}  // namespace

void Watchdog::look_later() {
  tools_.clock.after(pause, [this] { look(); });
}

void Watchdog::look() {
  const auto now = tools_.clock.now();
  const auto wait = rebuilds_ < rebuilds_in_a_row ? patience : long_patience;
  if (!tools_.host.in_use(ConsoleWindows::main))
    in_use_since_.reset();
  else if (!in_use_since_)
    in_use_since_ = now;
  if (!in_use_since_ || now - *in_use_since_ < patience || (rebuilt_at_ && now - *rebuilt_at_ < wait))
    return look_later();
  tools_.questions.get({"/api/desktop/alive?client=main"}, [this](const auto& answer) { judge(answer); });
}

void Watchdog::judge(const std::optional<std::string>& answer) {
  const auto silence = read_silence(answer);
  // Much may have happened since we asked.
  if (!tools_.host.in_use(ConsoleWindows::main)) return look_later();
  if (!silence || *silence > longest_silence) return rebuild(silence);
  if (rebuilds_ > 0)
    append_desktop_log(tools_.data_directory,
                       fmt::format("渲染器心跳恢复（age={}ms），看门狗计数清零", *silence));
  rebuilds_ = 0;
  look_later();
}

void Watchdog::rebuild(std::optional<uint64_t> silence) {
  const std::string reason = silence ? fmt::format("{}ms 未收到心跳", *silence) : "从未收到心跳";
  append_desktop_log(tools_.data_directory,
                     fmt::format("渲染器无响应：{}，重建主窗口（连续第 {} 次）", reason, ++rebuilds_));
  rebuilt_at_ = tools_.clock.now();
  in_use_since_.reset();
  tools_.host.destroy_window(ConsoleWindows::main);
  tools_.clock.after(pause_before_reopening, [this] {
    if (!tools_.host.has_window(ConsoleWindows::main)) tools_.reopen();
    look_later();
  });
}

}  // namespace corvid::desktop
