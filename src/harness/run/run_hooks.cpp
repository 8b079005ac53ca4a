/*
 * Stands between the agent loop and the harness during one run: it prepares and sends requests,
 * hands over queued messages and stores events before it passes them on. settled_ holds a failed
 * reply back while another attempt is allowed, and wait_for_retry() asks the same questions to
 * schedule it. window_ starts as the model's context window and shrinks after a reply that was too
 * long, which tightens the next before_request(). The first storage error cancels the run and ends
 * further storing; the caller reads it once the loop returns.
 */
#include "harness/run/run_hooks.h"

#include <algorithm>

#include "base/log.h"
#include "base/time.h"
#include "harness/compaction/compact.h"
#include "harness/compaction/window.h"
#include "harness/run/context_messages.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

// The missing provider is told as a failed reply in the stream, so the loop can treat it like an
// error from a service.
AssistantEventStream refuse_request(const Model& model) {
  auto [sender, stream] = new_assistant_event_stream(CancelToken::none());
  sender.push_event(terminal_event(new_failed_assistant_message(
      model.api, model.provider, model.id, StopReason::error,
      fmt::format("No provider registered for '{}'", model.provider), now_ms())));
  return std::move(stream);
}

}  // namespace

// Null when there is none. Tool results after the reply are passed over.
SharedMessage find_last_reply(const std::vector<SharedMessage>& messages) {
  const auto found = std::find_if(messages.rbegin(), messages.rend(), [](const SharedMessage& message) {
    return std::holds_alternative<AssistantMessage>(*message);
  });
  return found == messages.rend() ? nullptr : *found;
}

StreamOptions request_options(const AgentHarness& harness, const HarnessSettings& settings,
                              const CancelToken& cancel) {
  StreamOptions options{.cache_key = harness.session().session_id(), .cancel = cancel};
  if (settings.thinking_level != ThinkingLevel::off) options.reasoning = settings.thinking_level;
  return merge_stream_options(settings.stream, std::move(options));
}

RunHooks::RunHooks(AgentHarness& harness, const AgentHarness::Operation& run, const HarnessSettings& settings,
                   const RetryPolicy& retry)
    : harness_(harness),
      run_(run),
      settings_(settings),
      retry_(retry),
      budget_(settings.max_turns_per_run),
      settled_(harness.session(), run.id(),
               [this](const AssistantMessage& reply) {
                 // Runs later, with the counters as they are then, so the failure after the last
                 // retry is no longer held back.
                 return retry_.will_retry(reply) || will_make_room(reply);
               }),
      window_(settings.model.context_window) {}

AssistantEventStream RunHooks::stream_reply(const ProviderContext& context) {
  const Model& model = settings_.model;
  const auto provider = std::ranges::find(settings_.providers, model.provider, &ModelProvider::name);
  if (provider == settings_.providers.end()) return refuse_request(model);
  const StreamOptions options = request_options(harness_, settings_, run_.token());
  // Whatever a project's files tell the agent must leave half of the window to the conversation.
  const uint64_t room = window_ / 2 * bytes_per_token;
  if (room == 0 || !context.system_prompt || context.system_prompt->size() <= room)
    return (*provider)->stream(model, context, options);
  ProviderContext shortened = context;
  shortened.system_prompt = leave_out_middle(*context.system_prompt, room);
  return (*provider)->stream(model, shortened, options);
}

std::vector<SharedMessage> RunHooks::convert_messages(std::vector<SharedMessage> messages) {
  return repair_orphaned_tool_calls(std::move(messages));
}

std::optional<std::vector<SharedMessage>> RunHooks::before_request(
    const std::vector<SharedMessage>& messages) {
  std::optional<std::vector<SharedMessage>> changed;
  // What is flushed here was not in the loop's messages, so it is added to a copy of them for this
  // request.
  if (auto added = flush_pending_context(harness_); !added) {
    stop(std::move(added).error());
  } else if (!added->empty()) {
    changed = messages;
    std::ranges::move(*added, std::back_inserter(*changed));
  }
  // Before its first request the run has looked for itself, and had a say when that went wrong.
  if (!std::exchange(first_request_, false)) {
    // A failed compaction doesn't stop the request, which goes out with what there is. After a
    // successful one the branch is read anew and replaces the list.
    const auto compacted =
        compact_if_needed(harness_, run_, settings_, window_, changed ? *changed : messages);
    if (compacted && compacted->entry)
      if (auto context = harness_.session().branch_context()) changed = std::move(context->messages);
  }
  auto shortened = shorten(changed ? *changed : messages);
  return shortened ? shortened : changed;
}

