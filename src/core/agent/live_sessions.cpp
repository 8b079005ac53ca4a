/*
 * Keeps a table from session id to the worker that serves it, and decides who may start, end, swap
 * or move that worker. One mutex guards the table, but slow work such as closing a worker or
 * reading its file runs without it: a thread first marks the entry through Change, and others wait
 * on one condition variable until the mark is gone. Then they look the entry up again, because it
 * may have been erased or replaced. Handles from hand_out count as users, and idle closing, moves
 * and changes of backend go by that count.
 */
#include "core/agent/live_sessions.h"

#include "base/parallel.h"
#include "core/agent/agent_session.h"
#include "harness/session/file.h"
#include "os/file.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// For commands under way when their session gets another worker.
constexpr auto time_to_finish = 2s;

Error stopping_error() {
  return {"corvid is stopping"};
}

// A worker that goes to another session may ask first whether it should, or never arrive: people must see
// that, answer, and be able to stop it.
bool belongs_to_move(const Json& command) {
  const auto type = string_member(command, "type");
  return !type || type == "extension_ui_response" || type == "abort";
}

}  // namespace

/// As long as it lives, one thread decides who works in a session, and all others wait. It ends with the lock
/// held, whatever has failed meanwhile.
class LiveSessions::Change {
 public:
  Change(LiveSessions& sessions, Lock& lock, SharedEntry entry)
      : sessions_(sessions), lock_(lock), entry_(std::move(entry)) {
    entry_->changes = true;
  }
  ~Change() {
    // A throw between unlock and lock gets here with the lock released.
    if (!lock_.owns_lock()) lock_.lock();
    // The entry is sought by pointer, not by id: move may have put another one in its place
    // meanwhile, and that one must stay.
    entry_->changes = false;
    // What has no worker is no entry.
    if (!entry_->worker)
      std::erase_if(sessions_.entries_, [this](const auto& known) { return known.second == entry_; });
    sessions_.changed_.notify_all();
  }
  Change(const Change&) = delete;
  Change& operator=(const Change&) = delete;

 private:
  LiveSessions& sessions_;
  Lock& lock_;
  const SharedEntry entry_;
};

LiveSessions::LiveSessions(const AgentPaths& paths, AllowedRoots& workspace_roots, EngineWorkers engines)
    : paths_(paths), workspace_roots_(workspace_roots), engines_(std::move(engines)) {}

LiveSessions::~LiveSessions() {
  close_all();
}

// Using them.

Result<LiveSessions::Worker> LiveSessions::open(const std::string& session, const SessionChoices& choices) {
  return open(session, choices, Held::with_others);
}

Result<LiveSessions::Worker> LiveSessions::open(const std::string& session, const SessionChoices& choices,
                                                Held held) {
  std::optional<SessionPlace> place;  // what was asked for may be a path
  Lock lock(mutex_);
  // Each round deals with one state of the entry and then looks again, as the lock may have been
  // free in between. For a path, the first look finds nothing and locate gives the id; the second
  // finds nothing either, and add brings in a worker; the third hands it out.
  while (!stopped_) {
    const SharedEntry entry = look_up(place ? place->id : session);
    if (entry && (entry->changes || (entry->movers > 0 && held == Held::with_others))) {
      changed_.wait(lock);
    } else if (entry && entry->worker->over()) {
      close(lock, entry);
    } else if (entry) {
      return hand_out(entry);
    } else if (place) {
      TRY(add(lock, *place, choices));
    } else {
      lock.unlock();
      place = TRY(locate(session));
      TRY(expect_disk_to_answer(place->cwd));
      lock.lock();
    }
  }
  return std::unexpected(stopping_error());
}

Result<LiveSessions::Worker> LiveSessions::wake(const std::string& session, const Json& command) {
  while (true) {
    Worker worker = TRY(open(session, {}, belongs_to_move(command) ? Held::never : Held::with_others));
    const auto woken = worker->wake(command);
    if (woken) return worker;
    // Another may have got the session while this one began.
    if (woken.error().kind != ErrorKind::cancelled || !worker->over()) return std::unexpected(woken.error());
  }
}

