// Stands in for the external engine: speaks its protocol, keeps its conversation, and does what a script
// says at which command.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <string>

#include "base/guarded.h"
#include "base/queue.h"
#include "base/task.h"
#include "support/engine/control.h"
#include "support/engine/run.h"
#include "support/engine/script.h"
#include "support/engine/session.h"

namespace corvid::test {

/// A command that is being carried out.
struct Scene {
  const Json& command;
  CancelToken cancel;
  EngineRun* run = nullptr;    // the one that a prompt has started
  bool for_extension = false;  // answers go over the control connection
};

/// Its commands, and the steps of scripts, are rows in rows.cpp.
class ScriptedEngine {
 public:
  ScriptedEngine(const std::string& session_file, bool has_extension);

  /// Carries out commands until there are no more.
  void work();

  /// Does the steps of a script, until the token fires.
  void play(const JsonArray& steps, const Scene& scene);
  /// Does what a friendly engine does.
  void obey(const Scene& scene);
  /// Says that all went well, unless `members` say otherwise.
  void answer(const Scene& scene, const JsonObject& members);

  void send(const Json& message) { write(write_json(message) + "\n"); }
  void write(std::string_view bytes);

  /// Asks the user, and waits for the answer.
  void ask_user(const JsonObject& request, const CancelToken& cancel);
  /// Gives the run what was said meanwhile to steer it.
  void steer(EngineRun& run);
  /// Forgets the messages that wait, and returns them.
  Json clear_queue();
  void abort();

  EngineScript script;
  EngineSession session;
  EngineControl control;
  std::atomic<bool> deaf = false;  // to SIGTERM, and to the end of its input

 private:
  struct Prompts {
    bool busy = false;
    CancelToken run;
    std::deque<std::string> steering, follow_up;
    JsonObject queues() const;
  };

  void take(const std::string& line);
  void take_prompt(const Json& command);
  void take_extension_request(const Json& request);
  void run_prompt(const Json& command, const CancelToken& cancel);
  std::optional<std::string> end_or_go_on(const CancelToken& cancel);
  void show_queues();

  const bool has_extension_;
  std::mutex output_;
  std::mutex one_run_;  // held while one works
  Guarded<Prompts> prompts_;
  Guarded<std::map<std::string, OneShot<bool>>> questions_;
  TaskGroup tasks_;
};

}  // namespace corvid::test
