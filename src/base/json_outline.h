// What stands at the top of a JSON object that is too large to be held.
#pragma once

#include <memory>
#include <string_view>

#include "base/json.h"

namespace corvid {

/// Reads an object in pieces, and keeps those of its own members that are numbers, flags or short texts.
class JsonOutline {
 public:
  JsonOutline();
  ~JsonOutline();

  void add(std::string_view piece);
  /// What was found until the end, or until the text was no JSON any more. The next piece begins a new
  /// object.
  JsonObject take();

 private:
  class Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid
