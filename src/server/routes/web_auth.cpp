#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/web-auth", not_built},
    {"POST", "/api/web-auth", not_built},
    {"DELETE", "/api/web-auth", not_built},
};

}  // namespace

const std::span<const Route> web_auth_routes = rows;

}  // namespace corvid::server
