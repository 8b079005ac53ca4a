// Finding the folder to work in.
#include "base/text.h"
#include "os/path.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

http::Response get_home(AppState&, http::Request&) {
  return json_response({{"home", to_utf8(home_dir().value_or(""))}});
}

constexpr Route rows[] = {
    {"GET", "/api/home", get_home},
    {"POST", "/api/cwd/validate", not_built},
    {"GET", "/api/cwd/browse", not_built},
    {"POST", "/api/cwd/browse", not_built},
    {"GET", "/api/open-in-explorer", not_built},
    {"POST", "/api/open-in-explorer", not_built},
};

}  // namespace

const std::span<const Route> folders_routes = rows;

}  // namespace corvid::server
