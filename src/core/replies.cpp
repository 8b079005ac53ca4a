/*
 * Matches answers with the questions that wait for them, through a guarded map from ids to
 * replies. Whoever gets an entry out of the map is the one who may end that question, so two
 * threads can't both do it. Replies are set and `read` is called after the guarded step, so
 * neither holds up other callers.
 */
#include "core/replies.h"

namespace corvid {

std::optional<Replies::Reply> Replies::await(const std::string& id, Read read) {
  std::optional<Awaited> replaced;
  const Awaited added{std::move(read), Reply()};
  const bool open = state_.with([&](State& state) {
    if (state.closed) return false;
    const auto [place, is_new] = state.awaited.try_emplace(id, added);
    // `try_emplace` leaves an existing entry as it is, so the older question can be swapped out
    // whole and ended further down.
    if (!is_new) replaced = std::exchange(place->second, added);
    return true;
  });
  if (!open) return std::nullopt;
  if (replaced)
    replaced->reply.set(corvid::fail(ErrorKind::exists, "another question of the same id was asked"));
  return added.reply;
}

std::optional<Replies::Awaited> Replies::take(const std::string& id) {
  return state_.with([&](State& state) -> std::optional<Awaited> {
    auto found = state.awaited.extract(id);
    if (found.empty()) return std::nullopt;
    return std::move(found.mapped());
  });
}

bool Replies::answer(const std::string& id, const Json& message) {
  const auto awaited = take(id);
  // Without a `read`, the message itself is the answer.
  if (awaited) awaited->reply.set(awaited->read ? awaited->read(message) : message);
  return awaited.has_value();
}

bool Replies::fail(const std::string& id, const Error& error) {
  const auto awaited = take(id);
  if (awaited) awaited->reply.set(std::unexpected(error));
  return awaited.has_value();
}

std::optional<Result<Json>> Replies::wait(const std::string& id, const Reply& reply,
                                          std::chrono::nanoseconds limit, const CancelToken& cancel) {
  if (auto answer = reply.wait_for(limit, cancel)) return answer;
  // An `answer` may have taken the entry just as the time ran out, without having set the reply
  // yet. Then there is nothing to withdraw, and waiting on brings the reply that is already on its
  // way.
  if (withdraw(id, reply)) return std::nullopt;
  return reply.wait();
}

bool Replies::withdraw(const std::string& id, const Reply& reply) {
  return state_.with([&](State& state) {
    const auto found = state.awaited.find(id);
    // The id alone isn't enough: a newer question may have taken it over, and the older asker must
    // not remove that one.
    if (found == state.awaited.end() || found->second.reply != reply) return false;
    state.awaited.erase(found);
    return true;
  });
}

void Replies::fail_all(const Error& error) {
  const auto awaited = state_.with([](State& state) { return std::exchange(state.awaited, {}); });
  for (const auto& [id, waiting] : awaited) waiting.reply.set(std::unexpected(error));
}

void Replies::close(const Error& error) {
  // Closing comes first. In the other order, a question could slip in after the map was emptied
  // and wait with nobody to end it.
  state_.with([](State& state) { state.closed = true; });
  fail_all(error);
}

}  // namespace corvid
