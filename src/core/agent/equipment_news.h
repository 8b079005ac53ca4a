// Tells the pages of those agents that would get other tools or instructions now than they have. Agents keep
// theirs until somebody has them take up the new ones.
#pragma once

#include <string_view>

#include "base/guarded.h"
#include "base/task.h"

namespace corvid {

class LiveSessions;

/// Any thread may call.
class EquipmentNews {
 public:
  explicit EquipmentNews(LiveSessions& sessions) : sessions_(sessions) {}

  /// Something has changed that may equip agents: settings, skills, servers, files. Returns at once. All
  /// agents that are awake are compared in the background, once for all who ask meanwhile.
  void look();
  /// The same when somebody has written a file, which they may do every few seconds.
  void look_at(std::string_view file);
  /// Nobody is told anything more.
  void stop() { looks_.cancel(); }

 private:
  void compare_all() const;

  enum class Standing : uint8_t { idle, looking, asked_again };

  LiveSessions& sessions_;
  Guarded<Standing> standing_;
  TaskGroup looks_;
};

}  // namespace corvid