// What no summary can help with, such as a prompt that alone is longer than the window.
std::optional<std::vector<SharedMessage>> RunHooks::shorten(
    const std::vector<SharedMessage>& messages) const {
  if (window_ == 0) return std::nullopt;
  // Tools, system prompt and a useful reply need the rest.
  const int64_t rest = fit_to_window(settings_.compaction, window_).reserve_tokens;
  // A window of 100000 with a reserve of 16000 leaves 84000 tokens to the messages. Only the
  // request is shortened, not what is stored.
  auto shortened = shorten_long_texts(messages, static_cast<int64_t>(window_) - rest);
  if (!shortened) return std::nullopt;
  const auto newest = harness_.settings();
  return newest && newest->compaction.enabled ? std::move(shortened) : std::nullopt;
}

bool RunHooks::will_make_room(const AssistantMessage& reply) const {
  constexpr uint32_t most_times = 4;
  // Changes nothing, as it is asked when the reply settles and again in wait_for_retry(). Both
  // answers must agree, and only make_room() counts.
  if (!was_too_long(reply) || times_too_long_ == most_times) return false;
  const auto newest = harness_.settings();
  return newest && newest->compaction.enabled;
}

// The window is smaller than we were told, or its tokens are shorter than we think. The next request looks
// for what fits into this one.
void RunHooks::make_room() {
  ++times_too_long_;
  const auto context = harness_.session().branch_context();
  const auto sent = static_cast<uint64_t>(context ? count_context_tokens(context->messages) : 0);
  // With a window of 200000 and 150000 tokens counted, the new one is 100000. An unknown window,
  // 0, takes the count alone: 90000 gives 60000.
  window_ = (window_ == 0 ? sent : std::min(window_, sent)) * 2 / 3;
}

// Since the run began, which goes on with its own.
bool RunHooks::settings_were_chosen() const {
  const auto newest = harness_.settings();
  return newest && newest->choices != settings_.choices;
}

// Whoever has chosen another model or other tools, and then says something, means those to hear it.
bool RunHooks::next_run_is_due() const {
  return settings_were_chosen() &&
         !harness_.queues(harness_.lock_admission()).waiting(QueueKind::steer).empty();
}

std::vector<SharedMessage> RunHooks::take_queued(QueueKind queue) {
  if (run_.token().cancelled()) return {};  // nobody would answer: they stay queued, in sight
  // What waits is left for a run that begins with the new choices.
  if (settings_were_chosen()) return {};
  const auto taken = harness_.queues(harness_.lock_admission()).take(queue);
  // Told before the loop gets them, so that settled_ can give back those that never become
  // entries.
  settled_.expect_queued(taken);
  std::vector<SharedMessage> messages;
  for (const QueuedMessage& item : taken) messages.push_back(item.message);
  return messages;
}

void RunHooks::emit(const AgentEvent& event) {
  const auto timed = settled_.time(SettlePhase::emit);
  // Settled before it is forwarded. After a storage error events still go out but are no longer
  // stored.
  if (!storage_error_)
    if (auto settled = settled_.settle(event); !settled) stop(std::move(settled).error());
  const auto forwarding = settled_.time(SettlePhase::inner_emit);
  harness_.emit(event);
}

void RunHooks::stop(Error storage_error) {
  // The first error is kept, as later ones may only follow from it.
  if (!storage_error_) storage_error_ = std::move(storage_error);
  run_.token().cancel();
}

bool RunHooks::wait_for_retry(const std::vector<SharedMessage>& new_messages) {
  const SharedMessage reply = find_last_reply(new_messages);
  if (!reply) return false;
  const auto& failed = std::get<AssistantMessage>(*reply);
  std::chrono::milliseconds delay{0};
  // A passing error uses up a retry and waits. A reply that was too long costs none and is asked
  // for again without a pause.
  if (retry_.will_retry(failed))
    delay = retry_.begin_retry(failed.asked_wait);
  else if (will_make_room(failed))
    make_room();
  else
    return false;
  // After one passing error and one reply that was too long this is 2; the record says 3, as it
  // counts the first request too.
  const uint32_t attempt = retry_.retries() + times_too_long_;
  SessionStorage& session = harness_.session();
  // Reserved before the pause, so that the record can name the entry that the next reply becomes.
  std::string reply_entry_id = session.next_id();
  const auto recorded = session.append_record(
      {.id = session.next_id(),
       .content =
           RetryPending{.run_id = run_.id(), .attempt = attempt + 1, .result_entry_id = reply_entry_id}});
  if (!recorded)
    log_warn("corvid_harness::agent_harness", "could not record a scheduled retry",
             {{"session", session.session_id()}, {"error", recorded.error().message}});
  // Told before the pause, so that a listener can abort it. Attempts to make room can exceed the
  // policy's number, so the larger of the two is shown.
  emit(RetryScheduledEvent{.attempt = attempt,
                           .max_retries = std::max(attempt, retry_.policy().max_retries),
                           .delay = delay,
                           .error_message = failed.error_message.value_or("")});
  // When the run is cancelled no attempt begins, and the failure that was held back is left for
  // the caller to settle.
  if (!run_.token().sleep_for(delay)) return false;
  settled_.begin_attempt(attempt, std::move(reply_entry_id));
  return true;
}

}  // namespace corvid
