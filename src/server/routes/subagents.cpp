#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/subagents/settings", not_built},   {"PUT", "/api/subagents/settings", not_built},
    {"GET", "/api/subagents/profiles", not_built},   {"POST", "/api/subagents/profiles", not_built},
    {"PATCH", "/api/subagents/profiles", not_built}, {"DELETE", "/api/subagents/profiles", not_built},
    {"GET", "/api/subagents/{id}", not_built},       {"POST", "/api/subagents/{id}", not_built},
};

}  // namespace

const std::span<const Route> subagents_routes = rows;

}  // namespace corvid::server