LiveSessions::Worker LiveSessions::use(const std::string& session) {
  std::string id = session;
  if (!find(id))
    if (const auto place = locate(session)) id = place->id;
  Lock lock(mutex_);
  while (!stopped_) {
    const SharedEntry entry = look_up(id);
    if (!entry) return nullptr;
    if (!entry->changes && entry->movers == 0) return entry->worker->over() ? nullptr : hand_out(entry);
    changed_.wait(lock);
  }
  return nullptr;
}

// With the lock held, as all that takes or gives an entry.
LiveSessions::Worker LiveSessions::hand_out(const SharedEntry& entry) {
  ++entry->users;
  // The handle has a count of its own, apart from entry->worker: its deleter ends no worker, but
  // gives the use back. It holds entry and worker, so both outlive their place in the table. It
  // takes mutex_, so no thread may drop the last copy while it holds the lock.
  const auto give_back = [this, entry, worker = entry->worker](SessionWorker*) {
    const std::lock_guard lock(mutex_);
    entry->last_used = Clock::now();
    // Wakes hold_back once only movers are left, and change_backend at zero. With 3 users and 1
    // mover, the drop to 2 wakes nobody, the drop to 1 does.
    if (--entry->users <= entry->movers) changed_.notify_all();
  };
  return {entry->worker.get(), give_back};
}

Result<SessionPlace> LiveSessions::locate(const std::string& session) const {
  const auto file = find_session_path(paths_.sessions_dir, session);
  if (!file) return fail(ErrorKind::not_found, "Session not found");
  const SessionHeader header = TRY(read_session_header(*file));
  return SessionPlace{.id = header.id, .file = *file, .cwd = header.cwd};
}

// Changing who works there.

LiveSessions::SharedEntry LiveSessions::look_up(const std::string& id) const {
  const auto found = entries_.find(id);
  return found == entries_.end() ? nullptr : found->second;
}

LiveSessions::SharedEntry LiveSessions::entry_to_change(Lock& lock, const std::string& id) {
  // The entry comes back unclaimed, and a new one has no worker. The caller must make its Change
  // before the lock is released, or another thread could claim the same entry or use the null
  // worker.
  SharedEntry entry;
  while ((entry = look_up(id)) && entry->changes) changed_.wait(lock);
  if (!entry) entry = entries_[id] = std::make_shared<Entry>();
  return entry;
}

void LiveSessions::close(Lock& lock, const SharedEntry& entry, const std::function<void()>& then) {
  // The claim outlasts the unlocked part, so `then` runs after the worker has closed and while
  // open still waits.
  const Change change(*this, lock, entry);
  const Worker worker = entry->worker;
  lock.unlock();
  if (worker) worker->close();
  if (then) then();
  lock.lock();
  entry->worker = nullptr;
}

Result<> LiveSessions::add(Lock& lock, const SessionPlace& place, const SessionChoices& choices) {
  // The empty entry holds the place while the worker is made, so a second open of the same id
  // waits instead of making another.
  const SharedEntry entry = entry_to_change(lock, place.id);
  const Change change(*this, lock, entry);
  lock.unlock();
  // Asked only now that nobody else can delete the session or give it away.
  const bool is_there = is_file(place.file);
  const SessionRecord record = records_.of(place.file);
  const bool for_engine = record.backend == AgentBackendKind::rpc;
  add_allowed_root(workspace_roots_, place.cwd);
  Worker worker =
      for_engine ? engines_.make(*this, place, choices)
                 : std::make_shared<AgentSession>(place,
                                                  BackendSurroundings{.paths = paths_,
                                                                      .workspace_roots = workspace_roots_,
                                                                      .tool_sources = tool_sources_,
                                                                      .events = events(place.id),
                                                                      .options = record.options},
                                                  choices);
  lock.lock();
  // The worker enters the table only if all of these checks pass. Otherwise it is dropped here,
  // and Change removes the empty entry.
  Result<> room;
  if (!is_there) room = fail(ErrorKind::not_found, "Session not found");
  if (room && for_engine) room = make_room(lock);
  // Comes after make_room, which may release the lock, so that a stop during that time still
  // counts. close_all might not see a worker that is added later.
  if (room && stopped_) room = std::unexpected(stopping_error());
  if (room) entry->worker = std::move(worker);
  return room;
}

