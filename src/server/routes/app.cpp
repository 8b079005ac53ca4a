// The console as an app that a browser can install.
#include "base/text.h"
#include "os/env_text.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

Json icon(std::string_view source, std::string_view sizes, std::string_view type) {
  return {{"src", source}, {"sizes", sizes}, {"type", type}, {"purpose", "any"}};
}

/// The first variable that is set decides, even when it is blank.
std::string app_name() {
  for (const char* variable : {"CORVID_APP_NAME", "NIMBO_WEB_APP_NAME"}) {
    const auto value = env_text(variable);
    if (value) return trim(*value).empty() ? "Corvid" : std::string(trim(*value));
  }
  return "Corvid";
}

http::Response get_manifest(AppState&, http::Request&) {
  const std::string name = app_name();
  const Json manifest{
      {"id", "/"},
      {"name", name},
      {"short_name", name},
      {"description", "Corvid, local web interface for the nimbo coding agent"},
      {"start_url", "/"},
      {"scope", "/"},
      {"display", "standalone"},
      {"background_color", "#ffffff"},
      {"theme_color", "#1a1a1a"},
      {"categories", {"developer", "productivity"}},
      {"lang", "en"},
      {"icons",
       {icon("/icons/corvid.svg", "any", "image/svg+xml"),
        icon("/icons/icon-192.png", "192x192", "image/png"),
        icon("/icons/icon-512.png", "512x512", "image/png")}},
  };
  return {.headers = {{"Content-Type", "application/manifest+json"}}, .body = write_json(manifest)};
}

constexpr Route rows[] = {
    {"GET", "/manifest.webmanifest", get_manifest, Waits::never},
    {"GET", "/api/app-update", not_built},
};

}  // namespace

const std::span<const Route> app_routes = rows;

}  // namespace corvid::server
