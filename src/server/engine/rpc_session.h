// One engine program at work for one session: a child that takes commands and tells what happens, both as
// lines of JSON.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "core/agent/live_sessions.h"
#include "core/json_child.h"
#include "os/file_claim.h"
#include "server/engine/control.h"
#include "server/engine/engine_state.h"
#include "server/engine/piece_joiner.h"

namespace corvid::server {

/// Any thread may call, and any number of requests may wait at the same time.
class RpcSession {
 public:
  /// `patience` is how long an answer may take.
  RpcSession(LiveSessions& sessions, SessionPlace place,
             std::chrono::nanoseconds patience = std::chrono::seconds(120));
  /// Closes it.
  ~RpcSession();

  /// Starts the program, once.
  Result<> start(ProcessCommand command, bool with_extension);

  /// The data that the engine answers to a command, which must be an object. One without an id gets one.
  Result<Json> request(Json command);
  /// The same for the agent extension inside the engine. Fails at once when it has none.
  Result<Json> ask_extension(const std::string& method, Json parameters);
  /// Has it begin a run, or queue the message.
  Result<Json> prompt(const Json& command);
  /// Has it end its run. An engine that doesn't within two seconds is ended itself.
  Result<Json> abort(const Json& command);
  /// Writes a line that gets no answer.
  Result<> send(const Json& line);

  /// Changes when the engine goes to another session.
  SessionPlace place() const;
  const AgentPaths& paths() const { return sessions_.paths(); }
  /// What its file says about how it is run.
  SessionRecord record() const { return sessions_.record(place().file); }
  /// As the engine reported it last, and its events since.
  Json state() const;
  bool busy() const;
  bool has_waiting_messages() const;
  /// The events of extensions that wait for the user's answer, by their ids.
  std::map<std::string, Json> questions() const;
  Json debug_info() const;

  /// Both ask the engine. What it doesn't answer stays as it was.
  void refresh_state();
  void refresh_context_usage();
  /// Somebody answers it: no page shows it any more. False when it was answered before.
  bool close_question(const std::string& id);

  struct Moved {
    Json answer;
    SessionPlace place;  // where the engine works now
  };
  /// Has the engine go to another session: `ask` asks it to. Commands for either session wait until it is
  /// known where it is. Kind busy: it stays, as others have work for it here.
  Result<Moved> change_session(const std::function<Result<Json>()>& ask);

  /// Ends the engine with all that it has started, and returns at once. Nobody can use the session then.
  void stop();
  /// Someone has stopped it.
  bool dismissed() const { return dismissed_; }
  /// The same, and returns when its processes and its port are gone.
  void close();
  /// Closed, or the engine ended by itself.
  bool over() const;

 private:
  struct Identity {
    SessionPlace place;
    std::shared_ptr<SessionEvents> events;
  };
  struct Life {
    bool active = false;  // from the start until its processes are gone
    bool ended = false;
  };

  Result<> launch(ProcessCommand command);
  Result<> claim(const std::string& file, std::chrono::milliseconds patience);
  Result<Json> ask(Json command, std::string question, std::chrono::nanoseconds patience);
  std::string system_prompt();

  // In the thread that reads the engine's output.
  void take_event(Json event, size_t size);
  Result<Json> take_response(std::string_view question, const Json& response);
  void take_end(const Result<int>& exit_code);
  void log_error_line(std::string_view line) const;
  void follow(const Json& report);
  void tell(Json event);
  void end();

  LiveSessions& sessions_;
  const std::chrono::nanoseconds patience_;
  const std::chrono::steady_clock::time_point started_at_ = std::chrono::steady_clock::now();
  Guarded<Identity> identity_;
  Guarded<EngineState> state_;
  Guarded<std::optional<FileClaim>> claim_;  // of the session's file, for the engine's whole life
  std::atomic<uint64_t> next_request_ = 1;
  std::atomic<bool> refreshing_usage_ = false;

  bool has_extension_ = false;
  std::unique_ptr<ControlListener> control_;
  std::atomic<bool> started_ = false;  // the two above and the child don't change any more
  PieceJoiner events_{[this](Json event) { tell(std::move(event)); }};

  std::atomic<bool> dismissed_ = false;
  std::atomic<bool> given_up_ = false;  // its run was declared over, whatever it still says
  mutable std::mutex life_mutex_;
  std::condition_variable life_changed_;
  Life life_;
  std::unique_ptr<JsonChild> child_;  // its functions use all of the above
};

}  // namespace corvid::server
