// A reply while it is being received: each step changes the message and is told to the stream.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "ai/event_stream.h"
#include "ai/model.h"
#include "http/message.h"

namespace corvid {

class Reply {
 public:
  /// `api` names the protocol that the reply comes by.
  Reply(AssistantEventSender& sender, const Model& model, std::string_view api);

  /// Some services repeat the key in their errors. The headers must live as long as this.
  void hide_credentials_of(const http::Headers& headers) { request_headers_ = &headers; }

  /// Everything but the content is for the protocol to fill in.
  AssistantMessage message;

  /// Tells that the reply has begun; only the first call does.
  void start();
  /// Appends a block, which may hold something already. Gives its place in the content.
  size_t begin_block(Content block);
  /// Appends to a text or thinking block. Small pieces reach the stream together.
  void add_text(size_t index, std::string_view piece);
  /// Tells how the text of a tool call's arguments grows; the call itself is the protocol's.
  void add_arguments(size_t index, std::string_view piece);
  void end_block(size_t index);
  /// Sends the text that still waits for more.
  void flush();
  /// When to do so if no more comes; nothing when no text waits.
  std::optional<std::chrono::steady_clock::time_point> flush_due() const;
  /// Whether it is longer than any that a model writes, so that the service won't end it by itself.
  bool endless() const { return size_ > size_limit; }
  static constexpr size_t size_limit = 16 << 20;

  /// Lets the stream know what changed besides the content.
  void publish() { sender_.update_partial_message(message); }

  /// The end of a reply that has a stop reason. Prices it.
  void finish(const ModelCost& cost);
  /// The other end. Kind cancelled: the reply was aborted. `asked_wait`: as the service's headers name it;
  /// its text can do so as well.
  void fail(const Error& error, std::chrono::milliseconds asked_wait = {});

 private:
  void push(AssistantEventKind kind, size_t index, SharedText text = {});

  AssistantEventSender& sender_;
  const http::Headers* request_headers_ = nullptr;
  bool started_ = false;
  size_t size_ = 0;
  size_t waiting_index_ = 0;
  std::string waiting_;  // text of that block which the stream hasn't got yet
  std::chrono::steady_clock::time_point last_flush_ = std::chrono::steady_clock::now();
};

}  // namespace corvid
