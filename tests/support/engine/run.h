// One run of a scripted engine: its events, and its finished messages in the session's file.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "support/engine/session.h"

namespace corvid::test {

class EngineRun {
 public:
  /// Begins with the user's question when there is something to say.
  EngineRun(EngineSession& session, std::string question, std::function<void(const Json&)> send)
      : session_(session), question_(std::move(question)), send_(std::move(send)) {}

  /// Another message of the user.
  void ask(std::string_view text);
  /// Begins a block, "text" or "thinking", and goes on with it. Each word is a piece.
  void write(std::string_view kind, std::string_view text);
  void write_more(std::string_view text);
  /// Ends the reply with a call, which then runs.
  void call(std::string_view tool, const Json& arguments);
  void finish_call(std::string_view result);

  /// Nothing happens when it hasn't begun.
  void end(bool aborted);

 private:
  void begin_turn();
  void begin_reply();
  void end_reply(std::string_view reason);
  void end_block();
  void end_turn();
  void update(std::string_view event, const Json& members);
  void add(const Json& message);
  void finish(const Json& message);
  JsonArray& content() { return reply_.at("content").as_array(); }

  EngineSession& session_;
  const std::string question_;
  const std::function<void(const Json&)> send_;
  bool begun_ = false;
  bool in_turn_ = false;
  std::string block_;  // the kind that is open
  JsonObject reply_;   // empty while there is none
  Json turn_reply_;
  JsonObject running_call_;  // the same
  JsonArray messages_, results_;
};

}  // namespace corvid::test
