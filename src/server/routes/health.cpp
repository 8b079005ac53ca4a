#include "base/text.h"
#include "base/version.h"
#include "core/agent/live_sessions.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

http::Response get_health(AppState& state, http::Request&) {
  const WebAssetSource& source = state.asset_source;
  const Json body{
      {"ok", true},
      {"name", "corvid"},
      {"version", version},
      {"uptimeMs", state.uptime().count()},
      {"sessions", state.sessions->running_ids().size()},
      {"assets",
       {{"source", web_asset_source_label(source)},
        {"path", source.dir ? Json(to_utf8(*source.dir)) : Json(nullptr)},
        {"files", source.file_count}}},
  };
  return {.headers = {{"Content-Type", "application/json"}}, .body = write_json(body)};
}

constexpr Route rows[] = {
    {"GET", "/api/health", get_health, Waits::never},
};

}  // namespace

const std::span<const Route> health_routes = rows;

}  // namespace corvid::server
