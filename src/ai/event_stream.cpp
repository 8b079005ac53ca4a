/*
 * Carries the events of a reply from a producing thread to a reading one through a queue bounded
 * in number and bytes. push_event waits for room, next_event hands out the queued events and then
 * the terminal one, and final_message discards what is queued and waits for the finished message.
 * Both ends share an EventChannel: dropping the sender without an end marks the stream as broken
 * off, and dropping the stream cancels the producer and waits for it. The sender also keeps the
 * last partial message, from which an aborted end is made.
 */
#include "ai/event_stream.h"

#include <algorithm>
#include <deque>
#include <tuple>

#include "base/task.h"

namespace corvid {

// What the two ends share.
struct EventChannel {
  struct Queued {
    AssistantMessageEvent event;
    size_t bytes;
  };

  EventChannel(const CancelToken& token, const EventStreamLimits& limits) : token(token), limits(limits) {}

  const CancelToken token;
  const EventStreamLimits limits;
  // Guards the members below; the two above are const.
  std::mutex mutex;
  std::condition_variable_any room;  // for the sender
  std::condition_variable arrived;   // for the receiver
  std::deque<Queued> queue;
  size_t queued_bytes = 0;
  // While this is set, a removal that leaves the queue half full or less notifies again, so an
  // event too large for the first room gets further chances.
  bool sender_waits = false;
  // The end has a place of its own: it must get through whatever is queued.
  std::optional<AssistantMessageEvent> terminal;
  // Stays set after next_event has handed out terminal, so later calls return at once.
  std::shared_ptr<const AssistantMessage> final_message;
  bool sender_gone = false;
  bool receiver_gone = false;
};

struct EventReceiver {
  explicit EventReceiver(const CancelToken& cancel, const EventStreamLimits& limits)
      : task(cancel), channel(std::make_shared<EventChannel>(task.token(), limits)) {}
  ~EventReceiver() {
    {
      // Let go before the wait below: the producer needs the mutex to push or to drop its sender,
      // and would deadlock otherwise.
      std::lock_guard lock(channel->mutex);
      channel->receiver_gone = true;
      channel->queue.clear();
    }
    // Wakes a sender that waits for room, as its wait watches this token.
    task.cancel();
    task.wait();
  }

