/*
 * Turns the path text that a model wrote into a resolved path. The text is first cleaned of
 * unusual spaces and a leading "@", then up to five spellings of it are looked up one after
 * another, and the first that exists wins. The spelling as written comes first, so an exact name
 * beats one that only looks alike.
 */
#include "tools/path.h"

#include "base/text.h"

namespace corvid {
namespace {

constexpr std::string_view unusual_spaces[] = {
    "\u00A0", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007",
    "\u2008", "\u2009", "\u200A", "\u202F", "\u205F", "\u3000",
};

// Some systems put a narrow space that doesn't break before "AM." and "PM." in file names.
std::string with_narrow_spaces(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // At the last character this begins at the very end, which substr allows; the size check then
    // rules out a match. "10 PM.png" changes, "10 PM" doesn't.
    const std::string_view next = text.substr(i + 1, 3);
    const bool narrow = text[i] == ' ' && next.size() == 3 && std::strchr("aApP", next[0]) &&
                        std::strchr("mM", next[1]) && next[2] == '.';
    result += narrow ? std::string_view("\u202F") : text.substr(i, 1);
  }
  return result;
}

std::string with_curly_apostrophes(std::string text) {
  return replace_all(std::move(text), "'", "\u2019");
}

}  // namespace

std::string normalize_tool_path_text(std::string_view text) {
  std::string result(text);
  for (const std::string_view space : unusual_spaces) result = replace_all(std::move(result), space, " ");
  // Only one "@" goes: "@@a" becomes "@a".
  if (result.starts_with('@')) result.erase(0, 1);
  return result;
}

FsResult<std::string> resolve_tool_path(const HarnessEnv& env, std::string_view text,
                                        const CancelToken& cancel) {
  const std::string written = normalize_tool_path_text(text);
  const std::string decomposed = to_nfd(written);
  const std::string spellings[] = {
      written,
      with_narrow_spaces(written),
      decomposed,
      with_curly_apostrophes(written),
      with_curly_apostrophes(decomposed),
  };
  for (auto spelling = std::begin(spellings); spelling != std::end(spellings); ++spelling) {
    // Skips a spelling equal to an earlier one, so "a.txt", which has no space, accent or
    // apostrophe, is looked up once and not five times.
    if (std::find(std::begin(spellings), spelling, *spelling) != spelling) continue;
    std::string path = TRY(env.resolve_path(*spelling, cancel));
    if (TRY(env.path_exists(path, cancel))) return path;
  }
  return env.resolve_path(written, cancel);
}

std::string_view drop_dot_folder(std::string_view pattern) {
  // Runs until no prefix is left: "././a" becomes "a".
  while (skip_prefix(pattern, "./")) {
  }
  return pattern;
}

}  // namespace corvid
