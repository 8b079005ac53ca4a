// What the routes of stored sessions share.
#pragma once

#include "server/routes/routes.h"

namespace corvid::server {

struct NoSession {};
inline http::Response answer_for(NoSession) {
  return json_error_response(404, "Session not found");
}
/// The file of the session that the path's first part names.
Result<std::string, NoSession> requested_session(const AppState& state, const http::Request& request);

// Looking at one session: session_views.cpp.
http::Response get_session_detail(AppState& state, http::Request& request);
http::Response get_stored_session_state(AppState& state, http::Request& request);
http::Response get_session_context(AppState& state, http::Request& request);
http::Response get_session_entries(AppState& state, http::Request& request);
http::Response get_session_entry(AppState& state, http::Request& request);
http::Response get_entry_thinking(AppState& state, http::Request& request);
http::Response get_tool_result_image(AppState& state, http::Request& request);
http::Response get_session_reference(AppState& state, http::Request& request);
http::Response get_session_stats(AppState& state, http::Request& request);

// Changing what is stored: session_changes.cpp.
http::Response rename_session(AppState& state, http::Request& request);
http::Response name_session(AppState& state, http::Request& request);
http::Response delete_session(AppState& state, http::Request& request);
http::Response delete_sessions(AppState& state, http::Request& request);
http::Response fork_session_of_body(AppState& state, http::Request& request);
http::Response fork_session_of_path(AppState& state, http::Request& request);

}  // namespace corvid::server
