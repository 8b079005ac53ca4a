// How many sub-agents of one agent may work at the same time. The others wait in line.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>

#include "base/cancel.h"
#include "base/guarded.h"

namespace corvid {

/// Any thread may call.
class SubagentSlots {
 public:
  explicit SubagentSlots(size_t limit) { set_limit(limit); }

  /// Waits for a slot of that parent. False when the token fired first.
  bool take(const std::string& parent, const CancelToken& cancel);
  void give_back(const std::string& parent);
  /// For each parent. Slots that are taken stay so.
  void set_limit(size_t limit);

 private:
  struct Waiter {
    CancelToken woken;
    bool has_slot = false;
  };
  struct Line {
    size_t taken = 0;
    std::deque<std::shared_ptr<Waiter>> waiting;
  };
  struct State {
    size_t limit = 1;
    std::map<std::string, Line> lines;
  };
  /// Gives free slots to who has waited longest. Returns them, to be woken without the lock.
  static std::deque<std::shared_ptr<Waiter>> hand_out(const State& state, Line& line);

  Guarded<State> state_;
};

}  // namespace corvid
