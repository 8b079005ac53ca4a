// A harness over a conversation in memory, with a scripted model and one tool. For tests.
#pragma once

#include <gmock/gmock.h>

#include "agent/conversation_fixture.h"
#include "ai/providers/faux.h"
#include "harness/create.h"

namespace corvid {

// Members are initialised from top to bottom, and create() in the last one reads provider and
// session, so harness has to stay below them. The session and the event sink hold `this`: a
// fixture must not be copied or moved.
struct HarnessFixture {
  std::shared_ptr<ScriptedProvider> provider = std::make_shared<ScriptedProvider>();
  // Looked up at each write, so a test can replace it after the harness exists; the default
  // accepts every entry.
  EntryWriter writer = [](const SessionEntry&) { return Result<>(); };
  SessionHandle session = std::make_shared<SessionStorage>(SessionStorageOptions{
      .session_id = "s", .writer = [this](const SessionEntry& entry) { return writer(entry); }});
  std::function<void(const AgentEvent&)> on_event = [](const AgentEvent&) {};
  HarnessHandle harness = create();

  // May be called again: each harness is built over the same session, which is how a test plays a
  // restart.
  HarnessHandle create(std::function<void(const CancelToken&)> tool_work = {}) {
    return create_agent_harness({.session = session,
                                 .settings = {.model = {.id = "m", .api = "faux", .provider = "faux"},
                                              .providers = {provider},
                                              .tools = {std::make_shared<EchoTool>(std::move(tool_work))}},
                                 .sinks = {.events = [this](const AgentEvent& event) { on_event(event); }}})
        .value();
  }

  void script(std::vector<AssistantMessage> replies) {
    for (AssistantMessage& reply : replies) provider->add_response(std::move(reply));
  }

  /// The conversation as the next request would begin it.
  std::string conversation() const { return in_short(session->branch_context().value().messages); }
};

}  // namespace corvid
