#include "server/stream/agent_source.h"

#include "base/log.h"
#include "core/agent/agent_session.h"
#include "core/agent/live_sessions.h"
#include "core/agent/reply_growth.h"
#include "core/agent/reply_notices.h"
#include "harness/session/engine_message.h"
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

// About what an event of a growing reply weighs as JSON, without writing it.
size_t estimate_size(const SessionEvent& event) {
  if (const auto* json = std::get_if<SharedJson>(&event)) return estimate_json_value_bytes(*json);
  const auto& update = std::get<MessageUpdateEvent>(std::get<AgentEvent>(event));
  return estimate_text_bytes(update.event.message->content);
}

class AgentEventSource final : public EventSource {
 public:
  AgentEventSource(AppState& state, std::string session_id, const std::string& file)
      : state_(state),
        session_id_(std::move(session_id)),
        transcript_(file),
        events_(state.sessions->events(session_id_)),
        subscription_(events_->subscribe()),
        ongoing_(subscription_.ongoing) {}

  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = connected_event(state_, session_id_)});
    for (const Json& event : ongoing_.with(std::mem_fn(&OngoingEvents::list)))
      items.push_back({.payload = write_json(event)});
    if (const auto worker = state_.sessions->find(session_id_))
      for (const auto& [id, question] : worker->questions())
        items.push_back({.payload = write_json(question)});
    return items;
  }

  void run(EventSink& channel, const CancelToken& cancel) override {
    while (!cancel.cancelled()) {
      const auto item = subscription_.reader.next_for(transcript_.until_next_look(), cancel);
      const auto* event = item ? std::get_if<SharedSessionEvent>(&*item) : nullptr;
      if (event)
        tell(channel, *event);
      else if (item)
        channel.publish(R"({"type":"resync","reason":"lagged"})");
      if (const auto asked = transcript_.next_question()) announce(channel, asked->entry_id, asked->message);
    }
  }

 private:
  void tell(EventSink& channel, const SharedSessionEvent& event) {
    // Before it is published: who joins in between is told twice rather than never.
    ongoing_.with([&](OngoingEvents& ongoing) { ongoing.take(event); });
    if (const auto news = growth_.take(event)) {
      const auto write = [event] { return write_json(event->to_json()); };
      return channel.publish_growth({write_json(*news), write, estimate_size(*event)});
    }
    Json json = event->to_json();
    const AgentMessage* message = finished_message(*event);
    if (message && std::holds_alternative<AssistantMessage>(*message)) add_notices(json, *message);
    const auto worker = state_.sessions->find(session_id_);
    if (worker && worker->kind() == AgentBackendKind::rpc)
      transcript_.complete(state_.paths, worker->place(), json);
    if (const auto slim = filter_agent_event(std::move(json))) channel.publish(write_json(*slim));
    if (const auto* question = message ? std::get_if<UserMessage>(message) : nullptr)
      announce_entry(channel, *question);
  }

  // Clients name a question by its entry, to edit it or to go back to it.
  void announce_entry(EventSink& channel, const UserMessage& question) {
    const auto backend = native_backend();
    if (!backend) return;
    const auto entries = backend->harness().session().list_entries({.type = EntryType::message, .limit = 64});
    for (const SharedEntry& entry : entries.value_or(std::vector<SharedEntry>())) {
      const auto* stored = entry->message<UserMessage>();
      if (!stored || !(stored == &question || *stored == question)) continue;
      return announce(channel, entry->id, message_to_engine_json(question));
    }
  }

  void add_notices(Json& event, const AgentMessage& reply) {
    const auto backend = native_backend();
    if (!backend) return;
    JsonArray notices = notices_.make(backend, reply, event.at("message"));
    if (!notices.empty()) event.get_object()["transcriptNotices"] = std::move(notices);
  }

  std::shared_ptr<NativeBackend> native_backend() const {
    const auto session = std::dynamic_pointer_cast<AgentSession>(state_.sessions->find(session_id_));
    return session ? session->running_backend() : nullptr;
  }

  static void announce(EventSink& channel, const std::string& entry_id, const Json& message) {
    const Json* timestamp = find_member(message, "timestamp");
    channel.publish(write_json(JsonObject{{"type", "user_message_entry"},
                                          {"entryId", entry_id},
                                          {"timestamp", timestamp ? *timestamp : Json(nullptr)},
                                          {"message", message}}));
  }

  AppState& state_;
  const std::string session_id_;
  EngineTranscript transcript_;  // begins before the events do
  const std::shared_ptr<SessionEvents> events_;
  SessionEvents::Subscription subscription_;
  Guarded<OngoingEvents> ongoing_;  // at the events that were published last
  ReplyNotices notices_;
  ReplyGrowth growth_;
};

}  // namespace

Result<std::string> find_session_id(const AppState& state, const std::string& id_or_path) {
  if (state.sessions->find(id_or_path)) return id_or_path;  // its file may come later
  const auto file = find_session_path(state.paths.sessions_dir, id_or_path);
  if (!file) return fail(ErrorKind::not_found, "Session not found");
  return TRY(read_session_header(*file)).id;
}

OpenedSource open_agent_source(AppState& state, const std::string& session_id) {
  const auto refuse = [&](const Error& error) {
    log_warn(log_target, "agent event channel could not open the session",
             {{"session", session_id}, {"error", error.message}});
    return std::unexpected(SubscribeError::unavailable(error.message));
  };
  const auto id = find_session_id(state, session_id);
  if (!id) return refuse(id.error());
  // From before the agent starts, so that nothing is missed.
  const auto worker = state.sessions->find(*id);
  const auto file = worker ? worker->place().file : find_session_path(state.paths.sessions_dir, *id);
  auto source = std::make_unique<AgentEventSource>(state, *id, file.value_or(""));
  if (const auto woken = state.sessions->wake(*id); !woken) return refuse(woken.error());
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

std::string connected_event(const AppState& state, const std::string& session_id) {
  const auto worker = state.sessions->find(session_id);
  JsonArray questions;
  if (worker)
    for (const auto& [id, question] : worker->questions()) questions.push_back(Json(id));
  return write_json(JsonObject{{"type", "connected"},
                               {"isStreaming", worker && worker->busy()},
                               {"pendingExtensionUiIds", std::move(questions)}});
}

}  // namespace corvid::server
