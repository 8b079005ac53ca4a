/*
 * Keeps sessions that have been read in a list, the last one looked at in front, and brings a
 * session up to date when it is asked for. look_at notes the file's size and time, finds or makes
 * its place, reads under that place's own mutex, trims the list and returns a Look with a shared
 * lock. The list's guard isn't held during the read, so a long file doesn't hold up looks at other
 * sessions.
 */
#include "core/sessions/recent_views.h"

namespace corvid {

using Clock = std::chrono::steady_clock;

struct RecentViews::Place {
  const std::string path;
  Clock::time_point looked_at = Clock::now();  // belongs to the list
  // Atomic because make_room reads it without holding this place's mutex.
  std::atomic<size_t> memory_size = 0;

  // Held for writing while the file is read: others who want this session need what is read there.
  std::shared_mutex mutex;
  std::optional<SessionView> view;  // once read, it is never taken away
  uint64_t file_size = 0;
  int64_t modified_ms = 0;

  bool is_as(const FileInfo& file) const {
    return view && file_size == file.size && modified_ms == file.modified_ms;
  }
  Result<> read(const FileInfo& file);
};

Result<> RecentViews::Place::read(const FileInfo& file) {
  if (view)
    TRY(view->update(path));
  else
    view.emplace(TRY(SessionView::read(path)));
  // Set only after a successful read, so that a failed one keeps the old marks.
  file_size = file.size;
  modified_ms = file.modified_ms;
  memory_size = view->memory_size();
  return {};
}

RecentViews::Look::Look(std::shared_ptr<Place> place)
    : place_(std::move(place)), lock_(place_->mutex), view_(*place_->view) {}

Result<RecentViews::Look> RecentViews::look_at(const std::string& path) {
  // Whatever is added after this will be seen by the next look.
  const FileInfo file = TRY(file_info(path));
  const auto place = find_place(path);
  const auto is_current = [&] {
    const std::shared_lock reading(place->mutex);
    return place->is_as(file);
  };
  if (!is_current()) {
    const std::lock_guard writing(place->mutex);
    // Checked again, since another thread may have read the file between the two locks.
    if (!place->is_as(file)) TRY(place->read(file));
  }
  make_room();
  return Look(place);
}

std::shared_ptr<RecentViews::Place> RecentViews::find_place(const std::string& path) {
  return places_.with([&](auto& places) {
    const auto found = std::ranges::find(places, path, [](const auto& place) { return place->path; });
    if (found == places.end())
      places.push_front(std::make_shared<Place>(path));
    else
      places.splice(places.begin(), places, found);
    places.front()->looked_at = Clock::now();
    return places.front();
  });
}

void RecentViews::make_room() {
  places_.with([&](auto& places) {
    size_t count = 0, size = 0;
    // Both sums only grow from front to back, so once a limit is passed all older places go too. A
    // Look's pointer keeps an erased place alive.
    std::erase_if(places, [&](const auto& place) {
      size += place->memory_size;
      return ++count > count_limit || size > memory_limit_;
    });
  });
}

void RecentViews::forget(const std::string& path) {
  places_.with(
      [&](auto& places) { std::erase_if(places, [&](const auto& place) { return place->path == path; }); });
}

void RecentViews::forget_unused(std::chrono::milliseconds age) {
  places_.with([&](auto& places) {
    std::erase_if(places, [&](const auto& place) { return Clock::now() - place->looked_at >= age; });
  });
}

}  // namespace corvid
