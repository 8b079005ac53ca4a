// Everything that the server holds of agent sessions and of those who follow them, for whoever looks for a
// fault.
#include <set>

#include "base/time.h"
#include "core/agent/agent_session.h"
#include "http/query.h"
#include "server/engine/worker.h"
#include "server/routes/agent.h"
#include "server/stream/statistics.h"

namespace corvid::server {
namespace {

using Streams = std::vector<StreamSubscriberRegistry::Stream>;

/// The workers of one sort.
template <class Worker>
std::vector<std::shared_ptr<Worker>> workers(const AppState& state) {
  std::vector<std::shared_ptr<Worker>> list;
  // The cast gives null for a worker of another sort, which is then skipped. The list shares
  // ownership, so a worker in it stays alive while the answer is written, even if its session is
  // closed meanwhile.
  for (const auto& worker : state.sessions->all())
    if (auto one = std::dynamic_pointer_cast<Worker>(worker)) list.push_back(std::move(one));
  return list;
}

// Null in two cases: the id has no worker, or its worker is of another sort. Callers can't tell
// them apart and report both as no session.
std::shared_ptr<AgentSession> native_session(const AppState& state, const std::string& id) {
  return std::dynamic_pointer_cast<AgentSession>(state.sessions->find(id));
}

struct DebugQuery {
  std::optional<std::string> session;
  static const FieldList fields;
};
constexpr Field debug_query_fields[]{field<&DebugQuery::session>("session")};
constexpr FieldList DebugQuery::fields = debug_query_fields;

uint64_t count_streams(const Streams& streams, EventStreamKind kind) {
  return std::ranges::count(streams, kind, &StreamSubscriberRegistry::Stream::kind);
}

// The kind is compared as well as the target, so a terminal or file stream isn't counted even if
// its target reads like the id.
Streams streams_of(const Streams& streams, const std::string& session_id) {
  Streams own;
  for (const StreamSubscriberRegistry::Stream& stream : streams)
    if (stream.kind == EventStreamKind::agent && stream.target == session_id) own.push_back(stream);
  return own;
}

// Pages.

std::vector<JsonObject> event_stream_pages(const Streams& streams) {
  // One page for each holder. Streams whose client names no holder all fall under the empty
  // optional and so share a single page.
  std::map<std::optional<std::string>, JsonObject> pages;
  for (const StreamSubscriberRegistry::Stream& stream : streams) {
    // Indexed by the number of the stream's kind, so the order must match EventStreamKind. A new
    // kind needs its key here, or the index runs past the end.
    constexpr std::array keys{"agent", "terminal", "fileWatch", "auth"};
    // The client's data are taken from the holder's first stream; further streams of that holder
    // only raise the counts.
    const auto [page, is_new] = pages.try_emplace(stream.client.holder, client_json(stream.client));
    // These three counts are present even at 0. The auth count isn't, and appears with the first
    // such stream.
    if (is_new)
      for (const char* key : {"agent", "terminal", "fileWatch"}) page->second[key] = 0;
    Json& count = page->second[keys[static_cast<size_t>(stream.kind)]];
    // A key that was just created is null and counts as 0, so the first auth stream gives 1 and
    // the second gives 2.
    count = (count.is_null() ? 0 : count.to_number<int64_t>()) + 1;
  }
  std::vector<JsonObject> list;
  for (auto& [holder, page] : pages) list.push_back(std::move(page));
  return list;
}

// Adds the counts of other to page, for a holder that has streams of both sorts.
void merge_page(JsonObject& page, const JsonObject& other) {
  const auto count_in = [](const JsonObject& json, std::string_view key) {
    // A missing count is taken as 0, since a page needn't have all four keys.
    const Json* count = json.if_contains(key);
    return count ? count->to_number<int64_t>() : 0;
  };
  for (const char* key : {"agent", "terminal", "fileWatch", "auth"}) {
    const int64_t sum = count_in(page, key) + count_in(other, key);
    // With 2 terminals in one page and 1 in the other the sum is 3. A sum of 0 is written only
    // over a key that is there already, so a page without auth streams doesn't gain an auth
    // member.
    if (sum > 0 || page.contains(key)) page[key] = sum;
  }
  // What page knows wins, and other only fills in a null. The page must have both members, because
  // at doesn't create them.
  for (const char* key : {"address", "client"})
    if (page.at(key).is_null()) page[key] = other.at(key);
}

/// A page may have streams of both sorts.
JsonArray all_pages(const StreamHub& hub, const Streams& streams) {
  // Keyed by plain text, so pages with a null holder from both sorts land under one key and are
  // merged.
  std::map<std::string, JsonObject> pages;
  // The event streams come first, so where both sorts know a holder, their address and client are
  // kept.
  for (const auto& part : {event_stream_pages(streams), stream_pages(hub)})
    for (const JsonObject& page : part) {
      const Json& holder = page.at("holder");
      const auto [known, is_new] =
          pages.try_emplace(holder.is_null() ? "" : std::string(holder.get_string()), page);
      if (!is_new) merge_page(known->second, page);
    }
  JsonArray list;
  for (auto& [holder, page] : pages) list.push_back(std::move(page));
  return list;
}

// Sessions. Members that never change are part of the form.

Json session_summary(const AppState& state, const Streams& streams, const std::string& id) {
  const auto session = native_session(state, id);
  // An id without a session still gets a full summary, with state "none" and running false. The
  // eventStreams member adds both sorts of followers: 2 event streams and 1 client of the hub give
  // 3.
  return {{"sessionId", id},
          {"state", session ? "alive" : "none"},
          {"running", session && session->busy()},
          {"awaitingInput", false},
          {"subagent", false},
          {"eventStreams", streams_of(streams, id).size() + agent_channel_clients(*state.streams, id).size()},
          {"providers", 0},
          {"nextIdleCheckAt", nullptr},
          {"forcedByStop", false},
          {"starts", session ? 1 : 0}};
}

// The caller must have a live session, as state is always "alive" here. The count of listeners is
// passed in because the session isn't asked for it.
Json activity_of(const AppState& state, const AgentSession& session, size_t listeners) {
  const Json now = session.state(SystemPrompt::left_out);
  const Json& queued = now.at("queuedMessages");
  // queuedMessages is the sum of both queues: 2 steering messages and 1 follow-up give 3.
  const JsonObject run{
      {"running", session.busy()},
      {"streaming", now.at("isStreaming")},
      {"promptRunning", now.at("isPromptRunning")},
      {"pendingPrompts", 0},
      {"bashRunning", now.at("isBashRunning")},
      {"compacting", now.at("isCompacting")},
      {"retrying", false},
      {"queuedMessages", queued.at("steering").as_array().size() + queued.at("followUp").as_array().size()},
      {"waitingForMcp", false},
      {"runningTools", 0},
      {"mutatingCommands", 0},
      {"replacement", nullptr}};
  // Both createdAt and startedAt are the time at which the session was opened.
  return {{"sessionId", session.place().id},
          {"state", "alive"},
          {"stale", false},
          {"subagent", false},
          {"chatOnly", false},
          {"createdAt", session.opened_at()},
          {"startedAt", session.opened_at()},
          {"closingAt", nullptr},
          {"extensions", "none"},
          {"run", run},
          {"idle",
           {{"timeoutMs", state.idle_timeout.count()},
            {"nextCheckAt", nullptr},
            {"lastResetAt", nullptr},
            {"forcedByStop", false}}},
          {"awaitingInput", false},
          {"pendingUiRequests", 0},
          {"customUis", 0},
          {"eventListeners", listeners},
          {"lastEvent", nullptr},
          {"lastCommand", nullptr}};
}

// The id may be one without a session: then wrapper is null, but its followers are still listed.
Json session_details(const AppState& state, const Streams& streams, const std::string& id) {
  const auto session = native_session(state, id);
  const Streams own = streams_of(streams, id);
  JsonArray followers;
  // The "sse" tells these followers from the hub's clients, which are appended after them in the
  // same array.
  for (const StreamSubscriberRegistry::Stream& stream : own)
    followers.push_back(stream_json(stream.client, stream.times, "sse"));
  for (Json& client : agent_channel_clients(*state.streams, id)) followers.push_back(std::move(client));
  // The wrapper's listeners are the server-sent streams alone, while eventStreams lists the hub's
  // clients too.
  return {{"sessionId", id},
          {"wrapper", session ? activity_of(state, *session, own.size()) : Json()},
          {"lifecycle", nullptr},
          {"starting", false},
          {"providers", JsonArray()},
          {"eventStreams", std::move(followers)},
          {"subagents", {{"active", false}, {"runs", JsonArray()}, {"notifications", JsonArray()}}},
          {"mcp", nullptr}};
}

// Joins the ids from three places: live sessions, channels of the hub, and targets of agent
// streams. So an id that is merely followed shows up too. The set lists each id once, in sorted
// order.
JsonArray all_sessions(const AppState& state, const Streams& streams) {
  std::set<std::string> ids;
  for (const auto& session : workers<AgentSession>(state)) ids.insert(session->place().id);
  for (std::string& id : state.streams->agent_channel_ids()) ids.insert(std::move(id));
  for (const StreamSubscriberRegistry::Stream& stream : streams)
    if (stream.kind == EventStreamKind::agent) ids.insert(stream.target);
  JsonArray list;
  for (const std::string& id : ids) list.push_back(session_summary(state, streams, id));
  return list;
}

Json server_json(const AppState& state, const Streams& streams) {
  SubscriberCounts followers = count_subscribers(*state.streams);
  const uint64_t agent_streams = count_streams(streams, EventStreamKind::agent);
  // Fetched once, so that the count and the number of exited terminals speak of the same list.
  const auto terminals = state.terminals.list();
  // Followers over the hub only; streamTotal adds the server-sent ones. With 2 agent, 1 terminal
  // and 1 file followers this is 4, and 3 server-sent streams make a total of 7.
  const uint64_t over_socket = followers["agent"] + followers["terminal"] + followers["file"];
  // heartbeatMs repeats the 30 seconds of heartbeat_interval in agent_events.cpp and must be
  // changed together with it. The total in eventStreams counts agent followers of both sorts,
  // whereas sseTotal counts server-sent streams of all kinds.
  return {{"startedAt", state.started_at_ms},
          {"idleTimeoutMs", state.idle_timeout.count()},
          {"heartbeatMs", 30'000},
          {"wrappers", {{"alive", workers<AgentSession>(state).size()}, {"closing", 0}, {"starting", 0}}},
          {"eventStreams", JsonObject{{"total", agent_streams + followers["agent"]}}},
          {"sseTotal", streams.size()},
          {"busTotal", over_socket},
          {"streamTotal", over_socket + streams.size()},
          {"pages", all_pages(*state.streams, streams)},
          {"fileWatches", count_streams(streams, EventStreamKind::file_watch)},
          {"terminals",
           {{"count", terminals.size()},
            {"listeners", count_streams(streams, EventStreamKind::terminal)},
            {"detached", 0},
            {"exited", std::ranges::count_if(terminals, [](const auto& one) { return one->exited(); })},
            {"nextCleanupAt", nullptr}}}};
}

}  // namespace

http::Response get_agent_debug(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<DebugQuery>(request));
  // Taken once and handed to every part that counts streams, so that the parts of one answer agree
  // even while streams come and go.
  const Streams streams = state.stream_subscribers.list();
  JsonArray engines;
  for (const auto& engine : workers<EngineWorker>(state)) engines.push_back(engine->debug_info());
  // Without the session parameter the session member is null; the other parts don't depend on it.
  return json_response({{"now", now_ms()},
                        {"server", server_json(state, streams)},
                        {"hub", stream_stats_json(*state.streams)},
                        {"sessions", all_sessions(state, streams)},
                        {"session", query.session ? session_details(state, streams, *query.session) : Json()},
                        {"nimboRpc", std::move(engines)}});
}

}  // namespace corvid::server
