// Whoever works on a session: our own agent, or the external engine.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/agent/native_backend.h"
#include "core/agent/session_records.h"

namespace corvid {

/// What a new session begins with.
struct SessionChoices {
  std::optional<std::string> provider = {};  // counts together with the model
  std::optional<std::string> model_id = {};
  std::optional<std::string> thinking_level = {};
  std::optional<std::vector<std::string>> tool_names = {};
};

enum class SystemPrompt : uint8_t { left_out, shown };

/// Making one starts nothing. Any thread may call.
class SessionWorker {
 public:
  virtual ~SessionWorker() = default;

  virtual AgentBackendKind kind() const = 0;
  /// The external engine may go to another session.
  virtual SessionPlace place() const = 0;

  /// Has it begin its work unless it has; those who ask at the same time wait for one start. `command` is
  /// what it is woken for. Kind cancelled: it was ended meanwhile, and hasn't taken anything.
  virtual Result<> wake(const Json& command) = 0;
  /// Wakes it, does what the command's `type` says, and answers its data.
  virtual Result<Json> run_command(const Json& command) = 0;

  /// What watchers are told. Never fails: what isn't known is null.
  virtual Json state(SystemPrompt system_prompt) const = 0;
  /// What it would get in place of its tools and instructions if it began now, in short; nothing when it
  /// would get the same. Reads files, and wakes nobody.
  virtual std::optional<std::string> newer_equipment(const CancelToken& /*cancel*/) const {
    return std::nullopt;
  }
  /// Asks it for what it doesn't tell by itself.
  virtual void refresh_state() {}
  /// A run is active.
  virtual bool busy() const = 0;
  /// It has taken messages that no run has seen yet.
  virtual bool has_waiting_messages() const = 0;
  /// The events that wait for the user's answer, by their ids.
  virtual std::map<std::string, Json> questions() const = 0;

  /// Asks it to end, also while it begins, and returns at once. It takes nothing more.
  virtual void stop() = 0;
  /// The same, and returns when nothing of it writes to the session's file any more.
  virtual void close() = 0;
  /// Stopped, or ended by itself: another may take its place once it is closed.
  virtual bool over() const = 0;
};

}  // namespace corvid
