/*
 * Asks the server for sessions, then for busy terminals, and either quits at once or lets the
 * person decide. asking_ stays set while this goes on, so further calls to ask() return at once;
 * it is cleared only when the person has answered.
 */
#include "desktop/quit.h"

#include <algorithm>
#include <utility>

#include "base/json.h"
#include "desktop/texts.h"

namespace corvid::desktop {
namespace {

// A busy server may take a while, and what runs there would be lost.
constexpr std::chrono::seconds patience{3};

}  // namespace

void QuitConfirmation::ask() {
  if (std::exchange(asking_, true)) return;
  questions_.get({"/api/desktop/running", patience}, [this](const auto& sessions) {
    // Without an answer about the sessions nothing is known to run, so it quits without a
    // question.
    if (!sessions) return quit_();
    questions_.get({"/api/desktop/terminals", patience},
                   [this, sessions](const auto& terminals) { decide(*sessions, terminals.value_or("")); });
  });
}

void QuitConfirmation::decide(const std::string& sessions, const std::string& terminals) {
  const Json running = parse_json(sessions).value_or(Json());
  const auto is_text = [](const Json& id) { return id.is_string(); };
  // Ids that are not strings don't count: ["a",5,"b"] gives 2.
  const auto session_count = std::ranges::count_if(list_member(running, "sessions"), is_text);
  // A missing or unreadable answer counts as 0, and the sessions alone then decide.
  const auto terminal_count =
      whole_number(member_or_null(parse_json(terminals).value_or(Json()), "busy")).value_or(0);
  if (session_count == 0 && terminal_count == 0) return quit_();

  const Language language = language_from_tag(string_member(running, "lang").value_or(""));  // the console's
  std::string text;
  if (session_count > 0) text = sessions_running_text(language, static_cast<size_t>(session_count));
  if (terminal_count > 0)
    text += (text.empty() ? "" : "\n") + terminals_running_text(language, terminal_count);
  host_.ask({.title = std::string(texts::quit_title.in(language)),
             .text = text,
             .confirm = std::string(texts::quit.in(language)),
             .cancel = std::string(texts::cancel.in(language))},
            [this](bool confirmed) {
              // Cleared for either answer, so that ask() works again after a refusal.
              asking_ = false;
              if (confirmed) quit_();
            });
}

}  // namespace corvid::desktop