  // Has to come before channel, whose initializer asks it for the token.
  TaskGroup task;
  std::shared_ptr<EventChannel> channel;
};

namespace {

size_t length(const std::optional<std::string>& text) {
  return text ? text->size() : 0;
}
size_t length(const std::optional<SharedText>& text) {
  return text ? text->size() : 0;
}

size_t estimate_bytes(const ToolCall& call) {
  return call.id.size() + call.name.size() + call.arguments.estimate_bytes() +
         length(call.thought_signature) + length(call.namespace_);
}

size_t estimate_bytes(const Content& block) {
  if (const auto* text = std::get_if<TextContent>(&block))
    return text->text.size() + length(text->text_signature);
  if (const auto* thinking = std::get_if<ThinkingContent>(&block))
    return thinking->thinking.size() + length(thinking->thinking_signature);
  if (const auto* image = std::get_if<ImageContent>(&block))
    return image->data.size() + image->mime_type.size();
  return estimate_bytes(std::get<ToolCall>(block));
}

size_t estimate_bytes(const AssistantMessage& message) {
  size_t bytes = sizeof message + message.api.size() + message.provider.size() + message.model.size() +
                 length(message.response_model) + length(message.response_id) +
                 length(message.error_message) + length(message.raw_stop_reason);
  for (const Content& block : message.content) bytes += sizeof block + estimate_bytes(block);
  return bytes;
}

// Only adds up lengths, so that an event costs the same at the end of a long reply as at its start.
// Events share most of what they are charged for; the limit is a brake, not a measurement.
size_t estimate_bytes(const AssistantMessageEvent& event) {
  size_t bytes = sizeof event + event.text.size();
  if (event.tool_call) bytes += estimate_bytes(*event.tool_call);
  if (event.message) bytes += estimate_bytes(*event.message);
  return bytes;
}

// A field missing here would make update_partial_message overlook a change in it. The tuple holds
// references, so the message has to outlive it.
auto all_but_content(const AssistantMessage& message) {
  return std::tie(message.api, message.provider, message.model, message.response_model, message.response_id,
                  message.usage, message.stop_reason, message.deferred, message.error_message,
                  message.raw_stop_reason, message.end_turn, message.timestamp);
}

// What becomes of the end of a reply when the token had fired before it.
std::shared_ptr<const AssistantMessage> aborted_message(const AssistantMessage* partial,
                                                        const AssistantMessage& last) {
  // The partial message keeps the content that had been queued; without one, just api, provider,
  // model and time are taken from the end.
  auto message =
      partial
          ? *partial
          : AssistantMessage{
                .api = last.api, .provider = last.provider, .model = last.model, .timestamp = last.timestamp};
  message.stop_reason = StopReason::aborted;
  // The error text of another kind of end is replaced, since the abort is now the reason.
  message.error_message =
      last.stop_reason == StopReason::aborted && last.error_message ? *last.error_message : "Request aborted";
  return std::make_shared<const AssistantMessage>(std::move(message));
}

}  // namespace

AssistantMessageEvent terminal_event(AssistantMessage message) {
  const bool failed = message.stop_reason == StopReason::error || message.stop_reason == StopReason::aborted;
  return {.kind = failed ? AssistantEventKind::error : AssistantEventKind::done,
          .message = std::make_shared<const AssistantMessage>(std::move(message))};
}

AssistantEventStream::AssistantEventStream(std::unique_ptr<EventReceiver> receiver)
    : receiver_(std::move(receiver)) {}
// Defaulted here, where EventReceiver is complete, as the unique_ptr needs for destroying it.
AssistantEventStream::AssistantEventStream(AssistantEventStream&&) noexcept = default;
AssistantEventStream& AssistantEventStream::operator=(AssistantEventStream&&) noexcept = default;
AssistantEventStream::~AssistantEventStream() = default;

// Blocks until there is an event or the stream is over. Gives nothing once the terminal event has
// been handed out, or when the queue is empty and the sender went away without an end.
std::optional<AssistantMessageEvent> AssistantEventStream::next_event() {
  EventChannel& channel = *receiver_->channel;
  std::unique_lock lock(channel.mutex);
  channel.arrived.wait(
      lock, [&] { return !channel.queue.empty() || channel.final_message || channel.sender_gone; });
  if (channel.queue.empty()) return std::exchange(channel.terminal, std::nullopt);
  EventChannel::Queued next = std::move(channel.queue.front());
  channel.queue.pop_front();
  channel.queued_bytes -= next.bytes;
  // A full queue empties by half before the sender goes on: changing threads costs more than events.
  if (channel.sender_waits && channel.queue.size() <= channel.limits.events / 2 &&
      channel.queued_bytes <= channel.limits.bytes / 2)
    channel.room.notify_one();
  return std::move(next.event);
}

std::shared_ptr<const AssistantMessage> AssistantEventStream::final_message() {
  EventChannel& channel = *receiver_->channel;
  std::unique_lock lock(channel.mutex);
  while (!channel.final_message && !channel.sender_gone) {
    // Cleared again on each wake-up, so that a sender that keeps pushing finds room and can reach
    // its end.
    channel.queue.clear();
    channel.queued_bytes = 0;
    channel.room.notify_one();
    channel.arrived.wait(lock);
  }
  return channel.final_message;
}

AssistantEventSender::~AssistantEventSender() {
  if (!channel_) return;
  std::lock_guard lock(channel_->mutex);
  channel_->sender_gone = true;
  channel_->arrived.notify_one();
}

const CancelToken& AssistantEventSender::token() const {
  return channel_->token;
}

// False tells the producer that the token has fired, or that the receiver was gone when the end
// came. What is pushed after the end is dropped and answered with true.
bool AssistantEventSender::push_event(AssistantMessageEvent event) {
  if (terminated_) return true;
  EventChannel& channel = *channel_;
  if (event.terminal()) {
    terminated_ = true;
    // A reply that finished in spite of the cancellation is turned into an aborted one too.
    if (token().cancelled())
      event = {.kind = AssistantEventKind::error, .message = aborted_message(partial_.get(), *event.message)};
    std::lock_guard lock(channel.mutex);
    channel.final_message = event.message;
    channel.terminal = std::move(event);
    channel.arrived.notify_one();
    return !channel.receiver_gone;
  }

  // An event larger than the limit goes alone.
  const size_t bytes = std::min(estimate_bytes(event), channel.limits.bytes);
  std::unique_lock lock(channel.mutex);
  const auto fits = [&] {
    return channel.queue.size() < channel.limits.events &&
           channel.queued_bytes + bytes <= channel.limits.bytes;
  };
  if (!fits()) {
    channel.sender_waits = true;
    channel.room.wait(lock, token().stop_token(), fits);
    channel.sender_waits = false;
  }
  // Also covers a cancellation during the wait. partial_ stays as it was, so an aborted message
  // holds no content that wasn't queued.
  if (token().cancelled()) return false;
  partial_ = event.message;
  channel.queue.push_back({std::move(event), bytes});
  channel.queued_bytes += bytes;
  channel.arrived.notify_one();
  return true;
}

void AssistantEventSender::update_partial_message(const AssistantMessage& message) {
  if (token().cancelled() || (partial_ && all_but_content(*partial_) == all_but_content(message))) return;
  AssistantMessage updated = message;
  // The content stays at that of the last queued event, as message may hold more than was queued
  // for the receiver.
  updated.content = partial_ ? partial_->content : std::vector<Content>();
  partial_ = std::make_shared<const AssistantMessage>(std::move(updated));
}

std::pair<AssistantEventSender, AssistantEventStream> new_assistant_event_stream(
    const CancelToken& cancel, const EventStreamLimits& limits) {
  auto receiver = std::make_unique<EventReceiver>(cancel, limits);
  AssistantEventSender sender(receiver->channel);
  return {std::move(sender), AssistantEventStream(std::move(receiver))};
}

// The task owns the sender, so when produce returns without an end, the sender's destructor ends
// the stream. Destroying the stream waits for produce, which therefore has to heed the sender's
// token.
AssistantEventStream start_assistant_event_stream(
    const char* name, const CancelToken& cancel,
    std::move_only_function<void(AssistantEventSender&)> produce) {
  auto receiver = std::make_unique<EventReceiver>(cancel, EventStreamLimits());
  // When nothing starts, the sender is gone at once, and the stream ends as one that broke off.
  (void)receiver->task.start(name, [sender = AssistantEventSender(receiver->channel),
                                    produce = std::move(produce)]() mutable { produce(sender); });
  return AssistantEventStream(std::move(receiver));
}

}  // namespace corvid
