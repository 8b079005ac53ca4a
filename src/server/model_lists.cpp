#include "server/model_lists.h"

namespace corvid::server {

std::shared_ptr<const ModelStores> ModelLists::get(const AgentPaths& paths) {
  using Clock = std::chrono::steady_clock;
  const State known = state_.with([](const State& state) { return state; });
  if (known.stores && Clock::now() - known.built_at < std::chrono::seconds(5)) return known.stores;

  auto stores = std::make_shared<const ModelStores>(load_model_stores(paths));
  state_.with([&](State& state) {
    // What was read before a change must not hide it.
    if (state.changes == known.changes) state = {stores, Clock::now(), known.changes};
  });
  return stores;
}

void ModelLists::invalidate() {
  state_.with([](State& state) { state = {.changes = state.changes + 1}; });
}

}  // namespace corvid::server
