#include "ai/providers/reply.h"

#include <algorithm>

#include "ai/http_failure.h"
#include "base/time.h"

namespace corvid {

using enum AssistantEventKind;

namespace {

// Text waits for more, until there is so much of it or the last went out so long ago.
constexpr size_t flush_size = 64;
constexpr auto flush_interval = std::chrono::milliseconds(40);

// What a block counts besides its text: empty ones take room as well.
constexpr size_t block_size = 4096;

struct BlockEvents {
  AssistantEventKind start, delta, end;
};
BlockEvents events_of(const Content& block) {
  if (std::holds_alternative<TextContent>(block)) return {text_start, text_delta, text_end};
  if (std::holds_alternative<ThinkingContent>(block)) return {thinking_start, thinking_delta, thinking_end};
  return {toolcall_start, toolcall_delta, toolcall_end};
}

SharedText& text_of(Content& block) {
  if (auto* text = std::get_if<TextContent>(&block)) return text->text;
  return std::get<ThinkingContent>(block).thinking;
}

}  // namespace

Reply::Reply(AssistantEventSender& sender, const Model& model, std::string_view api)
    : message{.api = std::string(api), .provider = model.provider, .model = model.id, .timestamp = now_ms()},
      sender_(sender) {}

void Reply::push(AssistantEventKind kind, size_t index, SharedText text) {
  sender_.push_event({.kind = kind,
                      .content_index = index,
                      .text = std::move(text),
                      .message = std::make_shared<const AssistantMessage>(message)});
}

void Reply::start() {
  if (!std::exchange(started_, true)) push(AssistantEventKind::start, 0);
}

size_t Reply::begin_block(Content block) {
  flush();
  size_ += block_size;
  const size_t index = message.content.size();
  message.content.push_back(std::move(block));
  push(events_of(message.content.back()).start, index);
  return index;
}

void Reply::add_text(size_t index, std::string_view piece) {
  if (index != waiting_index_) flush();
  size_ += piece.size();
  text_of(message.content[index]) += piece;
  waiting_index_ = index;
  waiting_ += piece;
  if (waiting_.size() >= flush_size || std::chrono::steady_clock::now() - last_flush_ >= flush_interval)
    flush();
}

void Reply::flush() {
  if (waiting_.empty()) return;
  push(events_of(message.content[waiting_index_]).delta, waiting_index_, waiting_);
  waiting_.clear();
  last_flush_ = std::chrono::steady_clock::now();
}

std::optional<std::chrono::steady_clock::time_point> Reply::flush_due() const {
  if (waiting_.empty()) return std::nullopt;
  return last_flush_ + flush_interval;
}

void Reply::add_arguments(size_t index, std::string_view piece) {
  flush();
  size_ += piece.size();
  push(toolcall_delta, index, piece);
}

void Reply::end_block(size_t index) {
  flush();
  Content& block = message.content[index];
  const AssistantEventKind kind = events_of(block).end;
  if (const auto* call = std::get_if<ToolCall>(&block))
    sender_.push_event({.kind = kind,
                        .content_index = index,
                        .tool_call = *call,
                        .message = std::make_shared<const AssistantMessage>(message)});
  else
    push(kind, index, text_of(block));
}

void Reply::finish(const ModelCost& cost) {
  compute_usage_cost(cost, message.usage);
  flush();
  sender_.push_event(terminal_event(std::move(message)));
}

void Reply::fail(const Error& error, std::chrono::milliseconds asked_wait) {
  message.stop_reason = error.kind == ErrorKind::cancelled ? StopReason::aborted : StopReason::error;
  message.error_message =
      request_headers_ ? http::hide_credentials(error.message, *request_headers_) : error.message;
  message.asked_wait = std::max(asked_wait, find_asked_wait(error.message));
  flush();
  sender_.push_event(terminal_event(std::move(message)));
}

}  // namespace corvid
