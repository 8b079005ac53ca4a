// One running program for each folder: whoever starts later hands over to the first and ends.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/task.h"
#include "os/descriptor.h"

namespace corvid {

/// How the first learns of a later start.
struct LaterStart {
  std::string message;
  /// Lets it end. Without this it waits until the first has ended, and then starts after all.
  std::function<void()> accept;
};

class SoleInstance {
 public:
  /// Nothing when there is another one, which has taken the message.
  static Result<std::unique_ptr<SoleInstance>> claim(const std::string& folder, std::string_view message);

  /// Has a task call the function for each later start, until its group ends.
  Result<> listen(TaskGroup& tasks, std::function<void(LaterStart)> on_start) const;

 private:
  SoleInstance(Descriptor lock, Descriptor listener)
      : lock_(std::move(lock)), listener_(std::move(listener)) {}

  const Descriptor lock_;  // held until the very end
  const Descriptor listener_;
};

}  // namespace corvid
