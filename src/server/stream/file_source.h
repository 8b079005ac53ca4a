// Tells when a file changes that a page shows.
#pragma once

#include "server/state.h"
#include "server/stream/kind.h"

namespace corvid::server {

/// Refuses files outside of the allowed folders. The file need not exist.
OpenedSource open_file_source(AppState& state, const std::string& path);

}  // namespace corvid::server
