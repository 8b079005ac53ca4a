#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/plugins", not_built},
    {"POST", "/api/plugins", not_built},
    {"POST", "/api/plugins/check", not_built},
};

}  // namespace

const std::span<const Route> plugins_routes = rows;

}  // namespace corvid::server
