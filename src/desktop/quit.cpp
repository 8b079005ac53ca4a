#include "desktop/quit.h"

#include <algorithm>
#include <utility>

#include "base/json.h"

namespace corvid::desktop {

RunningSessions read_running_sessions(const std::optional<std::string>& answer) {
  const auto json = parse_json(answer.value_or(""));
  if (!json) return {};
  const auto is_text = [](const Json& id) { return id.is_string(); };
  return {.count = static_cast<size_t>(std::ranges::count_if(list_member(*json, "sessions"), is_text)),
          .language = language_from_tag(string_member(*json, "lang").value_or(""))};
}

void QuitConfirmation::ask() {
  if (std::exchange(asking_, true)) return;
  questions_.get("/api/desktop/running",
                 [this](const auto& answer) { decide(read_running_sessions(answer)); });
}

void QuitConfirmation::decide(const RunningSessions& running) {
  if (running.count == 0) return quit_();
  host_.ask({.title = std::string(texts::quit_title.in(running.language)),
             .text = sessions_running_text(running.language, running.count),
             .confirm = std::string(texts::quit.in(running.language)),
             .cancel = std::string(texts::cancel.in(running.language))},
            [this](bool confirmed) {
              asking_ = false;
              if (confirmed) quit_();
            });
}

}  // namespace corvid::desktop
