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
  Result<Json*> parse(std::string_view text) {
    make_room(text.size());
    return add(text);
  }

  /// For several values that live together: forgets those before, and makes room for that many bytes of text.
  void make_room(size_t text_size);
  /// As `parse`, but the value lives until room is made anew.
  Result<Json*> add(std::string_view text);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace corvid
