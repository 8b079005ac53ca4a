#include "os/patient_look.h"

#include "base/guarded.h"
#include "base/log.h"
#include "base/parallel.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

using Folders = std::set<std::string>;

/// Never destroyed: those who wait for a folder may outlive everything else.
Guarded<Folders>& silent_folders() {
  static auto& folders = *new Guarded<Folders>;
  return folders;
}

/// Looks at them on so many threads and returns those that it didn't come to, because others don't answer.
Folders look_for_a_while(const Folders& folders, const FolderLook& look, size_t threads,
                         const CancelToken& cancel, std::chrono::milliseconds patience) {
  struct Round {
    std::vector<std::string> folders;
    FolderLook look;
    CancelToken cancel;  // for those who look: who comes late finds what they have learned
    // Guarded with the silent ones.
    Folders begun = {};  // and not done
    Folders left = {};   // not begun
    size_t done = 0;
  };
  const auto round = std::make_shared<Round>(
      Round{.folders = {folders.begin(), folders.end()}, .look = look, .cancel = cancel, .left = folders});
  const auto begin = [](Round& round, const std::string& folder, const CancelToken& over) {
    return silent_folders().with([&](const Folders&) {
      if (over.cancelled()) return false;
      round.begun.insert(folder);
      return round.left.erase(folder) > 0;
    });
  };

  TaskGroup group(cancel);
  const CancelToken finished = cancel.child();
  const auto looks = group.start("folder look", [round, begin, threads, finished, over = group.token()] {
    const auto look_at = [&](size_t i) {
      const std::string& folder = round->folders[i];
      if (!begin(*round, folder, over)) return;
      round->look(folder, round->cancel);
      silent_folders().with([&](Folders& silent) {
        round->begun.erase(folder);
        ++round->done;
        silent.erase(folder);
      });
    };
    for_each_in_parallel(round->folders.size(), look_at, threads);
    finished.cancel();
  });
  if (!looks) return {};  // then none has answered in time
  for (size_t before = 0;;) {
    const bool in_time = !finished.sleep_for(patience);
    if (in_time && !cancel.cancelled()) group.wait();
    if (group.wait_for(0ms)) return {};
    if (cancel.cancelled()) {
      group.leave_behind();
      return {};
    }
    const size_t done = silent_folders().with([&](const Folders&) { return round->done; });
    if (done == std::exchange(before, done)) break;
  }
  group.leave_behind();
  const auto [begun, left] = silent_folders().with([&](Folders& silent) {
    silent.insert(round->begun.begin(), round->begun.end());
    return std::pair(round->begun, round->left);
  });
  for (const std::string& folder : begun)
    log_warn("corvid_os::folders", "a folder doesn't answer", {{"folder", folder}});
  return left;
}

}  // namespace

void look_at_folders(const std::set<std::string>& folders, const FolderLook& look, const CancelToken& cancel,
                     std::chrono::milliseconds patience) {
  Folders left;
  silent_folders().with([&](const Folders& silent) {
    std::ranges::set_difference(folders, silent, std::inserter(left, left.end()));
  });
  // Where some are silent there may be many, and the others don't wait for all of them in turn.
  for (size_t threads = 8; !left.empty() && !cancel.cancelled(); threads = 64)
    left = look_for_a_while(left, look, threads, cancel, patience);
}

}  // namespace corvid
