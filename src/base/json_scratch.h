// Reads many JSON values, one after another in the same memory, several times as fast as parse_json.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "base/json.h"

namespace corvid {

class JsonScratch {
 public:
  explicit JsonScratch(size_t max_depth = 128);
  /// Builds no more of each object than the members with these keys, where it can do without the rest.
  JsonScratch(size_t max_depth, std::span<const std::string_view> keys);
  ~JsonScratch();

  /// As parse_json. The value lives until the next call, and may be changed.
  Result<Json*> parse(std::string_view text);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace corvid
