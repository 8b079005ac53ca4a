// What the file of an engine's session tells about its messages. The engine writes it by itself, sometimes a
// little after it has told of a message.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "core/agent/native_backend.h"
#include "core/sessions/transcript_notices.h"

namespace corvid::server {

class EngineTranscript {
 public:
  /// What the file holds by now, if there is one, is older than all questions that events will tell.
  explicit EngineTranscript(const std::string& file);

  /// Adds to the end of a reply what it cost beside its tokens, if the user wants to know.
  void complete(const AgentPaths& paths, const SessionPlace& place, Json& event);

  struct Question {
    std::string entry_id;
    Json message;
  };
  /// One of the user's questions that events have told, once the file has its entry too. Answers each once.
  std::optional<Question> next_question();
  /// When to ask again.
  std::chrono::nanoseconds until_next_look() const;

 private:
  JsonArray notices(const AgentPaths& paths, const SessionPlace& place, const Json& reply);

  using Clock = std::chrono::steady_clock;
  struct Search {
    Json question;
    Clock::time_point end;
  };
  std::optional<std::string> find_entry(const Json& question);

  std::vector<Search> searches_;  // in the order of their questions
  std::string asked_in_;          // their file
  uint64_t told_to_ = 0;          // behind the entry of the last question that was answered
  int looks_ = 0;                 // since the last question
  Clock::time_point next_look_;
  std::string file_;
  uint64_t read_to_ = 0;
  std::optional<EarlierReplies> earlier_;
};

}  // namespace corvid::server
