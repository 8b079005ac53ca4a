// Reads many short-lived JSON values, one after another in the same memory.
#pragma once

#include <memory>
#include <string_view>

#include "base/json.h"

namespace corvid {

class JsonScratch {
 public:
  JsonScratch();
  ~JsonScratch();

  /// As parse_json, in memory of its own. The value lives until the next call.
  Result<const Json*> parse(std::string_view text, JsonReadOptions options = {});

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace corvid
