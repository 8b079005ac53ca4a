// SHA-256 of what comes in pieces. For a text at hand there is sha256_hex in base/text.h.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace corvid {

class Sha256 {
 public:
  Sha256();
  ~Sha256();
  void add(std::string_view bytes);
  /// Once, after all that was added.
  std::string finish_hex();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace corvid
