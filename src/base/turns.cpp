#include "base/turns.h"

namespace corvid {

struct Turns::Place {
  Turns& turns;
  const std::string thing;

  Place(Turns& turns, std::string name) : turns(turns), thing(std::move(name)) {
    std::lock_guard lock(turns.mutex_);
    turns.waiting_[thing].push_back(this);
  }
  ~Place() {
    std::lock_guard lock(turns.mutex_);
    const auto queue = turns.waiting_.find(thing);
    std::erase(queue->second, this);
    if (queue->second.empty()) turns.waiting_.erase(queue);
    turns.changed_.notify_all();
  }
  Place(const Place&) = delete;

  /// False when the token fired first.
  bool wait(const CancelToken& cancel) const {
    std::unique_lock lock(turns.mutex_);
    return turns.changed_.wait(lock, cancel.stop_token(),
                               [&] { return turns.waiting_.at(thing).front() == this; });
  }
};

Turns::Turn::Turn(std::unique_ptr<Place> place) : place_(std::move(place)) {}
Turns::Turn::Turn(Turn&&) noexcept = default;
Turns::Turn::~Turn() = default;

std::optional<Turns::Turn> Turns::take(const std::string& thing, const CancelToken& cancel) {
  auto place = std::make_unique<Place>(*this, thing);
  if (!place->wait(cancel) || cancel.cancelled()) return std::nullopt;
  return Turn(std::move(place));
}

}  // namespace corvid
