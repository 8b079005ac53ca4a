// The sessions that were looked at last, so that a file is read once and then only what is new in it.
#pragma once

#include <atomic>
#include <chrono>
#include <list>
#include <memory>
#include <shared_mutex>

#include "base/guarded.h"
#include "core/sessions/view.h"

namespace corvid {

/// Any thread may call.
class RecentViews {
  struct Place;

 public:
  /// A session that stays as it is while someone holds this. Hold it for a short time: whoever looks after
  /// the session has grown waits.
  class Look {
   public:
    const SessionView* operator->() const { return &view_; }
    const SessionView& operator*() const { return view_; }

   private:
    friend RecentViews;
    explicit Look(std::shared_ptr<Place> place);

    std::shared_ptr<Place> place_;
    std::shared_lock<std::shared_mutex> lock_;
    const SessionView& view_;
  };

  explicit RecentViews(size_t memory_limit = 48 << 20) : memory_limit_(memory_limit) {}

  /// The session as its file is now.
  Result<Look> look_at(const std::string& path);
  /// For a session whose file was deleted.
  void forget(const std::string& path);
  /// Gives back the memory of those that nobody has looked at for so long.
  void forget_unused(std::chrono::milliseconds age);

 private:
  std::shared_ptr<Place> find_place(const std::string& path);
  void make_room();

  static constexpr size_t count_limit = 16;
  const size_t memory_limit_;
  Guarded<std::list<std::shared_ptr<Place>>> places_;  // the last one looked at first
};

}  // namespace corvid
