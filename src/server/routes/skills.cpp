#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/skills", not_built},          {"PATCH", "/api/skills", not_built},
    {"GET", "/api/skills/content", not_built},  {"POST", "/api/skills/check", not_built},
    {"POST", "/api/skills/install", not_built}, {"POST", "/api/skills/search", not_built},
    {"POST", "/api/skills/update", not_built},
};

}  // namespace

const std::span<const Route> skills_routes = rows;

}  // namespace corvid::server
