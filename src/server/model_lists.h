// The lists of models, kept for the requests of the next five seconds.
#pragma once

#include <chrono>
#include <memory>

#include "base/guarded.h"
#include "core/models/registry.h"

namespace corvid::server {

class ModelLists {
 public:
  /// Reads the files when what it has is older.
  std::shared_ptr<const ModelStores> get(const AgentPaths& paths);
  /// Call it after every change of keys, providers or model settings, so that the next list shows it.
  void invalidate();

 private:
  struct State {
    std::shared_ptr<const ModelStores> stores;
    std::chrono::steady_clock::time_point built_at;
    uint64_t changes = 0;
  };
  Guarded<State> state_;
};

}  // namespace corvid::server
