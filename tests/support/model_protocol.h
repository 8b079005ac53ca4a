// How each protocol tells a reply, piece by piece. Only the script includes this.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "support/model_script.h"

namespace corvid::test {

/// Tells one reply. Every function gives the bytes to send.
class Speaker {
 public:
  virtual ~Speaker() = default;

  virtual std::string begin() = 0;
  virtual std::string begin_block(const Say& block) = 0;
  virtual std::string begin_block(const Think& block) = 0;
  virtual std::string begin_block(const Call& block) = 0;
  virtual std::string piece(std::string_view text) = 0;
  virtual std::string end_block() = 0;
  virtual std::string end(std::string_view ending, const TokenCounts& tokens) = 0;

  /// Why the real service would refuse the request; empty when it wouldn't.
  virtual std::string find_fault() const = 0;
};

std::unique_ptr<Speaker> new_anthropic_speaker(const Json& request);
/// `target` tells which real service is meant, where the request came through a proxy: some want more.
std::unique_ptr<Speaker> new_completions_speaker(const Json& request, std::string_view target);
std::unique_ptr<Speaker> new_responses_speaker(const Json& request);

/// An event as all services send it; without a name when that is empty.
std::string sse_event(std::string_view name, const Json& data);

/// One that no reply has had before.
std::string new_id(std::string_view prefix);

/// Checks that ids hold nothing but letters, digits, "-" and "_", up to 64 of them.
bool is_plain_id(std::string_view id);

}  // namespace corvid::test
