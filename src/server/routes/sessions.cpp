// Stored sessions: the list, and what is done with them.
#include "server/routes/sessions.h"
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/sessions/search.h"
#include "core/subagents/runtime.h"
#include "http/body.h"
#include "http/query.h"
#include "server/session_list.h"

namespace corvid::server {
namespace {

struct ListQuery {
  std::optional<std::string> details;
  std::optional<std::string> summary;
  static const FieldList fields;
};
constexpr Field list_query_fields[]{
    field<&ListQuery::details>("details"),
    field<&ListQuery::summary>("summary"),
};
constexpr FieldList ListQuery::fields = list_query_fields;

http::Response list_sessions_route(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ListQuery>(request));
  const Detail detail = query.details == "1" || query.summary == "0" ? Detail::full : Detail::quick;
  const auto sessions = list_sessions(state, detail, request.gone);
  if (!sessions) return internal_error_response(sessions.error());
  // One after the other, in a text that needn't grow: anything else would take much memory.
  std::string text;
  text.reserve(sessions->size() * 1024 + 1024);
  text += R"({"sessions":[)";
  for (const SessionInfo& session : *sessions) {
    if (text.back() == '}') text += ',';
    append_json(text, to_json(session));
  }
  const std::string rest = write_json({
      {"sessionListVersion", state.session_index.version()},
      {"runningSessionIds", to_json(state.sessions->running_ids())},
      {"awaitingInputSessionIds", to_json(state.sessions->waiting_ids())},
      {"completionNotificationSuppressedSessionIds", JsonArray()},
      {"sessionUiStateRevision", state.session_ui.load().revision},
      {"subagentsActiveSessionIds", to_json(state.subagents->parents_at_work())},
  });
  text.append("],").append(rest, 1);
  return json_text_response(std::move(text));
}

struct SearchQuery {
  std::optional<std::string> q;
  static const FieldList fields;
};
constexpr Field search_query_fields[]{field<&SearchQuery::q>("q")};
constexpr FieldList SearchQuery::fields = search_query_fields;

http::Response search_sessions_route(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<SearchQuery>(request));
  const std::string text = query.q.value_or("");
  const std::string_view words = trim(text);
  if (count_chars(words) > 200) return json_error_response(400, "Search query exceeds 200 characters");
  if (words.empty()) return json_response(SessionSearchResponse());
  auto sessions = find_sessions(state, Detail::full);
  if (!sessions) return internal_error_response(sessions.error());
  auto found = search_sessions(*std::move(sessions), words, state.said_text, request.gone);
  if (!found) return internal_error_response(found.error());
  std::vector<SessionInfo> matching;
  for (SessionSearchHit& hit : found->results) matching.push_back(std::move(hit.session));
  finish_sessions(state, matching, request.gone);
  for (size_t i = 0; i < matching.size(); i++) found->results[i].session = std::move(matching[i]);
  return json_response(*found);
}

http::Response get_ui_state(AppState& state, http::Request&) {
  return json_response({{"state", to_json(state.session_ui.load())}});
}

http::Response change_ui_state(AppState& state, http::Request& request) {
  const Json action = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto changed = state.session_ui.apply(action);
  if (!changed) return json_error_response(400, changed.error().message);
  return json_response({{"state", to_json(*changed)}});
}

constexpr Route rows[] = {
    {"GET", "/api/sessions", list_sessions_route},
    {"GET", "/api/sessions/{id}", get_session_detail},
    {"PATCH", "/api/sessions/{id}", rename_session},
    {"DELETE", "/api/sessions/{id}", delete_session},
    {"POST", "/api/sessions/delete", delete_sessions},
    {"POST", "/api/sessions/stats", get_session_stats},
    {"GET", "/api/sessions/search", search_sessions_route},
    {"GET", "/api/sessions/ui-state", get_ui_state},
    {"POST", "/api/sessions/ui-state", change_ui_state},
    {"POST", "/api/sessions/fork", fork_session_of_body},
    {"POST", "/api/sessions/{id}/fork", fork_session_of_path},
    {"GET", "/api/sessions/{id}/state", get_stored_session_state},
    {"GET", "/api/sessions/{id}/context", get_session_context},
    {"POST", "/api/sessions/{id}/auto-name", name_session},
    {"GET", "/api/sessions/{id}/entries", get_session_entries},
    {"GET", "/api/sessions/{id}/reference", get_session_reference},
    {"GET", "/api/sessions/{id}/entries/{entry_id}", get_session_entry},
    {"GET", "/api/sessions/{id}/entries/{entry_id}/tool-result-image", get_tool_result_image},
    {"GET", "/api/sessions/{id}/entries/{entry_id}/thinking", get_entry_thinking},
};

}  // namespace

Result<std::string, NoSession> requested_session(const AppState& state, const http::Request& request) {
  auto path = find_session_path(state.paths.sessions_dir, request.parameters[0]);
  if (!path) return std::unexpected(NoSession());
  return *std::move(path);
}

const std::span<const Route> sessions_routes = rows;

}  // namespace corvid::server
