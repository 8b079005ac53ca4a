/*
 * Turns the texts of patterns into a selection of model keys, and a selection back into texts.
 * Each function compiles its patterns anew against the given keys, because the keys decide whether
 * an ending is a thinking level or part of a name. Storing a selection first keeps the stale
 * patterns, then adds one entry for each selected key.
 */
#include "core/models/patterns.h"

#include <algorithm>

namespace corvid {

ModelPattern::ModelPattern(std::string_view text, const ModelKeys& keys) : excludes_(text.starts_with('!')) {
  // Drops every leading "!", so "!!a/b" excludes just as "!a/b" does. For a text of nothing else
  // the search finds no end, and min() makes that the whole length.
  text.remove_prefix(std::min(text.find_first_not_of('!'), text.size()));
  if (const size_t colon = text.rfind(':'); colon != std::string_view::npos) {
    // "openai/o3:high" becomes the key "openai/o3" with the level high. An ending that is no level
    // stays in the key.
    thinking_level_ = enum_value<ThinkingLevel>(text.substr(colon + 1));
    if (thinking_level_ && std::ranges::count(keys, text)) thinking_level_.reset();
    if (thinking_level_) text = text.substr(0, colon);
  }
  key_ = text;
  if (text.find_first_of("*?[{") == std::string_view::npos) return;
  // A glob that doesn't compile leaves `glob_` empty, and the text then matches only a key equal
  // to it.
  if (auto glob = Glob::compile(text)) glob_ = *std::move(glob);
}

bool ModelPattern::matches(std::string_view key) const {
  return key == key_ || (glob_ && glob_->matches(key));
}

ModelKeys keys_of_provider(const ModelKeys& keys, std::string_view provider) {
  const std::string prefix = std::string(provider) + '/';
  ModelKeys matching;
  std::ranges::copy_if(keys, std::back_inserter(matching),
                       [&](const std::string& key) { return key.starts_with(prefix); });
  return matching;
}

std::set<std::string> apply_model_patterns(const Patterns& patterns, const ModelKeys& keys) {
  std::vector<ModelPattern> compiled;
  for (const std::string& text : patterns) compiled.emplace_back(text, keys);
  // True for an empty list too, so no patterns select every key.
  const bool includes_all = std::ranges::all_of(compiled, &ModelPattern::excludes);
  std::set<std::string> selected;
  for (const std::string& key : keys) {
    bool included = includes_all, excluded = false;
    for (const ModelPattern& pattern : compiled)
      if (pattern.matches(key)) (pattern.excludes() ? excluded : included) = true;
    if (included && !excluded) selected.insert(key);
  }
  return selected;
}

std::map<std::string, ThinkingLevel> pattern_thinking_levels(const Patterns& patterns,
                                                             const ModelKeys& keys) {
  std::map<std::string, ThinkingLevel> levels;
  for (const std::string& text : patterns) {
    const ModelPattern pattern(text, keys);
    if (pattern.excludes() || !pattern.thinking_level()) continue;
    for (const std::string& key : keys)
      if (pattern.matches(key)) levels[key] = *pattern.thinking_level();
  }
  return levels;
}

Patterns stale_patterns(const Patterns& patterns, const ModelKeys& keys) {
  Patterns stale;
  for (const std::string& text : patterns) {
    const ModelPattern pattern(text, keys);
    if (std::ranges::none_of(keys, [&](const std::string& key) { return pattern.matches(key); }))
      stale.push_back(text);
  }
  return stale;
}

Patterns render_enabled_models(const std::set<std::string>& selected, const ModelKeys& keys,
                               const Patterns& before) {
  Patterns patterns = stale_patterns(before, keys);
  std::erase(patterns, "!*");  // of a time when there were no models
  if (patterns.empty() && selected.size() == keys.size()) return {};
  // Has to be known before the selected keys are added, as it asks about the stale patterns alone.
  const bool includes =
      std::ranges::any_of(patterns, [](const std::string& text) { return !text.starts_with('!'); });
  if (selected.empty() && !includes) patterns.emplace_back("!*");  // without any that includes, all are on
  const auto levels = pattern_thinking_levels(before, keys);
  for (const std::string& key : selected) {
    const auto level = levels.find(key);
    patterns.push_back(level == levels.end() ? key : fmt::format("{}:{}", key, enum_text(level->second)));
  }
  return patterns;
}

}  // namespace corvid
