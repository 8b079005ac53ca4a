#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/desktop/alive", not_built},
    {"POST", "/api/desktop/alive", not_built},
    {"GET", "/api/desktop/running", not_built},
};

}  // namespace

const std::span<const Route> desktop_routes = rows;

}  // namespace corvid::server
