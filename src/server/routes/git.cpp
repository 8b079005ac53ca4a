#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr Route rows[] = {
    {"GET", "/api/git/status", not_built},      {"GET", "/api/git/diff", not_built},
    {"GET", "/api/git/untracked", not_built},   {"GET", "/api/git/blob", not_built},
    {"GET", "/api/git/commit-blob", not_built}, {"GET", "/api/git/repos", not_built},
    {"GET", "/api/git/history", not_built},     {"GET", "/api/git/commit", not_built},
    {"GET", "/api/git/commit-diff", not_built}, {"GET", "/api/worktrees", not_built},
    {"POST", "/api/worktrees", not_built},      {"DELETE", "/api/worktrees", not_built},
};

}  // namespace

const std::span<const Route> git_routes = rows;

}  // namespace corvid::server
