// All terminals of the program, by their ids.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/task.h"
#include "core/terminals/terminal.h"

namespace corvid {

/// Any thread may call.
class TerminalRegistry {
 public:
  using SharedTerminal = std::shared_ptr<Terminal>;

  /// Starts a shell, and returns the terminal's id: the one given, or a new one. A terminal that has this id
  /// already is left as it is.
  Result<std::string> open(const std::string& folder, TerminalSize size, std::optional<std::string> id = {});
  /// Null when there is none. "ID:SHELL" means that shell alone, and none that has got its id since.
  SharedTerminal find(const std::string& id) const;
  /// Hangs up and forgets it, named in the same way. False when there is none.
  bool close(const std::string& id);
  /// All at once. None starts from then on.
  void close_all();

  std::vector<SharedTerminal> list() const;

 private:
  struct State {
    std::map<std::string, SharedTerminal> terminals;
    bool closed = false;
  };
  void end(SharedTerminal terminal);

  std::mutex opening_;  // held while a shell starts: two who want the same id get one terminal
  Guarded<State> state_;
  TaskGroup endings_;
};

}  // namespace corvid
