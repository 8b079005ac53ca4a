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
  if (find(*id)) return *id;
  SharedTerminal terminal = TRY(Terminal::start(folder, size));
  const bool open = state_.with([&](State& state) {
    if (!state.closed) state.terminals.emplace(*id, terminal);
    return !state.closed;
  });
  if (!open) return fail_cancelled();
  return *id;
}

TerminalRegistry::SharedTerminal TerminalRegistry::find(const std::string& id) const {
  return state_.with([&](const State& state) {
    const auto found = state.terminals.find(id);
    return found == state.terminals.end() ? nullptr : found->second;
  });
}

bool TerminalRegistry::close(const std::string& id) {
  auto removed = state_.with([&](State& state) { return state.terminals.extract(id); });
  if (removed.empty()) return false;
  end(std::move(removed.mapped()));
  return true;
}

void TerminalRegistry::close_all() {
  const auto terminals = state_.with([](State& state) {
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