// Has the engine that nobody has needed for longest end when there are as many as may be.
Result<> LiveSessions::make_room(Lock& lock) {
  // Counts afresh in each round, as closing and waiting both release the lock. On success the lock
  // stays held until add has stored its worker, so no other engine comes in between. With a limit
  // of 2 and idle engines last used at 10:00 and 10:05, the first is closed, the next count is 1,
  // and there is room.
  while (true) {
    size_t count = 0;
    bool one_ends = false;
    SharedEntry leaving;
    for (const auto& [id, entry] : entries_) {
      if (!entry->worker || entry->worker->kind() != AgentBackendKind::rpc) continue;
      ++count;
      // An engine that is being changed can't be picked, but its place may become free, which is
      // worth waiting for.
      one_ends |= entry->changes;
      if (entry->changes || is_in_use(*entry)) continue;
      if (!leaving || entry->worker->over() || entry->last_used < leaving->last_used) leaving = entry;
      if (leaving->worker->over()) break;
    }
    if (count < engines_.limit) return {};
    if (leaving)
      close(lock, leaving);
    else if (one_ends)
      changed_.wait(lock);
    else
      return fail(
          "nimbo RPC session limit reached ({}); close idle sessions or raise CORVID_NIMBO_RPC_MAX_SESSIONS",
          engines_.limit);
  }
}

Result<> LiveSessions::change_backend(const std::string& session, AgentBackendKind kind) {
  const SessionPlace place = TRY(locate(session));
  Lock lock(mutex_);
  const SharedEntry entry = entry_to_change(lock, place.id);
  const Change change(*this, lock, entry);
  const Worker worker = entry->worker;
  const auto runs = [&] { return worker && worker->busy(); };
  // The claim keeps new users out, so the count can only fall. When the time is up, the change
  // goes on despite those who are left, unless a run or a waiting message forbids it.
  if (!runs()) changed_.wait_for(lock, time_to_finish, [&] { return entry->users == 0; });
  Result<> changed;
  if (runs())
    changed = fail(ErrorKind::busy, "Cannot change the agent backend while the session is running");
  else if (worker && worker->has_waiting_messages())
    changed = fail(ErrorKind::busy, "Cannot change the agent backend while messages wait to be sent");
  if (changed) {
    lock.unlock();
    changed = record_session_backend(place.file, kind);
    lock.lock();
  }
  // close makes a second Change for the same entry. Its end clears the mark and erases the entry,
  // and the outer one then finds nothing to erase, all under one hold of the lock.
  if (changed) close(lock, entry);
  return changed;
}

void LiveSessions::remove(const std::string& id, const std::function<void()>& then) {
  (void)tool_sources_.end_work(id);
  // Works for a session without a worker too: entry_to_change then makes an empty entry, which
  // keeps others out while `then` runs.
  Lock lock(mutex_);
  close(lock, entry_to_change(lock, id), [&] {
    (void)tool_sources_.end_work(id);  // what its agent has asked for while it ended
    if (then) then();
  });
}

bool LiveSessions::is_in_use(const Entry& entry) {
  const Worker& worker = entry.worker;
  return !worker->over() && (entry.users > 0 || worker->busy() || worker->has_waiting_messages() ||
                             !worker->questions().empty());
}

std::vector<std::string> LiveSessions::remove_idle(std::chrono::nanoseconds limit) {
  std::vector<std::string> removed;
  if (limit <= 0ns) return removed;
  std::vector<SharedEntry> leaving;
  Lock lock(mutex_);
  const auto now = Clock::now();
  for (const auto& [id, entry] : entries_) {
    if (entry->changes) continue;
    const bool ended = entry->worker->over();
    // Idle time is measured from the last look that found the session in use, or from the last
    // handle given back or touch, if later.
    if (is_in_use(*entry)) entry->last_used = now;
    if (!ended && now - entry->last_used < limit) continue;
    if (!ended) removed.push_back(id);
    // Claimed by hand, because the lock is released before close makes its Change, which then also
    // ends this claim.
    entry->changes = true;
    leaving.push_back(entry);
  }
  lock.unlock();
  for (const SharedEntry& entry : leaving) entry->worker->stop();
  // Side by side: each has programs to end, and whoever wants one of these sessions now waits for that.
  for_each_in_parallel(leaving.size(), [&](size_t i) {
    Lock its_lock(mutex_);
    close(its_lock, leaving[i]);
  });
  return removed;
}

