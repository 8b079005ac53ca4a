// Agents at work in this process, with a scripted model.
#pragma once

#include <gmock/gmock.h>

#include "core/agent/agent_session.h"
#include "core/agent/live_sessions.h"
#include "harness/session/file.h"
#include "program/workshop.h"

namespace corvid::test {

class AgentsTest : public testing::Test {
 protected:
  AgentsTest() {
    const auto file =
        create_session_file(paths.sessions_dir, {.cwd = workshop.folder / "project", .id = "s"}).value();
    record_session_backend(file, AgentBackendKind::quick).value();
  }

  Json command(JsonObject members) { return sessions.open("s").value()->run_command(members).value(); }
  /// Starts the session's agent.
  std::shared_ptr<NativeBackend> backend() {
    command({{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "a-model"}});
    return std::dynamic_pointer_cast<AgentSession>(sessions.find("s"))->running_backend();
  }
  /// The body of the model's request of that number.
  Json request(size_t index) const { return parse_json(workshop.model.request(index)->body).value(); }

  const Workshop workshop;
  const AgentPaths paths = resolve_agent_paths(workshop.folder / "agent", {}).value();
  AllowedRoots roots;
  LiveSessions sessions{paths, roots, {}};
};

/// Reads events until one of that type.
inline void wait_for_event(SessionEvents::Subscription& page, std::string_view type) {
  while (std::get<SharedSessionEvent>(page.reader.next().value())->type() != type);
}

}  // namespace corvid::test
