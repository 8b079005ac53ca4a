#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"POST", "/api/terminal", not_built},
    {"GET", "/api/terminal/{id}", not_built},
    {"POST", "/api/terminal/{id}", not_built},
    {"DELETE", "/api/terminal/{id}", not_built},
    {"GET", "/api/terminal/{id}/events", not_built},
};

}  // namespace

const std::span<const Route> terminal_routes = rows;

}  // namespace corvid::server
