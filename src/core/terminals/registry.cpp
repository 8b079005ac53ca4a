/*
 * Keeps the open terminals in a map under a lock, and starts, finds and closes them by id. Slow
 * work, such as starting a shell or waiting for one to end, is done outside that lock, so lookups
 * don't wait for it.
 */
#include "core/terminals/registry.h"

#include "base/ids.h"

namespace corvid {

Result<std::string> TerminalRegistry::open(const std::string& folder, TerminalSize size,
                                           std::optional<std::string> id) {
  if (!id) {
    id = random_uuid();
    std::erase(*id, '-');
  }
  const std::lock_guard lock(opening_);
  // Looked up under the opening lock, so the second of two callers with the same id finds the
  // first one's terminal.
  if (find(*id)) return *id;
  SharedTerminal terminal = TRY(Terminal::start(folder, size));
  // close_all() may have run while the shell started. The terminal is then not stored, and ends
  // with its last pointer when this returns.
  const bool open = state_.with([&](State& state) {
    if (!state.closed) state.terminals.emplace(*id, terminal);
    return !state.closed;
  });
  if (!open) return fail_cancelled();
  return *id;
}

TerminalRegistry::SharedTerminal TerminalRegistry::find(const std::string& id) const {
  // "ab:cd" looks up "ab" and accepts it only if its shell is "cd". Without a colon the whole id
  // is the key, and any shell will do.
  const size_t colon = id.find(':');
  const SharedTerminal terminal = state_.with([&](const State& state) {
    const auto found = state.terminals.find(id.substr(0, colon));
    return found == state.terminals.end() ? nullptr : found->second;
  });
  return terminal && (colon == id.npos || terminal->shell() == id.substr(colon + 1)) ? terminal : nullptr;
}

bool TerminalRegistry::close(const std::string& id) {
  SharedTerminal terminal = find(id);
  const bool removed = terminal && state_.with([&](State& state) {
    // Compares the terminal, not the id, which may have passed to a new one since find(). Of two
    // threads that close the same one, only one gets true.
    return std::erase_if(state.terminals, [&](const auto& entry) { return entry.second == terminal; }) > 0;
  });
  if (removed) end(std::move(terminal));
  return removed;
}

void TerminalRegistry::close_all() {
  const auto terminals = state_.with([](State& state) {
    // Set in the same step that empties the map, so open() can't add one in between.
    state.closed = true;
    return std::exchange(state.terminals, {});
  });
  for (const auto& [id, terminal] : terminals) end(terminal);
}

// Its programs may need a moment, and whoever follows it still holds it.
void TerminalRegistry::end(SharedTerminal terminal) {
  terminal->close();
  // Without a thread it ends here.
  (void)endings_.start("close terminal", [terminal = std::move(terminal)]() mutable { terminal.reset(); });
}

std::vector<TerminalRegistry::SharedTerminal> TerminalRegistry::list() const {
  return state_.with([](const State& state) {
    std::vector<SharedTerminal> terminals;
    for (const auto& [id, terminal] : state.terminals) terminals.push_back(terminal);
    return terminals;
  });
}

}  // namespace corvid
