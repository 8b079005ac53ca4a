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
#include "base/line_splitter.h"
#include "base/task.h"
#include "core/agent/backend.h"
#include "os/process.h"
#include "server/engine/control.h"
#include "server/engine/engine_state.h"
#include "server/engine/piece_joiner.h"
#include "server/engine/replies.h"

namespace corvid::server {

/// Any thread may call, and any number of requests may wait at the same time.
class RpcSession {
 public:
  struct Surroundings {
    const AgentPaths& paths;
    /// The events of a session, by its id.
    std::function<std::shared_ptr<SessionEvents>(const std::string& id)> events;
    /// The engine works on another session now. Called while its output waits to be read.
    std::function<void(const std::string& old_id, const std::string& new_id)> on_move;
    /// How long an answer may take.
    std::chrono::nanoseconds patience = std::chrono::seconds(120);
  };

  RpcSession(SessionPlace place, Surroundings surroundings);
  /// Closes it.
  ~RpcSession();

  /// Starts the program. Must be called once by whoever made the session, who then calls `settle`: until
  /// then others wait.
  Result<> start(ProcessCommand command, bool with_extension);

  /// The data that the engine answers to a command, which must be an object. One without an id gets one.
  Result<Json> request(Json command);
  /// The same for the agent extension inside the engine. Fails at once when it has none.
  Result<Json> ask_extension(const std::string& method, Json parameters);
  /// Writes a line that gets no answer.
  Result<> send(const Json& line);

  /// Changes when the engine goes to another session.
  SessionPlace place() const;
  const AgentPaths& paths() const { return around_.paths; }
  /// As the engine reported it last, and its events since.
  Json state() const;
  bool busy() const;
  /// The events of extensions that wait for the user's answer, by their ids.
  std::map<std::string, Json> questions() const;
  Json debug_info() const;

  /// Both ask the engine. What it doesn't answer stays as it was.
  void refresh_state();
  void refresh_context_usage();
  void note_abort(bool requested);
  void forget_question(const std::string& id);

  /// Someone uses the session: it isn't idle.
  void touch() { last_used_ = std::chrono::steady_clock::now(); }
  std::chrono::nanoseconds idle_time() const { return std::chrono::steady_clock::now() - last_used_.load(); }

  /// After `unsettle` and until `settle`, it isn't known which session the engine works on.
  void unsettle();
  void settle();
  /// False when the session has closed or its engine ended.
  bool wait_until_settled();

  /// Ends the engine with all that it has started, and returns at once. Nobody can use the session then.
  void stop();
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
    int unsettled = 1;
    bool active = false;  // from the start until its processes are gone
    bool ended = false;
  };

  Result<> launch(ProcessCommand command);
  Result<Json> ask(Json command, std::string question);
  Result<uint64_t> write_line(const Json& line);
  void give_up();
  std::string system_prompt();

  // In the thread that reads the engine's output.
  void read_to_end();
  void take_line(std::string_view line);
  void take_response(const Json& response);
  void follow(const Json& report);
  void tell(Json event);
  void end();

  const Surroundings around_;
  const std::chrono::steady_clock::time_point started_at_ = std::chrono::steady_clock::now();
  std::atomic<std::chrono::steady_clock::time_point> last_used_ = started_at_;
  Guarded<Identity> identity_;
  Guarded<EngineState> state_;
  Replies replies_;
  std::atomic<uint64_t> next_request_ = 1;
  std::atomic<bool> refreshing_usage_ = false;

  bool has_extension_ = false;
  std::unique_ptr<ControlListener> control_;
  std::optional<ChildProcess> child_;
  std::atomic<bool> started_ = false;  // the three above don't change any more
  PieceJoiner events_{[this](Json event) { tell(std::move(event)); }};
  LineSplitter output_;
  LineSplitter errors_;

  std::atomic<bool> dismissed_ = false;
  mutable std::mutex life_mutex_;
  std::condition_variable life_changed_;
  Life life_;
  TaskGroup tasks_;
};

}  // namespace corvid::server
