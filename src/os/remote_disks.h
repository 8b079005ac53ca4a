// Disks that this machine reaches over a network or through a program, such as sshfs. They can stop to
// answer, and whoever asks one then waits for ever: nobody can end such a wait.
#pragma once

#include <chrono>
#include <set>
#include <string>

#include "base/cancel.h"
#include "base/result.h"
#include "os/file.h"
#include "os/patient_look.h"

namespace corvid {

/// Those that are mounted at the moment.
class RemoteDisks {
 public:
  RemoteDisks();

  /// Then none can be silent. Desktops often have one that shows what is elsewhere.
  bool none() const { return places_.empty(); }
  /// False when a path leads to one that is silent: it is asked, and gets a few seconds. Once it has been
  /// silent, it gets none until it answers again.
  bool answer(const std::string& path, const CancelToken& cancel = CancelToken::none()) const;
  /// The same for what a folder holds that does answer: quick, as most of it lies on the same disk.
  bool answer(const std::string& folder, const FolderEntry& entry) const;
  /// Where silent ones are mounted below a folder without links in its path, as paths from there.
  std::set<std::string> silent_below(const std::string& folder) const;
  /// Looks at folders anywhere, and goes on without those that don't answer. Only on these disks is that
  /// soon: the machine's own may just be busy.
  void look_at(const std::set<std::string>& folders, const FolderLook& look, const CancelToken& cancel) const;

 private:
  bool answer_within(std::chrono::milliseconds time, const std::string& path,
                     const CancelToken& cancel = CancelToken::none()) const;

  std::set<std::string> places_;
};

/// Fails with the kind timed_out when a path leads to a silent one.
Result<> expect_disk_to_answer(const std::string& path, const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
