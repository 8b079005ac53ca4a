// What the engine told last about its session, kept up to date by its events.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "base/cancel.h"
#include "base/json.h"

namespace corvid::server {

struct EngineState {
  EngineState() { take_report({{"isStreaming", false}}); }

  Json value;                             // as clients get it
  bool busy = false;                      // a run is active
  CancelToken run_over;                   // fires at the end of the newest
  std::map<std::string, Json> questions;  // events of extensions that wait for the user's answer, by id
  std::set<std::string, std::less<>> answered;
  bool abort_requested = false;
  /// When the engine took a prompt whose run hasn't begun.
  std::optional<std::chrono::steady_clock::time_point> prompted_at;

  /// What `get_state` answered.
  void take_report(const Json& report);
  /// An event that clients must get before this one is the answer.
  std::optional<Json> take_event(const Json& event);
  /// Somebody answers a question. False when another one has done so before.
  bool take_answer(const std::string& id);
  /// Messages wait for their run, or for one that is about to begin.
  bool has_waiting_messages() const;
  /// The engine has gone.
  void end();
};

/// What a response holds: its data, or the text of its failure.
Result<Json> read_response(const Json& response, std::string_view usual_failure);

/// Whether an extension waits for the user's answer, or only shows something.
bool is_blocking_dialog_request(const Json& event);

}  // namespace corvid::server
