// Reads many JSON values, one after another in the same memory, several times as fast as parse_json.
#pragma once

#include <memory>
#include <string_view>

#include "base/json.h"

namespace corvid {

class JsonScratch {
 public:
  explicit JsonScratch(size_t max_depth = 128);
  ~JsonScratch();

  /// As parse_json. The value lives until the next call.
  Result<const Json*> parse(std::string_view text);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace corvid
