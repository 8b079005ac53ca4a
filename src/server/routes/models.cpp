#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/models", not_built},
    {"PUT", "/api/models/default", not_built},
    {"GET", "/api/models/enabled", not_built},
    {"PUT", "/api/models/enabled", not_built},
    {"POST", "/api/models/refresh", not_built},
    {"GET", "/api/models-config", not_built},
    {"PUT", "/api/models-config", not_built},
    {"GET", "/api/models-config/catalog", not_built},
    {"POST", "/api/models-config/discover", not_built},
    {"POST", "/api/models-config/test", not_built},
    {"POST", "/api/provider-usage/query", not_built},
};

}  // namespace

const std::span<const Route> models_routes = rows;

}  // namespace corvid::server
