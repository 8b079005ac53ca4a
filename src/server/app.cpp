#include "server/app.h"

#include "base/text.h"
#include "http/compress.h"
#include "http/query.h"
#include "os/path.h"
#include "os/remote_disks.h"
#include "server/auth.h"
#include "server/responses.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

bool is_api_path(std::string_view path) {
  return path == "/api" || path.starts_with("/api/");
}

/// Browsers ask again by themselves. When the server has started anew meanwhile, it can't know what the one
/// before it has done: pages say how long the one that they mean has run.
bool is_meant_for_another_run(const AppState& state, const http::Request& request) {
  constexpr auto drift = 1s;  // of two clocks, in a day or so
  const auto meant = parse_unsigned(request.headers.get("Server-Uptime"));
  return meant && *meant > static_cast<uint64_t>((state.uptime() + drift).count());
}

struct PlacesQuery {
  std::optional<std::string> cwd, path, root, file_path;
  static const FieldList fields;
};
constexpr Field places_query_fields[]{
    field<&PlacesQuery::cwd>("cwd"),
    field<&PlacesQuery::path>("path"),
    field<&PlacesQuery::root>("root"),
    field<&PlacesQuery::file_path>("filePath"),
};
constexpr FieldList PlacesQuery::fields = places_query_fields;

/// The files and folders that a request names, and that its handler may look at.
std::vector<std::string> places_in(const Route& route, const http::Request& request) {
  std::vector<std::string> places;
  if (route.path.ends_with("{*path}")) places.push_back('/' + request.parameters[0]);
  if (const auto query = http::read_query<PlacesQuery>(request))
    for (const auto& place : {query->cwd, query->path, query->root, query->file_path})
      if (place) places.push_back(expand_tilde(*place));
  if (const auto body = parse_json(request.body))
    for (const char* name : {"cwd", "path", "filePath", "destination", "target", "source", "package"})
      if (const auto place = text_member(*body, name)) places.push_back(expand_tilde(*place));
  std::erase_if(places, [](const std::string& place) { return !place.starts_with('/'); });
  return places;
}

/// A browser has few connections, and some that wait for ever would hold up all that it asks.
Result<void, http::Response> expect_disks(const Route& route, const http::Request& request) {
  if (RemoteDisks().none()) return {};
  for (const std::string& place : places_in(route, request)) TRY(expect_disk(place, request.gone));
  return {};
}

}  // namespace

void apply_response_headers(std::string_view path, http::Headers& headers) {
  // Browsers then keep the bytes from pages of other ports. Without HTTPS they don't say where a request
  // comes from, and to them a port is no other site.
  headers.set("Cross-Origin-Resource-Policy", "same-origin");
  const bool api = path.starts_with("/api/");
  if (api && path.ends_with("/events")) headers.set("Deprecation", "true");

  // A name that is no more is answered with the page, and may come back with another version of the console.
  const bool is_page = headers.get("Content-Type").starts_with("text/html");
  if (path.starts_with("/assets/") && !is_page) {
    headers.set("Cache-Control", "public, max-age=31536000, immutable");
  } else if (path == "/sw.js" || path == "/manifest.webmanifest") {
    headers.set("Cache-Control", "public, max-age=0, must-revalidate");
  } else if (!api) {
    headers.set("Cache-Control", "private, no-cache, max-age=0, must-revalidate");
  }
  // Without it a service worker reaches no page above its own folder.
  if (path == "/sw.js") headers.set("Service-Worker-Allowed", "/");
}

App::App(AppState& state) : state_(state), routes_(all_routes()) {
  for (const Route& route : routes_) router_.add(route.method, route.path);
}

std::optional<http::Response> App::admit(http::Request& request) const {
  return access_guard(state_, request);
}

bool App::immediate(const http::Request& request) const {
  const auto match = router_.match(request.method, request.path);
  if (match.row) return routes_[*match.row].waits == Waits::never;
  return !state_.asset_source.dir || is_api_path(request.path);
}

http::Response App::handle(http::Request& request) const {
  http::Response response = dispatch(request);
  apply_response_headers(request.path, response.headers);
  http::compress(request, response);
  return response;
}

http::Response App::answer(const Route& route, http::Request& request) const {
  const auto work = [&]() -> http::Response {
    if (route.waits != Waits::never) TRY_OR_ANSWER(expect_disks(route, request));
    return route.handle(state_, request);
  };
  const std::string_view name = request.headers.get("Idempotency-Key");
  // Everybody may ask for public paths: what one of them has been given is no other's.
  if (name.empty() || route.method == "GET" || is_public_path(request.path)) return work();
  // Without a text, as from something before a server that is away: pages then look what has become of it.
  if (is_meant_for_another_run(state_, request)) return {.status = 503};
  return state_.first_answers.get(
      fmt::format("{} {}?{} {}", request.method, request.path, request.query, name),
      [&](const CancelToken& gone) {
        request.gone = gone;
        return work();
      },
      request.gone);
}

http::Response App::dispatch(http::Request& request) const {
  auto match = router_.match(request.method, request.path);
  if (match.row) {
    request.parameters = std::move(match.parameters);
    return answer(routes_[*match.row], request);
  }
  if (!match.allowed_methods.empty()) {
    http::Response response = json_error_response(405, "Method not allowed");
    response.headers.set("Allow", match.allowed_methods);
    return response;
  }
  if (is_api_path(request.path)) return json_error_response(404, "Not found");
  return serve_web_console(state_.asset_source, request);
}

}  // namespace corvid::server
