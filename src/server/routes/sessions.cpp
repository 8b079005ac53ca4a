#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/sessions", not_built},
    {"GET", "/api/sessions/{id}", not_built},
    {"PATCH", "/api/sessions/{id}", not_built},
    {"DELETE", "/api/sessions/{id}", not_built},
    {"POST", "/api/sessions/delete", not_built},
    {"POST", "/api/sessions/stats", not_built},
    {"GET", "/api/sessions/search", not_built},
    {"GET", "/api/sessions/ui-state", not_built},
    {"POST", "/api/sessions/ui-state", not_built},
    {"POST", "/api/sessions/fork", not_built},
    {"POST", "/api/sessions/{id}/fork", not_built},
    {"GET", "/api/sessions/{id}/state", not_built},
    {"GET", "/api/sessions/{id}/context", not_built},
    {"POST", "/api/sessions/{id}/auto-name", not_built},
    {"GET", "/api/sessions/{id}/entries", not_built},
    {"GET", "/api/sessions/{id}/reference", not_built},
    {"GET", "/api/sessions/{id}/entries/{entry_id}", not_built},
    {"GET", "/api/sessions/{id}/entries/{entry_id}/tool-result-image", not_built},
    {"GET", "/api/sessions/{id}/entries/{entry_id}/thinking", not_built},
};

}  // namespace

const std::span<const Route> sessions_routes = rows;

}  // namespace corvid::server
