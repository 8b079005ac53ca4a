#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/auth/providers", not_built},
    {"GET", "/api/auth/login/{provider}", not_built},
    {"POST", "/api/auth/login/{provider}", not_built},
    {"POST", "/api/auth/logout/{provider}", not_built},
    {"POST", "/api/auth/api-key/{provider}", not_built},
    {"DELETE", "/api/auth/api-key/{provider}", not_built},
};

}  // namespace

const std::span<const Route> provider_login_routes = rows;

}  // namespace corvid::server
