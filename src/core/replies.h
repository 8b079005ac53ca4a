// Answers that others still owe us, told apart by the ids of their questions alone.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/json.h"
#include "base/queue.h"

namespace corvid {

/// Each question ends once: it is answered, withdrawn by who asked it, or ended by `close`. Any thread may
/// call.
class Replies {
 public:
  using Reply = OneShot<Result<Json>>;
  /// Makes the answer from the message that brings it, in the thread that has read it.
  using Read = std::function<Result<Json>(const Json& message)>;

  /// Nothing once closed. An older question of the same id ends with an error of the kind exists.
  std::optional<Reply> await(const std::string& id, Read read);
  /// For whoever has the answer, or knows that none will come. False when nobody waits for it any more.
  bool answer(const std::string& id, const Json& message);
  bool fail(const std::string& id, const Error& error);

  /// Nothing when the answer doesn't come in time, or the token fires: then nobody waits for it any more.
  std::optional<Result<Json>> wait(const std::string& id, const Reply& reply, std::chrono::nanoseconds limit,
                                   const CancelToken& cancel);
  /// False when the reply is there already, or comes just now.
  bool withdraw(const std::string& id, const Reply& reply);

  /// All who wait get this error.
  void fail_all(const Error& error);
  /// The same, and nobody can wait here from then on.
  void close(const Error& error);

 private:
  struct Awaited {
    Read read;
    Reply reply;
  };
  struct State {
    std::map<std::string, Awaited> awaited;
    bool closed = false;
  };
  std::optional<Awaited> take(const std::string& id);
  Guarded<State> state_;
};

}  // namespace corvid
