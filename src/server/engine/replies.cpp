/*
 * Matches answers to the requests that wait for them, by id. await enters a request, take hands it
 * to whoever has the answer, and withdraw or close removes it otherwise. An entry leaves the map
 * under the lock, so just one side gets to settle it.
 */
#include "server/engine/replies.h"

namespace corvid::server {

std::optional<Reply> Replies::await(const std::string& id, std::string question) {
  std::optional<Awaited> replaced;
  const Awaited added{std::move(question), Reply()};
  const bool open = state_.with([&](State& state) {
    if (state.closed) return false;
    const auto [place, is_new] = state.awaited.try_emplace(id, added);
    // The same id asked again: the earlier waiter gets an error below, outside the lock, instead
    // of waiting on.
    if (!is_new) replaced = std::exchange(place->second, added);
    return true;
  });
  if (!open) return std::nullopt;
  if (replaced) replaced->reply.set(fail("nimbo RPC process exited"));
  return added.reply;
}

std::optional<Replies::Awaited> Replies::take(const std::string& id) {
  return state_.with([&](State& state) -> std::optional<Awaited> {
    auto found = state.awaited.extract(id);
    if (found.empty()) return std::nullopt;
    return std::move(found.mapped());
  });
}

std::optional<Result<Json>> Replies::wait(const std::string& id, const Reply& reply,
                                          std::chrono::nanoseconds limit, const CancelToken& cancel) {
  if (auto answer = reply.wait_for(limit, cancel)) return answer;
  // Time is up or the wait was cancelled. If the entry is gone already, somebody has taken it and
  // is about to set the answer, so it is worth waiting for.
  if (withdraw(id, reply)) return std::nullopt;
  return reply.wait();
}

bool Replies::withdraw(const std::string& id, const Reply& reply) {
  return state_.with([&](State& state) {
    const auto found = state.awaited.find(id);
    // The id may belong to a newer request by now, which must stay.
    if (found == state.awaited.end() || found->second.reply != reply) return false;
    state.awaited.erase(found);
    return true;
  });
}

void Replies::close(const Error& error) {
  const auto awaited = state_.with([](State& state) {
    // Set together with emptying the map, so a later await gets nothing rather than a reply that
    // nobody would set.
    state.closed = true;
    return std::exchange(state.awaited, {});
  });
  for (const auto& [id, waiting] : awaited) waiting.reply.set(std::unexpected(error));
}

}  // namespace corvid::server
