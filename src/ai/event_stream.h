// The road of a reply, from the provider's task that receives it to the one who asked for it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "ai/message.h"
#include "base/cancel.h"

namespace corvid {

enum class AssistantEventKind : uint8_t {
  start,
  text_start,
  text_delta,
  text_end,
  thinking_start,
  thinking_delta,
  thinking_end,
  toolcall_start,
  toolcall_delta,
  toolcall_end,
  done,   // the end of a reply that succeeded
  error,  // the end of one that failed or was aborted
};
template <>
inline constexpr std::array EnumNames<AssistantEventKind>{
    EnumName{AssistantEventKind::start, "start"},
    EnumName{AssistantEventKind::text_start, "text_start"},
    EnumName{AssistantEventKind::text_delta, "text_delta"},
    EnumName{AssistantEventKind::text_end, "text_end"},
    EnumName{AssistantEventKind::thinking_start, "thinking_start"},
    EnumName{AssistantEventKind::thinking_delta, "thinking_delta"},
    EnumName{AssistantEventKind::thinking_end, "thinking_end"},
    EnumName{AssistantEventKind::toolcall_start, "toolcall_start"},
    EnumName{AssistantEventKind::toolcall_delta, "toolcall_delta"},
    EnumName{AssistantEventKind::toolcall_end, "toolcall_end"},
    EnumName{AssistantEventKind::done, "done"},
    EnumName{AssistantEventKind::error, "error"},
};

/// One step of a reply: its start, each block's start, growth and end, and the end of the whole.
struct AssistantMessageEvent {
  AssistantEventKind kind;
  /// The block's place in the message.
  size_t content_index = 0;
  /// Of a delta what was appended (for a tool call: to the text of its arguments), of the end of a
  /// text or thinking block all of it.
  SharedText text;
  /// Of toolcall_end.
  std::optional<ToolCall> tool_call;
  /// The reply as it stands after this step; at the end, the finished message.
  std::shared_ptr<const AssistantMessage> message;

  bool terminal() const { return kind >= AssistantEventKind::done; }
};

/// The last event of a reply, by the message's stop reason: `error` when it failed or was aborted,
/// otherwise `done`. A message that is still pending counts as stopped.
AssistantMessageEvent terminal_event(AssistantMessage message);

struct EventStreamLimits {
  size_t events = 64;
  size_t bytes = 4 << 20;
};

struct EventChannel;
struct EventReceiver;

/// The end that receives: one thread reads it. Nothing here takes a token. Firing the one given at
/// creation makes the provider end the reply, and the events up to its end still arrive.
class AssistantEventStream {
 public:
  explicit AssistantEventStream(std::unique_ptr<EventReceiver> receiver);
  AssistantEventStream(AssistantEventStream&&) noexcept;
  AssistantEventStream& operator=(AssistantEventStream&&) noexcept;
  /// Cancels the reply and waits for the task that produces it.
  ~AssistantEventStream();

  /// The next event in order; nothing after the terminal one, or when the provider gave up without.
  std::optional<AssistantMessageEvent> next_event();

  /// Waits for the finished message; null when the provider gave up without one. Drops the events
  /// that are in the way, so whoever needs them reads them first.
  std::shared_ptr<const AssistantMessage> final_message();

 private:
  std::unique_ptr<EventReceiver> receiver_;
};

/// The end that sends: one thread writes it. Destroying it without a terminal event ends the stream.
class AssistantEventSender {
 public:
  explicit AssistantEventSender(std::shared_ptr<EventChannel> channel) : channel_(std::move(channel)) {}
  AssistantEventSender(AssistantEventSender&&) = default;
  ~AssistantEventSender();

  /// Waits while the receiver is behind by the limits. False when the token has fired or nobody
  /// listens: end the reply then. A terminal event never waits, and nothing counts after it. Once the
  /// token has fired it becomes an `error` with the reply as last sent and "Request aborted".
  bool push_event(AssistantMessageEvent event);

  /// Keeps all but the content, in case the reply is aborted before the next event.
  void update_partial_message(const AssistantMessage& message);

  /// Fires when the request is cancelled or the receiver lets go. All work for the reply watches it.
  const CancelToken& token() const;

 private:
  std::shared_ptr<EventChannel> channel_;
  std::shared_ptr<const AssistantMessage> partial_;
  bool terminated_ = false;
};

/// Both ends. Their token is a child of `cancel`.
std::pair<AssistantEventSender, AssistantEventStream> new_assistant_event_stream(
    const CancelToken& cancel, const EventStreamLimits& limits = {});

/// Runs `produce` as a task that belongs to the stream. It must own what it uses, and end at once when
/// the sender's token fires. `name` is a literal.
AssistantEventStream start_assistant_event_stream(
    const char* name, const CancelToken& cancel,
    std::move_only_function<void(AssistantEventSender&)> produce);

/// What to say when a stream ended without a terminal event.
inline constexpr std::string_view unfinished_stream_error =
    "assistant-message event stream ended without a terminal Done/Error event";

}  // namespace corvid