void LiveSessions::stop_all() {
  {
    const std::lock_guard lock(mutex_);
    // Set under the lock, so that no waiter can miss it between its check and its wait.
    stopped_ = true;
    changed_.notify_all();
  }
  equipment_news_.stop();
  for (const Worker& worker : all()) worker->stop();
}

void LiveSessions::close_all() {
  stop_all();
  for (const Worker& worker : workers()) worker->close();
}

// Workers that go elsewhere.

bool LiveSessions::hold_back(const std::string& id, const std::function<void()>& go) {
  Lock lock(mutex_);
  const SharedEntry entry = look_up(id);
  if (!entry) return false;
  // The caller is a user itself and counts in both numbers, so users <= movers means that only
  // those who want a move are left. Raising movers also makes ordinary open calls wait, which lets
  // the users drain.
  ++entry->movers;
  const bool alone =
      changed_.wait_for(lock, time_to_finish, [&] { return !entry->moves && entry->users <= entry->movers; });
  // Another mover may have taken the worker to a new id during the wait; then this id has no entry
  // or a different one.
  const bool may_go = alone && look_up(id) == entry;
  if (may_go) {
    // Keeps a second mover waiting while go runs without the lock, which go needs to be free for
    // calling move.
    entry->moves = true;
    lock.unlock();
    go();
    lock.lock();
    entry->moves = false;
  }
  --entry->movers;
  changed_.notify_all();
  return may_go;
}

void LiveSessions::move(const std::string& old_id, const std::string& new_id) {
  Lock lock(mutex_);
  const SharedEntry entry = look_up(old_id);
  if (!entry || entry->changes) return;  // it is about to end
  // Erasing first also covers equal ids: the entry is put back, and replaced is null.
  entries_.erase(old_id);
  const SharedEntry replaced = std::exchange(entries_[new_id], entry);
  changed_.notify_all();
  // Two would write to one file. It may take a while, and the caller must go on.
  if (!replaced || !replaced->worker) return;
  const auto closes = endings_.start("replaced worker", [worker = replaced->worker] { worker->close(); });
  lock.unlock();
  if (!closes) replaced->worker->close();
}

// Looking at them.

LiveSessions::Worker LiveSessions::find(const std::string& id) const {
  const std::lock_guard lock(mutex_);
  const SharedEntry entry = look_up(id);
  return entry && entry->worker && !entry->worker->over() ? entry->worker : nullptr;
}

// Also of those that are over, but may still write.
std::vector<LiveSessions::Worker> LiveSessions::workers() const {
  const std::lock_guard lock(mutex_);
  std::vector<Worker> workers;
  for (const auto& [id, entry] : entries_)
    if (entry->worker) workers.push_back(entry->worker);
  return workers;
}

std::vector<LiveSessions::Worker> LiveSessions::all() const {
  std::vector<Worker> live = workers();
  std::erase_if(live, std::mem_fn(&SessionWorker::over));
  return live;
}

std::vector<std::string> LiveSessions::running_ids() const {
  std::vector<std::string> ids;
  for (const Worker& worker : all())
    if (worker->busy()) ids.push_back(worker->place().id);
  return ids;
}

std::vector<std::string> LiveSessions::waiting_ids() const {
  std::vector<std::string> ids;
  for (const Worker& worker : all())
    if (!worker->questions().empty()) ids.push_back(worker->place().id);
  return ids;
}

AgentBackendKind LiveSessions::backend_kind(const std::string& session) const {
  if (const Worker worker = find(session)) return worker->kind();
  const auto file = find_session_path(paths_.sessions_dir, session);
  return file ? records_.of(*file).backend : AgentBackendKind::rpc;
}

void LiveSessions::touch(const std::string& id) {
  const std::lock_guard lock(mutex_);
  if (const SharedEntry entry = look_up(id)) entry->last_used = Clock::now();
}

std::shared_ptr<SessionEvents> LiveSessions::events(const std::string& id) {
  return events_.with([&](auto& all) {
    // The map keeps no stream alive, only its holders do. As long as somebody holds it, a new
    // worker gets the same object as the one before.
    std::erase_if(all, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<SessionEvents>& known = all[id];
    auto events = known.lock();
    if (!events) known = events = std::make_shared<SessionEvents>();
    return events;
  });
}

}  // namespace corvid
