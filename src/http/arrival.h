// What has arrived of a response: the client's thread puts it in, its caller takes it out.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"
#include "http/message.h"

namespace corvid::http {

class Arrival {
 public:
  using Deadline = std::optional<std::chrono::steady_clock::time_point>;

  /// `attend` is called in the caller's thread when the client should look here again: there is
  /// room for more, or nobody waits any longer.
  explicit Arrival(std::function<void()> attend) : attend_(std::move(attend)) {}

  // For the client's thread.

  void put_head(int status, Headers headers);
  /// False, and nothing taken, when the caller is far behind: `attend` tells when to go on.
  bool put_body(std::string_view bytes);
  /// With the reason when the body will not arrive whole.
  void finish(std::optional<Error> error);
  bool dropped() const;

  // For the caller.

  /// Fails with the client's error, with that of `drop`, or with kind timed_out. Nothing more
  /// arrives after an error.
  Result<> wait_for_head(Deadline deadline);
  /// Whether take_body has something to tell, at the latest by then.
  bool await_body(std::chrono::steady_clock::time_point time);
  /// All that is there, waiting for it if need be; an empty text at the end.
  Result<std::string> take_body(Deadline deadline);
  /// Ends every wait, present and future, with this error. The first reason stays.
  void drop(Error reason);

  /// Both fixed once wait_for_head has succeeded.
  int status() const { return status_; }
  const Headers& headers() const { return headers_; }

 private:
  using Lock = std::unique_lock<std::mutex>;
  template <class Ready>
  Result<> wait(Lock& lock, Deadline deadline, std::string_view awaited, Ready ready);

  const std::function<void()> attend_;
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  int status_ = 0;  // until the head is there
  Headers headers_;
  std::string body_;
  bool full_ = false;  // the client waits for room
  bool finished_ = false;
  bool dropped_ = false;
  std::optional<Error> error_;
};

}  // namespace corvid::http
