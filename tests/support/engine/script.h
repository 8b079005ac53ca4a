// What a scripted engine is told to do, and what it tells of itself, in files beside the script.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/guarded.h"
#include "base/json.h"

namespace corvid::test {

class EngineScript {
 public:
  /// Reads the rows of a script: {"at": "prompt", "do": [step...]}. Without one there are none. Throws when
  /// it can't be read.
  explicit EngineScript(std::optional<std::string> path);

  /// The steps of the next row for that command. Each row is for one.
  std::optional<JsonArray> take(std::string_view command);

  /// Adds a line to the script's ".log".
  void record(JsonObject about) const;

  /// Waits until there is a file of that name beside the script. False when the token fired before.
  bool wait_for(const std::string& name, const CancelToken& cancel) const;

 private:
  const std::optional<std::string> path_;
  Guarded<std::vector<Json>> rows_;
};

}  // namespace corvid::test
