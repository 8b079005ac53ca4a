#include "server/stream/agent_source.h"

#include "base/log.h"
#include "core/agent/registry.h"
#include "core/transcript_notices.h"
#include "harness/session/engine_message.h"
#include "harness/session/entry_line.h"
#include "server/agent_commands.h"
#include "server/engine/pool.h"
#include "server/engine/transcript.h"

namespace corvid::server {
namespace {

constexpr const char* log_target = "corvid::stream::sources";

// Null unless the event ends a message.
const AgentMessage* finished_message(const SessionEvent& event) {
  const auto* agent_event = std::get_if<AgentEvent>(&event);
  const auto* end = agent_event ? std::get_if<MessageEndEvent>(agent_event) : nullptr;
  return end ? end->message.get() : nullptr;
}

class AgentEventSource final : public ChannelSource {
 public:
  AgentEventSource(AppState& state, std::string session_id)
      : state_(state),
        session_id_(std::move(session_id)),
        events_(state.agents->events(session_id_)),
        reader_(events_->subscribe()) {}

  std::vector<Item> snapshot() override {
    const auto engine = state_.engines->find(session_id_);
    const auto session = state_.agents->find(session_id_);
    std::vector<Item> items;
    items.push_back({.payload = engine ? connected_event(engine->busy(), engine->questions())
                                       : connected_event(session && session->running())});
    return items;
  }

  void run(StreamChannel& channel, const CancelToken& cancel) override {
    while (const auto item = reader_.next(cancel)) {
      const auto* event = std::get_if<SharedSessionEvent>(&*item);
      if (!event) {
        channel.publish(R"({"type":"resync","reason":"lagged"})");
        continue;
      }
      Json json = (*event)->to_json();
      const AgentMessage* message = finished_message(**event);
      if (message && std::holds_alternative<AssistantMessage>(*message)) add_notices(json, *message);
      if (std::holds_alternative<SharedJson>(**event)) complete_engine_event(json);
      if (const auto slim = filter_agent_event(std::move(json))) channel.publish(write_json(*slim));
      if (unnamed_question_) announce_engine_question(channel);
      if (const auto* question = message ? std::get_if<UserMessage>(message) : nullptr)
        announce_entry(channel, *question);
    }
  }

 private:
  // Clients name a question by its entry, to edit it or to go back to it.
  void announce_entry(StreamChannel& channel, const UserMessage& question) {
    const auto session = state_.agents->find(session_id_);
    const auto backend = session ? session->running_backend() : nullptr;
    if (!backend) return;
    const auto entries = backend->harness().session().list_entries({.type = EntryType::message, .limit = 64});
    for (const SharedEntry& entry : entries.value_or(std::vector<SharedEntry>())) {
      const auto* stored = entry->message<UserMessage>();
      if (!stored || !(stored == &question || *stored == question)) continue;
      return announce(channel, entry->id, message_to_engine_json(question));
    }
  }

  // What the reply cost beside its tokens, if the user wants to know.
  void add_notices(Json& event, const AgentMessage& reply) {
    const auto session = state_.agents->find(session_id_);
    const auto backend = session ? session->running_backend() : nullptr;
    if (!backend) return;
    const NoticeSwitches switches = load_settings(backend->paths(), backend->place().cwd).notices;
    if (!switches.any()) return;
    const auto entries = backend->harness().session().list_entries({.forward = true});
    std::vector<Json> before;
    for (const SharedEntry& entry : entries.value_or(std::vector<SharedEntry>())) {
      const auto* stored = entry->as<MessageEntry>();
      if (stored && stored->message.get() == &reply) break;
      if (auto line = session_entry_to_file_json(*entry)) before.push_back(*std::move(line));
    }
    JsonArray notices = compute_live_transcript_notices(before, event.at("message"), switches);
    if (!notices.empty()) event.get_object()["transcriptNotices"] = std::move(notices);
  }

  // The same for the messages of an engine.
  void complete_engine_event(Json& event) {
    const Json* message = find_member(event, "message");
    if (!message || string_member(event, "type") != "message_end") return;
    const auto role = string_member(*message, "role");
    if (role == "user") unnamed_question_ = {.message = *message};
    const auto engine = role == "assistant" ? state_.engines->find(session_id_) : nullptr;
    if (!engine) return;
    JsonArray notices = transcript_.notices(state_.paths, engine->place(), *message);
    if (!notices.empty()) event.get_object()["transcriptNotices"] = std::move(notices);
  }

  // It may not be in the file yet: the next events bring further attempts.
  void announce_engine_question(StreamChannel& channel) {
    const auto engine = state_.engines->find(session_id_);
    const Json& message = unnamed_question_->message;
    const auto entry = engine ? find_question_entry(engine->place().file, message) : std::nullopt;
    if (entry) announce(channel, *entry, message);
    if (entry || ++unnamed_question_->attempts == 8) unnamed_question_.reset();
  }

  static void announce(StreamChannel& channel, const std::string& entry_id, const Json& message) {
    const Json* timestamp = find_member(message, "timestamp");
    channel.publish(write_json(JsonObject{{"type", "user_message_entry"},
                                          {"entryId", entry_id},
                                          {"timestamp", timestamp ? *timestamp : Json(nullptr)},
                                          {"message", message}}));
  }

  struct UnnamedQuestion {
    Json message;
    int attempts = 0;
  };

  AppState& state_;
  const std::string session_id_;
  const std::shared_ptr<SessionEvents> events_;
  SessionEvents::Reader reader_;
  EngineTranscript transcript_;
  std::optional<UnnamedQuestion> unnamed_question_;
};

}  // namespace

OpenedSource open_agent_source(AppState& state, const std::string& session_id) {
  const auto refuse = [&](const Error& error) {
    log_warn(log_target, "agent event channel could not open the session",
             {{"session", session_id}, {"error", error.message}});
    return std::unexpected(SubscribeError::unavailable(error.message));
  };
  const auto file = find_session_path(state.paths.sessions_dir, session_id);
  const auto header = file ? read_session_header(*file) : fail(ErrorKind::not_found, "Session not found");
  if (!header) return refuse(header.error());
  // From before the agent starts, so that nothing is missed.
  auto source = std::make_unique<AgentEventSource>(state, header->id);
  if (const auto woken = wake_agent(state, header->id); !woken) return refuse(woken.error());
  return source;
}

std::optional<Json> filter_agent_event(Json event) {
  const auto type = string_member(event, "type");
  if (!type) return event;
  if (*type == "turn_start" || *type == "turn_end" || *type == "entry_appended") return std::nullopt;
  if (*type == "agent_end") return JsonObject{{"type", "agent_end"}};
  if (*type != "message_start" && *type != "message_end") return event;
  const Json* message = find_member(event, "message");
  const auto role = message ? string_member(*message, "role") : std::nullopt;
  if (role == "system") return std::nullopt;
  if (*type == "message_end" || role == "assistant") return event;
  return JsonObject{{"type", "message_start"}, {"message", JsonObject{{"role", role.value_or("")}}}};
}

std::string connected_event(bool is_streaming, const std::vector<std::string>& pending_ui_ids) {
  return write_json(
      JsonObject{{"type", "connected"},
                 {"isStreaming", is_streaming},
                 {"pendingExtensionUiIds", JsonArray(pending_ui_ids.begin(), pending_ui_ids.end())}});
}

}  // namespace corvid::server
