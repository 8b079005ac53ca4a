// The summary of a conversation's older part, written by the session's own model.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "ai/provider.h"
#include "harness/compaction/cut_point.h"
#include "harness/run/retry.h"

namespace corvid {

struct SummarizerContext {
  Model model;
  std::shared_ptr<ModelProvider> provider;
  StreamSettings stream = {};
  ThinkingLevel thinking_level = ThinkingLevel::off;
  RetryPolicy retry = {};
  uint64_t window = 0;                           // how many tokens the model takes; 0: nobody knows
  int64_t reserve_tokens = 0;                    // most of them may go into the summary
  std::optional<std::string> instructions = {};  // what a person wants it to dwell on
  CancelToken cancel = {};
};

/// Asks the model once, and once more for the first part of a turn whose end is kept. What its window can't
/// hold is told in several requests, each with the summary so far. Nothing is stored.
/// Fails with kind cancelled when the token has fired.
Result<CompactionEntry> summarize_compaction(const PreparedCompaction& prepared,
                                             const SummarizerContext& context);

}  // namespace corvid
