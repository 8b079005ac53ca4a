#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/tools/settings", not_built}, {"PUT", "/api/tools/settings", not_built},
    {"GET", "/api/http-proxy", not_built},     {"PUT", "/api/http-proxy", not_built},
    {"GET", "/api/notices", not_built},        {"PUT", "/api/notices", not_built},
    {"GET", "/api/queue-modes", not_built},    {"PUT", "/api/queue-modes", not_built},
    {"GET", "/api/project-trust", not_built},  {"POST", "/api/project-trust", not_built},
};

}  // namespace

const std::span<const Route> settings_routes = rows;

}  // namespace corvid::server
