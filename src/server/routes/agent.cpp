#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"POST", "/api/agent/new", not_built},
    {"GET", "/api/agent/backends", not_built},
    {"GET", "/api/agent/running", not_built},
    {"GET", "/api/agent/debug", not_built},
    {"GET", "/api/agent/{id}", not_built},
    {"POST", "/api/agent/{id}", not_built},
    {"GET", "/api/agent/{id}/events", not_built},
    {"POST", "/api/agent/{id}/lease", not_built},
    {"GET", "/api/agent/{id}/bash-output", not_built},
};

}  // namespace

const std::span<const Route> agent_routes = rows;

}  // namespace corvid::server
