#include "desktop/console_windows.h"

#include <fmt/format.h>

#include "base/text.h"
#include "http/url.h"

namespace corvid::desktop {
namespace {

// By this a page knows that it runs in the window.
constexpr std::string_view mark_script = R"js((function(){
  var shell = Object.freeze({version: 1, desktop: true, platform: "linux", shell: "gtk", debug: false});
  try {
    Object.defineProperty(window, "__CORVID__", {value: shell, writable: false, configurable: false});
  } catch (e) { window.__CORVID__ = shell; }
})();)js";

// It says every second that it lives, and in which language.
constexpr std::string_view heartbeat_script = R"js((function(){
  var language = function() {
    try { var chosen = localStorage.getItem("nimbo-locale"); if (chosen) return chosen; } catch (e) {}
    return navigator.language || "";
  };
  var beat = function() {
    try {
      fetch("/api/desktop/alive?client=LABEL&lang=" + encodeURIComponent(language()),
            {method: "POST", cache: "no-store", keepalive: true}).catch(function() {});
    } catch (e) {}
  };
  beat();
  setInterval(beat, 1000);
})();)js";

std::string heartbeat_of(const std::string& label) {
  return replace_all(std::string(heartbeat_script), "LABEL", label);
}

bool opens_outside(std::string_view url) {
  const std::string scheme = to_lower_ascii(url.substr(0, url.find(':')));
  return scheme == "http" || scheme == "https" || scheme == "mailto";
}

}  // namespace

Result<> ConsoleWindows::open_main(const std::string& address, std::function<void()> on_loaded,
                                   std::function<bool()> on_close) {
  const auto url = http::parse_url("http://" + address + "/");
  if (!url) return fail("\"{}\" is no address", address);
  const std::string origin = url->origin();
  return host_.open_window({.label = main,
                            .url = url->text,
                            .size = {1280, 840},
                            .smallest = WindowSize{900, 600},
                            .visible = false,
                            .first_script = std::string(mark_script),
                            .page_script = heartbeat_of(main),
                            .on_loaded = std::move(on_loaded),
                            .on_close = std::move(on_close),
                            .on_new_window = [this, origin](const std::string& wanted) {
                              return request_window(origin, wanted);
                            }});
}

std::optional<WindowOptions> ConsoleWindows::request_window(const std::string& console_origin,
                                                            const std::string& url) {
  const auto parsed = http::parse_url(url);
  if (!parsed || parsed->origin() != console_origin) {
    if (opens_outside(url)) (void)host_.open(url);
    return std::nullopt;
  }
  const std::string label = fmt::format("corvid-window-{}", next_window_number_++);
  return WindowOptions{.label = label,
                       .url = url,
                       .size = {1200, 800},
                       .follows_page_title = true,
                       .first_script = std::string(mark_script),
                       .page_script = heartbeat_of(label),
                       .on_new_window = [this, console_origin](const std::string& next) {
                         return request_window(console_origin, next);
                       }};
}

}  // namespace corvid::desktop
