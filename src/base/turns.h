// Work that only one may do at a time for each thing, such as a change of one file. Whoever waits for a turn
// can be cancelled, and all get theirs in the order in which they came.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/cancel.h"

namespace corvid {

class Turns {
  struct Place;

 public:
  /// The right to do it, for as long as it lives. Must not outlive its Turns.
  class Turn {
   public:
    Turn(Turn&&) noexcept;
    ~Turn();

   private:
    friend class Turns;
    explicit Turn(std::unique_ptr<Place> place);
    std::unique_ptr<Place> place_;
  };

  /// Waits until all who asked before for the same thing have finished; nothing when the token has fired.
  std::optional<Turn> take(const std::string& thing, const CancelToken& cancel);

 private:
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::unordered_map<std::string, std::deque<const Place*>> waiting_;  // the first has its turn
};

}  // namespace corvid
