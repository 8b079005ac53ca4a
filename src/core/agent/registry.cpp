/*
 * Keeps one shared session per id in a map behind a lock. Slow work, such as reading a file's
 * header or closing a session, is done without that lock, on a shared pointer that keeps the
 * session alive; whoever comes back to the map looks again at what it holds by then. Event
 * channels have a map of their own with weak pointers, so a channel can outlast the session that
 * used it.
 */
#include "core/agent/registry.h"

#include "harness/session/file.h"

namespace corvid {

AgentSessionRegistry::Session AgentSessionRegistry::find(const std::string& id) const {
  return sessions_.with([&](const Sessions& sessions) {
    const auto found = sessions.find(id);
    return found == sessions.end() ? nullptr : found->second;
  });
}

Result<AgentSessionRegistry::Session> AgentSessionRegistry::open(const std::string& id) {
  // The mark is set under the lock: who closes idle sessions looks at it there.
  const auto use = [](const Sessions& sessions, const std::string& id) -> Session {
    const auto found = sessions.find(id);
    if (found == sessions.end()) return nullptr;
    found->second->touch();
    return found->second;
  };
  // Goes round again after a closed session was forgotten: the next look finds nothing under the
  // id, or a session that another thread has opened since.
  while (true) {
    Session session = sessions_.with([&](const Sessions& sessions) { return use(sessions, id); });
    if (!session) {
      const auto file = find_session_path(paths_.sessions_dir, id);
      if (!file) return fail(ErrorKind::not_found, "Session not found");
      const SessionHeader header = TRY(read_session_header(*file));
      // Comes before the session is in the map, so whoever gets it from there finds its folder
      // allowed already.
      add_allowed_root(workspace_roots_, header.cwd);
      const auto opened =
          std::make_shared<AgentSession>(SessionPlace{.id = header.id, .file = *file, .cwd = header.cwd},
                                         BackendSurroundings{.paths = paths_,
                                                             .workspace_roots = workspace_roots_,
                                                             .tool_sources = tool_sources_,
                                                             .events = events(header.id)});
      // Another may have opened it meanwhile: one file has one session.
      session = sessions_.with([&](Sessions& sessions) {
        // Leaves an entry that is there as it is: when two threads open "s" together, both get the
        // session of the first, and the second's object goes away before it has started an agent.
        sessions.try_emplace(header.id, opened);
        return use(sessions, header.id);
      });
    }
    if (!session->closed()) return session;
    session->close();  // waits until the file is free
    forget(session);
  }
}

std::vector<AgentSessionRegistry::Session> AgentSessionRegistry::all() const {
  // A copy, so that callers can query the sessions without holding the registry's lock.
  return sessions_.with([](const Sessions& sessions) {
    std::vector<Session> list;
    for (const auto& [id, session] : sessions) list.push_back(session);
    return list;
  });
}

std::vector<std::string> AgentSessionRegistry::ids() const {
  std::vector<std::string> ids;
  for (const Session& session : all()) ids.push_back(session->place().id);
  return ids;
}

std::vector<std::string> AgentSessionRegistry::running_ids() const {
  std::vector<std::string> ids;
  for (const Session& session : all())
    if (session->running()) ids.push_back(session->place().id);
  return ids;
}

// Only that very session: the id may belong to a new one already.
void AgentSessionRegistry::forget(const Session& session) {
  sessions_.with([&](Sessions& sessions) {
    const auto found = sessions.find(session->place().id);
    if (found != sessions.end() && found->second == session) sessions.erase(found);
  });
}

void AgentSessionRegistry::remove(const std::string& id) {
  const Session session = find(id);
  if (!session) return;
  // Waits for the run to end, hence without the map's lock. An open() that comes meanwhile finds
  // the closed session and waits in close() too.
  session->close();
  forget(session);
}

std::vector<std::string> AgentSessionRegistry::remove_idle(std::chrono::nanoseconds limit) {
  std::vector<std::string> removed;
  if (limit <= std::chrono::nanoseconds::zero()) return removed;
  std::vector<Session> idle;
  sessions_.with([&](Sessions& sessions) {
    // Checks and takes out under the same lock in which open() sets the mark, so a session that
    // was given out a moment ago counts as fresh and stays.
    std::erase_if(sessions, [&](const auto& entry) {
      const Session& session = entry.second;
      if (session->running() || session->idle_time() < limit) return false;
      idle.push_back(session);
      return true;
    });
  });
  for (const Session& session : idle) {
    session->close();
    removed.push_back(session->place().id);
  }
  return removed;
}

void AgentSessionRegistry::stop_all() {
  for (const Session& session : all())
    if (const auto backend = session->running_backend()) backend->stop();
}

std::shared_ptr<SessionEvents> AgentSessionRegistry::events(const std::string& id) {
  return events_.with([&](auto& all) {
    // Drops the channels that nobody holds any more; otherwise the map would keep an entry for
    // each id that was ever asked for.
    std::erase_if(all, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<SessionEvents>& known = all[id];
    auto events = known.lock();
    if (!events) known = events = std::make_shared<SessionEvents>();
    return events;
  });
}

}  // namespace corvid
