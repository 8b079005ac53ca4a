/*
 * Turns the events of a run into entries and records of the session. Every event goes through
 * settle(), which records it as frames and then stores finished messages and notes started tools.
 * Storing a reply fills results_ with its calls; the start of a call fixes the id of its result
 * there, and the result uses that id up. A reply that will be retried waits in held_back_ until
 * begin_attempt() drops it or settle_held_back() stores it.
 */
#include "harness/run/settle.h"

namespace corvid {

SettleTracker::~SettleTracker() {
  if (!agent_diagnostics_enabled()) return;
  std::string line = "RNIMBO_SETTLE_DIAGNOSTICS run_id=" + run_id_;
  for (size_t i = 0; i < phases_.size(); ++i)
    line += fmt::format(" {0}_calls={1} {0}_ns={2}", enum_text(static_cast<SettlePhase>(i)), phases_[i].calls,
                        phases_[i].ns);
  write_diagnostics(std::move(line));
}

void SettleTracker::expect_queued(const std::vector<QueuedMessage>& messages) {
  expected_.insert(expected_.end(), messages.begin(), messages.end());
}

Result<> SettleTracker::settle(const AgentEvent& event) {
  {
    // The block ends this timer before the next begins. The phases timed further down lie within
    // settle_await, so their times are part of it.
    const auto timed = time(SettlePhase::emit_handle);
    frames_.record(event);
  }
  const auto timed = time(SettlePhase::settle_await);
  if (const auto* end = std::get_if<MessageEndEvent>(&event)) return settle_message(end->message);
  if (const auto* start = std::get_if<ToolStartEvent>(&event)) return record_tool_started(*start);
  return {};
}

Result<> SettleTracker::settle_message(const SharedMessage& message) {
  // Compares pointers, not text, and looks only at the front, so the loop has to add queued
  // messages in the order in which they were announced.
  if (!expected_.empty() && expected_.front().message == message) {
    TRY(session_.append_entry({expected_.front().id, MessageEntry{message}}));
    // Removed only after the write succeeded; a refused message stays for take_unstored().
    expected_.pop_front();
    return {};
  }
  const auto* reply = std::get_if<AssistantMessage>(message.get());
  if (!reply) return store_tool_result(message);
  if (!will_retry_(*reply)) return store_reply(message);
  held_back_ = message;
  return {};
}

Result<> SettleTracker::store_reply(const SharedMessage& message) {
  const auto timed = time(SettlePhase::assistant_entry_step);
  const uint64_t stream = frames_.stream_index();
  // An id decided beforehand serves one reply; the exchange clears it.
  const std::string id = next_reply_id_.empty() ? session_.next_id() : std::exchange(next_reply_id_, {});
  // The mark comes first: whoever finds the entry knows that the frames have had their day.
  TRY(session_.append_record_entry_record(
      frames_.commit_record(stream, id), {id, MessageEntry{message}}, "main",
      {.id = session_.next_id(),
       .content = StepAttempt{
           .run_id = run_id_, .step = StepKind::assistant, .attempt = attempt_ + 1, .result_entry_id = id}}));
  {
    const auto clearing = time(SettlePhase::clear_stream);
    frames_.retire_stream(stream);
  }

  // The index counts all blocks of the reply, not just calls: with a text and two calls, the calls
  // get 1 and 2.
  results_.clear();
  const auto& content = std::get<AssistantMessage>(*message).content;
  for (uint32_t i = 0; i < content.size(); ++i)
    if (const auto* call = std::get_if<ToolCall>(&content[i])) results_[call->id] = {id, i};
  return {};
}

Result<> SettleTracker::record_tool_started(const ToolStartEvent& event) {
  const auto timed = time(SettlePhase::tool_started);
  const auto planned = results_.find(event.tool_call_id);
  if (planned == results_.end()) return {};  // its reply was stored by an earlier run
  // The result's id is chosen and recorded before the result exists, which ties the two together.
  planned->second.entry_id = session_.next_id();
  return session_.append_record(
      {.id = session_.next_id(),
       .content = ToolStarted{.run_id = run_id_,
                              .assistant_entry_id = planned->second.assistant_entry_id,
                              .tool_index = planned->second.tool_index,
                              .tool_call_id = event.tool_call_id,
                              .tool_name = event.tool_name,
                              .effective_args = event.arguments.value(),
                              .result_entry_id = planned->second.entry_id,
                              .replay = ToolReplay::never}});
}

Result<> SettleTracker::store_tool_result(const SharedMessage& message) {
  const auto timed = time(SettlePhase::tool_result_entry);
  const auto planned = results_.find(std::get<ToolResultMessage>(*message).tool_call_id);
  // Taking the id out keeps it from being used twice. A call without a noted start gets a fresh
  // one.
  std::string id = planned == results_.end() ? "" : std::exchange(planned->second.entry_id, {});
  if (id.empty()) id = session_.next_id();
  TRY(session_.append_entry({std::move(id), MessageEntry{message}}));
  return {};
}

void SettleTracker::begin_attempt(uint32_t attempt, std::string reply_entry_id) {
  // Only a reply that was held back still has frames to drop; a stored one had them retired in
  // store_reply().
  if (std::exchange(held_back_, nullptr)) frames_.retire_stream(frames_.stream_index());
  attempt_ = attempt;
  next_reply_id_ = std::move(reply_entry_id);
}

Result<> SettleTracker::settle_held_back() {
  const SharedMessage reply = std::exchange(held_back_, nullptr);
  return reply ? store_reply(reply) : Result<>();
}

std::vector<QueuedMessage> SettleTracker::take_unstored() {
  const auto unstored = std::exchange(expected_, {});
  return {unstored.begin(), unstored.end()};
}

}  // namespace corvid
