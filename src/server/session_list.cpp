#include "server/session_list.h"

#include "core/files/listing.h"
#include "core/subagents/runtime.h"
#include "os/file_claim.h"
#include "os/remote_disks.h"

namespace corvid::server {
namespace {

/// What a file still calls active may have died with its program.
void correct_subagent_status(const AppState& state, SessionInfo& session) {
  auto* subagent = session.relation ? std::get_if<SubagentRelation>(&*session.relation) : nullptr;
  if (!subagent) return;
  const auto status = enum_value<SubagentStatus>(subagent->status);
  if (!status || is_final(*status)) return;  // what we don't know is another program's
  auto record = state.subagents ? state.subagents->find(session.id) : std::nullopt;
  // A quick list can be older than the end of the work.
  const auto file = record ? std::nullopt : file_stat_or_none(session.path);
  if (file && file->modified != session.modified) record = read_subagent_record(session.path);
  const SubagentStatus now = record ? record->status : SubagentStatus::interrupted;
  if (now == SubagentStatus::interrupted &&
      !FileClaim::take(session.path, std::chrono::milliseconds(0), CancelToken::none()))
    return;  // another program works on it
  subagent->status = enum_text(now);
}

}  // namespace

Result<std::vector<SessionInfo>> find_sessions(AppState& state, Detail detail) {
  auto sessions = TRY(state.session_index.refresh(detail));
  std::set<std::string> ids;
  std::erase_if(sessions, [&](const SessionInfo& session) { return !ids.insert(session.id).second; });
  return sessions;
}

Result<std::vector<SessionInfo>> list_sessions(AppState& state, Detail detail, const CancelToken& cancel) {
  auto sessions = TRY(find_sessions(state, detail));
  finish_sessions(state, sessions, cancel);
  return sessions;
}

void finish_sessions(AppState& state, std::vector<SessionInfo>& sessions, const CancelToken& cancel) {
  add_projects(sessions, cancel);
  allow_session_folders(state, sessions);
  for (SessionInfo& session : sessions) correct_subagent_status(state, session);
}

void allow_session_folders(AppState& state, const std::vector<SessionInfo>& sessions) {
  std::set<std::string> folders;
  const auto add = [&](const std::string& folder) {
    // A relative folder would be taken from our own.
    if (folder.starts_with('/')) folders.insert(folder);
  };
  for (const SessionInfo& session : sessions) {
    add(session.cwd);
    if (session.project_root) add(*session.project_root);
  }
  const auto allow = [&roots = state.workspace_roots](const std::string& folder, const CancelToken&) {
    if (!path_within_allowed_roots(roots, folder)) add_allowed_root(roots, folder);
  };
  RemoteDisks().look_at(folders, allow, CancelToken::none());
}

}  // namespace corvid::server
