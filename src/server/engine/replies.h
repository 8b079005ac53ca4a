// Answers that others still owe us, told apart by the ids of their questions alone.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/json.h"
#include "base/queue.h"

namespace corvid::server {

using Reply = OneShot<Result<Json>>;

/// Each question ends once: it is answered, withdrawn by who asked it, or ended by `close`. Any thread may
/// call.
class Replies {
 public:
  struct Awaited {
    std::string question;  // what was asked, for whoever brings the answer
    Reply reply;
  };

  /// Nothing once closed. An older question of the same id ends with an error.
  std::optional<Reply> await(const std::string& id, std::string question);
  /// For whoever has the answer. Nothing when nobody waits for it any more.
  std::optional<Awaited> take(const std::string& id);
  /// Nothing when the answer doesn't come in time, or the token fires: then nobody waits for it any more.
  std::optional<Result<Json>> wait(const std::string& id, const Reply& reply, std::chrono::nanoseconds limit,
                                   const CancelToken& cancel);
  /// False when the reply is there already, or comes just now.
  bool withdraw(const std::string& id, const Reply& reply);
  /// All who wait get this error. Nobody can wait here from then on.
  void close(const Error& error);

 private:
  struct State {
    std::map<std::string, Awaited> awaited;
    bool closed = false;
  };
  Guarded<State> state_;
};

}  // namespace corvid::server
