// Cancellation: whatever can wait takes a CancelToken and wakes at once when it fires.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

namespace corvid {

/// A handle on one shared "please stop". Copies are the same token; `child()` makes one that
/// fires with its parent, but never the other way round. Safe from any thread.
class CancelToken {
 public:
  /// A new token of its own.
  CancelToken();
  /// The token that never fires, for callers that can't be cancelled.
  static const CancelToken& none();

  CancelToken child() const;

  /// Fires once; callbacks run in this thread before it returns.
  void cancel() const;
  bool cancelled() const;

  /// Sleeps. False when the token fired before the time was over.
  bool sleep_for(std::chrono::nanoseconds duration) const;
  /// Sleeps until it has fired.
  void wait() const;

  /// For std::condition_variable_any and std::stop_callback.
  std::stop_token stop_token() const;

  bool operator==(const CancelToken&) const = default;

 private:
  struct State;
  explicit CancelToken(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

/// Calls a function when the token fires, at once if it has fired already. Its destructor
/// waits for a call under way, so the function may use what is destroyed afterwards.
class OnCancel {
 public:
  OnCancel(const CancelToken& token, std::function<void()> function)
      : callback_(token.stop_token(), std::move(function)) {}

 private:
  std::stop_callback<std::function<void()>> callback_;
};

}  // namespace corvid
