#include "desktop/splash.h"

#include "base/json.h"

namespace corvid::desktop {
namespace {

std::string json_text(const std::optional<std::string>& text) {
  return text ? write_json(Json(*text)) : "null";
}

}  // namespace

std::string splash_script(const SplashState& state, Language language) {
  const auto text = [&](const Text& wanted) { return json_text(std::string(wanted.in(language))); };
  return fmt::format(
      "window.corvidSetStrings && window.corvidSetStrings({{retry:{},openLog:{},quit:{},logPrefix:{}}});"
      "window.corvidSetStatus && window.corvidSetStatus({}, {}, {}, {}, {});",
      text(texts::retry), text(texts::open_log), text(texts::quit), text(texts::log_prefix),
      json_text(state.status), json_text(state.hint), json_text(state.detail), state.failed,
      json_text(state.log_path));
}

void Splash::show() {
  if (host_.has_window(label)) {
    host_.show_window(label);
  } else {
    // Without a window there is nowhere to say that there is none.
    (void)host_.open_window({.label = label,
                             .size = {520, 380},
                             .resizable = false,
                             .on_loaded = [this] { push(); },
                             .on_close =
                                 [this] {
                                   host_.post(on_close_);
                                   return true;
                                 }});
  }
  push();
}

void Splash::set(SplashState state) {
  state_ = std::move(state);
  push();
}

}  // namespace corvid::desktop
