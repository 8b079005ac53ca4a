#include "core/subagents/slots.h"

#include <algorithm>

namespace corvid {

bool SubagentSlots::take(const std::string& parent, const CancelToken& cancel) {
  const auto waiter = std::make_shared<Waiter>(Waiter{.woken = cancel.child()});
  const auto arrive = [&](State& state) {
    Line& line = state.lines[parent];
    waiter->has_slot = line.waiting.empty() && line.taken < state.limit;
    if (waiter->has_slot)
      ++line.taken;
    else
      line.waiting.push_back(waiter);
    return waiter->has_slot;
  };
  if (state_.with(arrive)) return true;
  waiter->woken.wait();
  return state_.with([&](State& state) {
    // It may have got a slot in the moment in which it was stopped.
    if (!waiter->has_slot)
      if (const auto line = state.lines.find(parent); line != state.lines.end())
        std::erase(line->second.waiting, waiter);
    return waiter->has_slot;
  });
}

std::deque<std::shared_ptr<SubagentSlots::Waiter>> SubagentSlots::hand_out(const State& state, Line& line) {
  std::deque<std::shared_ptr<Waiter>> lucky;
  while (line.taken < state.limit && !line.waiting.empty()) {
    lucky.push_back(std::move(line.waiting.front()));
    line.waiting.pop_front();
    lucky.back()->has_slot = true;
    ++line.taken;
  }
  return lucky;
}

void SubagentSlots::give_back(const std::string& parent) {
  const auto lucky = state_.with([&](State& state) {
    const auto found = state.lines.find(parent);
    Line& line = found->second;
    --line.taken;
    auto next = hand_out(state, line);
    if (line.taken == 0 && line.waiting.empty()) state.lines.erase(found);
    return next;
  });
  for (const auto& waiter : lucky) waiter->woken.cancel();
}

void SubagentSlots::set_limit(size_t limit) {
  std::deque<std::shared_ptr<Waiter>> lucky;
  state_.with([&](State& state) {
    state.limit = std::max<size_t>(limit, 1);
    for (auto& [parent, line] : state.lines)
      std::ranges::move(hand_out(state, line), std::back_inserter(lucky));
  });
  for (const auto& waiter : lucky) waiter->woken.cancel();
}

}  // namespace corvid
