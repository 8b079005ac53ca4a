#include "server/live_sessions.h"

namespace corvid::server {

// No session can have an agent yet.

std::vector<std::string> running_session_ids(const AppState&) {
  return {};
}

void end_live_session(AppState&, const std::string&) {}

Result<bool> rename_live_session(AppState&, const std::string&, const std::string&) {
  return false;
}

}  // namespace corvid::server
