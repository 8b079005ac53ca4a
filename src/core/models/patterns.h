// The patterns of the setting enabledModels: "openai/*", "!openai/gpt-4*", "*/opus:high".
//
// A pattern is a "provider/id", or a glob of such; "!" before it excludes what it matches, and a
// thinking level after it is preferred for these models. What is the whole name of a model means that one,
// even if it ends like a level, as "ollama/phi3:medium" does.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "ai/model.h"
#include "base/glob.h"

namespace corvid {

using Patterns = std::vector<std::string>;
using ModelKeys = std::vector<std::string>;

class ModelPattern {
 public:
  /// `keys` are those of all models that it may mean.
  ModelPattern(std::string_view text, const ModelKeys& keys);

  bool excludes() const { return excludes_; }
  std::optional<ThinkingLevel> thinking_level() const { return thinking_level_; }
  bool matches(std::string_view key) const;

 private:
  bool excludes_;
  std::optional<ThinkingLevel> thinking_level_;
  std::string key_;
  std::optional<Glob> glob_;
};

/// Those of the provider, in their order.
ModelKeys keys_of_provider(const ModelKeys& keys, std::string_view provider);

/// Those of the keys that the patterns select. Without any that includes, all are there to exclude from.
std::set<std::string> apply_model_patterns(const Patterns& patterns, const ModelKeys& keys);
/// The levels that patterns give to keys; a later pattern counts before an earlier one.
std::map<std::string, ThinkingLevel> pattern_thinking_levels(const Patterns& patterns, const ModelKeys& keys);
/// Patterns that match none of the keys, in their order.
Patterns stale_patterns(const Patterns& patterns, const ModelKeys& keys);

/// The patterns to store for a selection out of `keys`, in place of others. Those that match nothing now
/// stay: a provider's key may only be missing for a while. All keys need no patterns.
Patterns render_enabled_models(const std::set<std::string>& selected, const ModelKeys& keys,
                               const Patterns& before);

}  // namespace corvid
