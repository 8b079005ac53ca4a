#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/mcp", not_built},
    {"POST", "/api/mcp", not_built},
    {"POST", "/api/mcp/test", not_built},
    {"POST", "/api/mcp/sign-in", not_built},
    {"GET", "/api/mcp/sign-in/{flow_id}", not_built},
    {"POST", "/api/mcp/sign-in/{flow_id}", not_built},
    {"DELETE", "/api/mcp/sign-in/{flow_id}", not_built},
    {"GET", "/api/mcp/oauth/callback", not_built},
};

}  // namespace

const std::span<const Route> mcp_routes = rows;

}  // namespace corvid::server
