#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/stream", not_built},
};

}  // namespace

const std::span<const Route> stream_routes = rows;

}  // namespace corvid::server
