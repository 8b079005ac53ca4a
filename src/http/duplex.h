// The bytes of a long answer, on their way between a handler, which waits, and the thread that
// serves its connection, which never does.
#pragma once

#include <condition_variable>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <string_view>

#include "base/cancel.h"

namespace corvid::http {

class Duplex {
 public:
  /// `wake` tells the connection that there is something to take, or room for `put` again.
  explicit Duplex(std::function<void()> wake) : wake_(std::move(wake)) {}

  // The handler's side.

  /// Adds the parts as a whole, after waiting for a slow client. False when it is over or the
  /// token fired; the answer then counts as cut short.
  bool write(std::initializer_list<std::string_view> parts, const CancelToken& cancel);
  /// Adds the parts without waiting.
  void push(std::initializer_list<std::string_view> parts);
  /// What the client has sent; an empty text when it is over or the token fired.
  std::string read(const CancelToken& cancel);
  /// The handler has returned.
  void finish();
  /// The handler has failed in the middle of its answer.
  void abort();

  // The connection's side.

  /// Moves what is to be sent into `bytes`. When there was nothing, the next write wakes.
  bool take(std::string& bytes);
  void put(std::string_view bytes);
  /// Put nothing more for now: the next read wakes.
  bool full() const;
  /// Wakes the handler: nothing more comes or goes. What was written can still be taken.
  void end();

  enum class State { open, finished, cut_short };
  State state() const;

 private:
  void add(std::unique_lock<std::mutex> lock, std::initializer_list<std::string_view> parts);

  static constexpr size_t capacity = 256 << 10;

  const std::function<void()> wake_;
  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  std::string outgoing_, incoming_;
  bool taking_ = false;  // the connection knows that there is something to take
  bool incoming_full_ = false;
  bool ended_ = false;
  bool finished_ = false;
  bool cut_short_ = false;
};

}  // namespace corvid::http
