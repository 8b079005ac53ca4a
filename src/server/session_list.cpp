#include "server/session_list.h"

#include <unordered_set>

namespace corvid::server {
namespace {

/// Sub-agents live in this process only, and none is at work: what a file still calls active has died.
void mark_interrupted(SessionInfo& session) {
  auto* subagent = session.relation ? std::get_if<SubagentRelation>(&*session.relation) : nullptr;
  if (!subagent) return;
  for (const std::string_view active : {"queued", "starting", "running"})
    if (subagent->status == active) subagent->status = "interrupted";
}

}  // namespace

Result<std::vector<SessionInfo>> list_sessions(AppState& state, Detail detail, const CancelToken& cancel) {
  auto sessions = TRY(state.session_index.refresh(detail));
  finish_sessions(state, sessions, cancel);
  return sessions;
}

void finish_sessions(AppState& state, std::vector<SessionInfo>& sessions, const CancelToken& cancel) {
  add_projects(sessions, cancel);
  allow_session_folders(state, sessions);
  std::ranges::for_each(sessions, mark_interrupted);
}

void allow_session_folders(AppState& state, const std::vector<SessionInfo>& sessions) {
  std::unordered_set<std::string_view> seen;
  const auto allow = [&](const std::string& folder) {
    // A relative folder would be taken from our own.
    if (!folder.starts_with('/') || !seen.insert(folder).second) return;
    if (!path_within_allowed_roots(state.workspace_roots, folder))
      add_allowed_root(state.workspace_roots, folder);
  };
  for (const SessionInfo& session : sessions) {
    allow(session.cwd);
    if (session.project_root) allow(*session.project_root);
  }
}

}  // namespace corvid::server
