#include "core/agent/start.h"

#include "core/sessions/info.h"
#include "harness/session/file.h"
#include "os/file.h"

namespace corvid {
namespace {

Result<StartedSession> begin(LiveSessions& sessions, const std::string& file, const NewSession& session) {
  TRY(record_session_backend(file, session.backend));
  if (session.options) TRY(record_agent_options(file, *session.options));
  for (const auto& [type, members] : session.entries) TRY(append_session_entry(file, type, members));
  StartedSession started;
  started.worker = TRY(sessions.open(file, session.choices));
  const Json command = session.first_command.value_or(nullptr);
  TRY(started.worker->wake(command));
  if (session.first_command) started.data = TRY(started.worker->run_command(command));
  return started;
}

}  // namespace

Result<StartedSession> start_session(LiveSessions& sessions, const NewSession& session) {
  const NewSessionFile file{.cwd = session.cwd, .parent_session = session.parent_session, .id = session.id};
  const std::string path = TRY(create_session_file(sessions.paths().sessions_dir, file));
  auto started = begin(sessions, path, session);
  if (!started) discard_session(sessions, file.id, path);
  return started;
}

void discard_session(LiveSessions& sessions, const std::string& id, const std::string& file) {
  sessions.remove(id, [&] {
    // A prompt may have been heard although its answer never came.
    const auto summary = summarize_session(file);
    if (!summary || summary->message_count == 0) (void)remove_file(file);
  });
}

}  // namespace corvid
