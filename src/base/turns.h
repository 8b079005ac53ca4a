// A lock for what takes a while: waiting for it ends when the caller's token fires.
#pragma once

#include "base/queue.h"

namespace corvid {

class Turns {
 public:
  /// Somebody's turn, for as long as it lives.
  class Turn {
   public:
    Turn(Turns& turns, const CancelToken& cancel) : turns_(turns), taken_(turns.holder_.push(true, cancel)) {}
    ~Turn() {
      if (taken_) (void)turns_.holder_.pop();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    /// False when the token fired first.
    explicit operator bool() const { return taken_; }

   private:
    Turns& turns_;
    const bool taken_;
  };

 private:
  Queue<bool> holder_{1};  // full while somebody has the turn
};

}  // namespace corvid
