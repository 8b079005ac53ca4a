#include "base/cancel.h"

#include <condition_variable>
#include <mutex>
#include <optional>

namespace corvid {

struct CancelToken::State {
  std::stop_source source;
  // Keeps the parent's own link upwards alive, so that a grandparent reaches its grandchildren.
  std::shared_ptr<State> parent;
  std::optional<std::stop_callback<std::function<void()>>> link;
};

CancelToken::CancelToken() : state_(std::make_shared<State>()) {}

const CancelToken& CancelToken::none() {
  static const CancelToken& token = *new CancelToken;  // threads that outlive main still look at it
  return token;
}

CancelToken CancelToken::child() const {
  if (*this == none()) return CancelToken();
  auto state = std::make_shared<State>();
  state->parent = state_;
  // The source outlives the link, and is copied so that the callback needs no cycle to its state.
  state->link.emplace(state_->source.get_token(),
                      [source = state->source]() mutable { source.request_stop(); });
  return CancelToken(std::move(state));
}

void CancelToken::cancel() const {
  // A callback may drop the last handle on this token.
  auto state = state_;
  state->source.request_stop();
}

bool CancelToken::cancelled() const {
  return state_->source.stop_requested();
}

bool CancelToken::sleep_for(std::chrono::nanoseconds duration) const {
  std::mutex mutex;
  std::condition_variable_any wake;
  std::unique_lock lock(mutex);
  wake.wait_for(lock, stop_token(), duration, [] { return false; });
  return !cancelled();
}

void CancelToken::wait() const {
  while (sleep_for(std::chrono::hours(24))) {
  }
}

std::stop_token CancelToken::stop_token() const {
  return state_->source.get_token();
}

}  // namespace corvid
