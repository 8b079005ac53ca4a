// What a harness tells its owner beside the events of its runs.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "harness/session/journal_record.h"

namespace corvid {

struct RunStartNotice {
  std::string run_id;
};
/// Everything that belongs to the run is stored; the harness is free right after.
struct RunEndNotice {
  std::string run_id;
  std::optional<std::string> leaf_id;
  OperationOutcome outcome;
};
/// Comes twice: when the summary is begun, and when it is done or given up.
struct CompactionProgressNotice {
  bool requested = false;  // by a person, not by a run that needed room
  bool active = false;
};

struct HarnessNotice : std::variant<RunStartNotice, RunEndNotice, CompactionProgressNotice> {
  using variant::variant;
};

/// Called on the thread of the operation, which goes on when it returns.
using HarnessNoticeSink = std::function<void(const HarnessNotice&)>;

}  // namespace corvid
