// The bytes of a long answer, on their way from a handler, which waits, to the thread that serves its
// connection, which never does.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::http {

class StreamBuffer : public BodyWriter {
 public:
  /// `wake` tells the connection that there is something to take. Chunks say how long they are.
  StreamBuffer(bool chunked, std::function<void()> wake) : chunked_(chunked), wake_(std::move(wake)) {}

  // The handler's side.

  /// Waits for a slow client. False when it is over; the answer then counts as cut short.
  bool write(std::string_view bytes) override;
  /// The handler has returned.
  void finish();
  /// The handler has failed in the middle of its answer.
  void abort();

  // The connection's side.

  /// Moves what is to be sent into `bytes`. When there was nothing, the next write wakes.
  bool take(std::string& bytes);
  /// Wakes the handler: nothing more goes. What was written can still be taken.
  void end();

  enum class State { open, finished, cut_short };
  State state() const;

 private:
  static constexpr size_t capacity = 256 << 10;

  const bool chunked_;
  const std::function<void()> wake_;
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::string outgoing_;
  bool taking_ = false;  // the connection knows that there is something to take
  bool ended_ = false;
  bool finished_ = false;
  bool cut_short_ = false;
};

}  // namespace corvid::http
