#include "tools/file_mutation_queue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "os/path.h"

namespace corvid {

// Who waits for a file; the first has its turn.
struct FileTurn::Place {
  std::string file;

  struct Queues {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::unordered_map<std::string, std::deque<const Place*>> files;
  };
  static Queues& queues() {
    static Queues queues;
    return queues;
  }

  explicit Place(std::string path) : file(std::move(path)) {
    std::lock_guard lock(queues().mutex);
    queues().files[file].push_back(this);
  }
  ~Place() {
    std::lock_guard lock(queues().mutex);
    const auto queue = queues().files.find(file);
    std::erase(queue->second, this);
    if (queue->second.empty()) queues().files.erase(queue);
    queues().changed.notify_all();
  }

  /// False when the token fired first.
  bool wait(const CancelToken& cancel) const {
    std::unique_lock lock(queues().mutex);
    return queues().changed.wait(lock, cancel.stop_token(),
                                 [&] { return queues().files.at(file).front() == this; });
  }
};

FileTurn::FileTurn(std::unique_ptr<Place> place) : place_(std::move(place)) {}
FileTurn::FileTurn(FileTurn&&) noexcept = default;
FileTurn::~FileTurn() = default;

FsResult<FileTurn> take_file_turn(const std::string& path, const CancelToken& cancel) {
  auto place = std::make_unique<FileTurn::Place>(absolute_normalized_path(path));
  if (!place->wait(cancel) || cancel.cancelled())
    return std::unexpected(FsError{"Operation aborted", "", ErrorKind::cancelled});
  return FileTurn(std::move(place));
}

}  // namespace corvid
