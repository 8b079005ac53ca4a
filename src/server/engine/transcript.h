// What the file of an engine's session tells about its messages. The engine writes it by itself, sometimes a
// little after it has told of a message.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "core/agent/native_backend.h"
#include "core/sessions/transcript_notices.h"

namespace corvid::server {

class EngineTranscript {
 public:
  /// Adds to the end of a reply what it cost beside its tokens, if the user wants to know.
  void complete(const AgentPaths& paths, const SessionPlace& place, Json& event);

  struct Question {
    std::string entry_id;
    Json message;
  };
  /// The user's question of the last event that had one, once the file has its entry too. Answers it once.
  std::optional<Question> next_question();
  /// When to ask for it again.
  std::chrono::nanoseconds until_next_look() const;

 private:
  JsonArray notices(const AgentPaths& paths, const SessionPlace& place, const Json& reply);

  using Clock = std::chrono::steady_clock;
  struct Search {
    Json question;
    std::string file;
    std::chrono::milliseconds pause{10};
    Clock::time_point next_look = {};
  };
  std::optional<Search> search_;
  std::string file_;
  uint64_t read_to_ = 0;
  std::optional<EarlierReplies> earlier_;
};

}  // namespace corvid::server
