/*
 * Folds the engine's reports and events into one JSON value for clients, with a busy flag and the
 * extension questions still open beside it. take_report replaces the whole value and fills its
 * gaps from the one before; take_event then changes single members of it. Both end in set_busy,
 * which keeps run_over in step with busy. Nothing here locks, so calls on one state must not
 * overlap.
 */
#include "server/engine/engine_state.h"

#include <algorithm>

namespace corvid::server {
namespace {

// Not every prompt has a run: some are commands of the engine's own.
constexpr std::chrono::seconds time_to_begin{1};

void set_busy(EngineState& state, bool busy) {
  if (!busy) state.run_over.cancel();
  // Renewed only on the step from idle to busy. A turn_start after agent_start finds busy set and
  // keeps the token, so whoever waits on it still hears the end of that run.
  if (busy && !state.busy) state.run_over = CancelToken();
  state.busy = busy;
}

void set_streaming(EngineState& state, bool streaming) {
  set_busy(state, streaming);
  // Either the prompt has its run now or the run has ended, so the grace in has_waiting_messages
  // is over. take_report calls set_busy directly and leaves this mark alone.
  state.prompted_at.reset();
  if (!state.value.is_object()) return;
  state.value.get_object()["isStreaming"] = streaming;
  state.value.get_object()["isPromptRunning"] = streaming;
}

}  // namespace

void EngineState::take_report(const Json& report) {
  const Json* streaming = find_member(report, "isStreaming");
  // Only a literal true counts: "yes" or a missing member means idle.
  set_busy(*this, streaming && *streaming == Json(true));
  const Json before = std::exchange(value, report);
  if (!value.is_object()) return;
  JsonObject& members = value.get_object();
  members["running"] = true;
  members["isPromptRunning"] = busy;
  members["isBashRunning"] = false;
  // What is there already stays.
  members.emplace("extensionStatuses", JsonArray());
  members.emplace("extensionWidgets", JsonArray());
  // What the report leaves out may be known from events and from the extension.
  const Json* session = members.if_contains("sessionId");
  // A report without a sessionId takes nothing over, so the queue of one session can't show up in
  // another.
  const bool same_session = session && *session == member_or_null(before, "sessionId");
  const auto known = [&](std::string_view key) { return same_session ? find_member(before, key) : nullptr; };
  // When idle, an old queue is dropped and empty lists take its place, unless the report brings
  // its own.
  const Json *queue = busy ? known("queuedMessages") : nullptr, *usage = known("contextUsage");
  members.emplace("queuedMessages",
                  queue ? *queue : Json{{"steering", JsonArray()}, {"followUp", JsonArray()}});
  members.emplace("contextUsage",
                  usage ? *usage : Json{{"percent", nullptr}, {"contextWindow", 0}, {"tokens", nullptr}});
  if (const Json* prompt = known("systemPrompt")) members.emplace("systemPrompt", *prompt);
}

std::optional<Json> EngineState::take_event(const Json& event) {
  const std::string_view type = string_member(event, "type").value_or("");
  const auto id = string_member(event, "id");
  if (type == "extension_ui_request") {
    if (!id || !is_blocking_dialog_request(event)) return std::nullopt;
    questions[std::string(*id)] = event;
    // An id that is asked again may be answered again.
    answered.erase(std::string(*id));
  } else if (type == "extension_ui_closed") {
    if (id) questions.erase(std::string(*id));
  } else if (type == "agent_start" || type == "turn_start") {
    set_streaming(*this, true);
  } else if (type == "agent_settled") {
    const Json* told = find_member(event, "aborted");
    // The exchange stands first so that the request is spent even when the event itself says
    // aborted; otherwise the next run would count as aborted too.
    const bool aborted = std::exchange(abort_requested, false) || (told && *told == Json(true));
    set_streaming(*this, false);
    questions.clear();
    return JsonObject{{"type", "prompt_done"}, {"aborted", aborted}};
  } else if (type == "queue_update" && value.is_object()) {
    value.get_object()["queuedMessages"] = {{"steering", list_member(event, "steering")},
                                            {"followUp", list_member(event, "followUp")}};
  } else if (type == "session_info_changed" && value.is_object()) {
    if (const auto name = string_member(event, "name"))
      value.get_object()["sessionName"] = *name;
    else
      value.get_object().erase("sessionName");
  }
  return std::nullopt;
}

bool EngineState::take_answer(const std::string& id) {
  questions.erase(id);
  // Ids stay here when the run ends, so a late second answer is still refused. An id that was
  // never asked gets true the first time.
  return answered.insert(id).second;
}

bool EngineState::has_waiting_messages() const {
  // A prompt taken at 10.0 s counts until 11.0 s without a run; from then on the queues decide.
  if (prompted_at && std::chrono::steady_clock::now() < *prompted_at + time_to_begin) return true;
  const Json* queued = find_member(value, "queuedMessages");
  return queued && !(list_member(*queued, "steering").empty() && list_member(*queued, "followUp").empty());
}

void EngineState::end() {
  set_streaming(*this, false);
  questions.clear();
}

Result<Json> read_response(const Json& response, std::string_view usual_failure) {
  // A response without a success flag counts as failed.
  if (!flag_member(response, "success").value_or(false))
    return fail("{}", string_member(response, "error").value_or(usual_failure));
  return member_or_null(response, "data");
}

bool is_blocking_dialog_request(const Json& event) {
  constexpr std::string_view blocking[] = {"select", "confirm", "input", "editor"};
  const auto method = string_member(event, "method");
  if (!method) return false;
  const Json* closed = find_member(event, "closed");
  if (method == "custom") return !closed || *closed != Json(true);
  return std::ranges::find(blocking, *method) != std::end(blocking);
}

}  // namespace corvid::server
