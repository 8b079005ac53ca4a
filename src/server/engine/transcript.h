// What the file of an engine's session tells about its messages. The engine writes it by itself, sometimes a
// little after it has told of a message.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "core/agent/backend.h"

namespace corvid::server {

/// The id of the entry that holds a question of the user; nothing as long as it isn't there.
std::optional<std::string> find_question_entry(const std::string& file, const Json& message);

class EngineTranscript {
 public:
  /// What a reply cost beside its tokens, if the user wants to know. Each call reads what is new in the file.
  JsonArray notices(const AgentPaths& paths, const SessionPlace& place, const Json& reply);

 private:
  void read_on(const std::string& file);

  std::string file_;
  uint64_t read_to_ = 0;
  std::vector<Json> replies_;  // entries without what the replies say
};

}  // namespace corvid::server
