// The sessions that somebody works on: one table, whoever works there.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/task.h"
#include "core/agent/equipment_news.h"
#include "core/agent/worker.h"

namespace corvid {

class LiveSessions;

/// How sessions of the external engine get their worker.
struct EngineWorkers {
  std::function<std::shared_ptr<SessionWorker>(LiveSessions&, SessionPlace, SessionChoices)> make;
  size_t limit = 8;  // how many may be there at the same time
};

/// Must outlive what it gives out. Any thread may call. Nothing here waits for a worker to begin, but `wake`.
class LiveSessions {
 public:
  using Worker = std::shared_ptr<SessionWorker>;

  LiveSessions(const AgentPaths& paths, AllowedRoots& workspace_roots, EngineWorkers engines);
  ~LiveSessions();

  const AgentPaths& paths() const { return paths_; }
  /// Where the agents' tools come from: whoever adds to them does it before the first agent starts.
  ToolSources& tool_sources() { return tool_sources_; }

  /// For whoever uses a session, by its id or its file. As long as somebody holds the answer, the session is
  /// in use and isn't closed for being idle. Kind not_found: there is no such session.
  Result<Worker> open(const std::string& session, const SessionChoices& choices = {});
  /// The same, with the worker awake and ready for the command. Whoever has none only wants to watch.
  Result<Worker> wake(const std::string& session, const Json& command = {});
  /// The same as `open`, but null when nobody works there.
  Worker use(const std::string& session);

  /// Mere looks, which keep no session open.
  Worker find(const std::string& id) const;
  std::vector<Worker> all() const;
  std::vector<std::string> running_ids() const;
  /// Those in which a question waits for the user.
  std::vector<std::string> waiting_ids() const;
  /// What the session's file says about how it is run.
  SessionRecord record(const std::string& file) const { return records_.of(file); }
  /// Who works on the session, or would with its next command.
  AgentBackendKind backend_kind(const std::string& session) const;

  /// Someone looks at the session: it isn't idle.
  void touch(const std::string& id);
  /// Gives the session to another worker, who begins with the next command. Commands under way get a moment
  /// to end, and those that come meanwhile wait. Refused while a run is active or messages wait.
  Result<> change_backend(const std::string& session, AgentBackendKind kind);
  /// Ends who works there, also while he begins, and calls `then` when nothing writes to the file any more
  /// and nobody can open the session.
  void remove(const std::string& id, const std::function<void()>& then = {});
  /// Closes what nobody has used for so long: no handle, run, waiting message or open question. Returns the
  /// ids.
  std::vector<std::string> remove_idle(std::chrono::nanoseconds limit);
  /// Asks all to end, and returns at once. Nobody begins from then on.
  void stop_all();
  /// The same, and returns when nothing writes to a session any more.
  void close_all();

  /// For whoever changes what agents work with.
  EquipmentNews& equipment_news() { return equipment_news_; }

  /// The events of a session, from before it has a worker until after.
  std::shared_ptr<SessionEvents> events(const std::string& id);

  /// For somebody who uses a worker and may have it go to another session: calls `go` once all others have
  /// done what they began there, and whoever comes meanwhile waits until that is over. False, without the
  /// call, when they take too long, or the worker has gone before.
  bool hold_back(const std::string& id, const std::function<void()>& go);
  /// The worker has gone there.
  void move(const std::string& old_id, const std::string& new_id);

 private:
  struct Entry {
    Worker worker;         // null while it is being chosen
    bool changes = false;  // one thread decides who works here, and all others wait
    int users = 0;
    int movers = 0;      // those of them who want the worker to go elsewhere: others wait
    bool moves = false;  // one of these has it go
    std::chrono::steady_clock::time_point last_used = std::chrono::steady_clock::now();
  };
  using SharedEntry = std::shared_ptr<Entry>;
  class Change;
  using Lock = std::unique_lock<std::mutex>;

  enum class Held : uint8_t { with_others, never };  // while the worker may go elsewhere
  Result<Worker> open(const std::string& session, const SessionChoices& choices, Held held);
  Result<SessionPlace> locate(const std::string& session) const;
  SharedEntry look_up(const std::string& id) const;
  /// The session's entry, new if need be, once nobody else changes it.
  SharedEntry entry_to_change(Lock& lock, const std::string& id);
  void close(Lock& lock, const SharedEntry& entry, const std::function<void()>& then = {});
  Result<> add(Lock& lock, const SessionPlace& place, const SessionChoices& choices);
  Result<> make_room(Lock& lock);
  static bool is_in_use(const Entry& entry);
  Worker hand_out(const SharedEntry& entry);
  std::vector<Worker> workers() const;

  const AgentPaths& paths_;
  AllowedRoots& workspace_roots_;
  const EngineWorkers engines_;
  ToolSources tool_sources_;
  mutable SessionRecords records_;
  Guarded<std::map<std::string, std::weak_ptr<SessionEvents>>> events_;
  mutable std::mutex mutex_;  // of what follows
  std::condition_variable changed_;
  std::map<std::string, SharedEntry> entries_;
  bool stopped_ = false;
  TaskGroup endings_;
  EquipmentNews equipment_news_{*this};
};

}  // namespace corvid
