#include "os/patient_look.h"

#include "base/guarded.h"
#include "base/log.h"
#include "base/parallel.h"

namespace corvid {
namespace {

/// Without any answer. Many folders may take longer together.
constexpr std::chrono::milliseconds patience{700};

using Folders = std::set<std::string>;

/// Never destroyed: those who wait for a folder may outlive everything else.
Guarded<Folders>& silent_folders() {
  static auto& folders = *new Guarded<Folders>;
  return folders;
}

}  // namespace

void look_at_folders(const std::set<std::string>& folders,
                     std::function<void(const std::string& folder, const CancelToken& cancel)> look,
                     const CancelToken& cancel) {
  struct Round {
    std::vector<std::string> folders;
    std::function<void(const std::string& folder, const CancelToken& cancel)> look;
    // Guarded with the silent ones.
    Folders begun = {};  // and not done
    size_t done = 0;
  };
  const auto round = std::make_shared<Round>(Round{.look = std::move(look)});
  silent_folders().with([&](const Folders& silent) {
    std::ranges::copy_if(folders, std::back_inserter(round->folders),
                         [&](const std::string& folder) { return !silent.contains(folder); });
  });
  if (round->folders.empty()) return;

  TaskGroup group(cancel);
  group.start("folder look", [round, token = group.token()] {
    for_each_in_parallel(round->folders.size(), [&](size_t i) {
      const std::string& folder = round->folders[i];
      if (token.cancelled()) return;
      silent_folders().with([&](const Folders&) { round->begun.insert(folder); });
      round->look(folder, token);
      silent_folders().with([&](Folders& silent) {
        round->begun.erase(folder);
        ++round->done;
        silent.erase(folder);
      });
    });
  });
  for (size_t before = 0;;) {
    if (group.wait_for(patience)) return;
    const size_t done = silent_folders().with([&](const Folders&) { return round->done; });
    if (done == std::exchange(before, done)) break;
  }
  const Folders begun = silent_folders().with([&](Folders& silent) {
    silent.insert(round->begun.begin(), round->begun.end());
    return round->begun;
  });
  group.leave_behind();
  for (const std::string& folder : begun)
    log_warn("corvid_os::folders", "a folder doesn't answer", {{"folder", folder}});
}

}  // namespace corvid
