// A request and its answer, whichever version of HTTP carries them.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "http/client_socket.h"
#include "http/outgoing.h"
#include "http/stream_buffer.h"
#include "http/wire.h"

namespace corvid::http {

/// Belongs to its client's I/O thread; only the handler and what it streams run elsewhere, and it must
/// outlive both.
class Exchange {
 public:
  explicit Exchange(ClientSocket& client);

  Request request;
  const CancelToken gone;  // the request's, safe from a handler that moves its own
  Response response;
  std::shared_ptr<StreamBuffer> buffer;  // of a body that the handler writes

  /// Whether the request may pass, once its head is there. An answer from here is final.
  std::optional<Response> admit(std::string_view version);
  /// Has the handler called, elsewhere when it may wait, and then `answer` on the client's thread.
  void handle(const std::function<void(Response)>& answer);

  /// Takes what is to be answered, or an error in place of what can't be sent.
  void accept(Response answer);
  /// Lays out what follows the head, and returns what the head says about it.
  HeadOptions lay_out_body(Outgoing& outgoing) const;
  /// Gives the handler a thread on which it may write the body until it is done.
  void start_stream(bool chunked, std::function<void()> wake);

  /// The answer is out.
  void finish();
  /// Nobody waits for it any more.
  void abandon();
  void tell_shorter_file() const;

 private:
  Response call_handler();
  void log_answer(LogLevel level, std::string_view stage) const;

  ClientSocket& client_;
  std::optional<ClientSocket::Clock::time_point> begin_;  // of the answer
};

}  // namespace corvid::http
