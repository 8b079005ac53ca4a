#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/files/{*path}", not_built},
    {"POST", "/api/files/{*path}", not_built},
    {"DELETE", "/api/files/{*path}", not_built},
    {"GET", "/api/file-index", not_built},
};

}  // namespace

const std::span<const Route> files_routes = rows;

}  // namespace corvid::server
