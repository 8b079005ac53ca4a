// Which lines of a text changed, and two ways to show it.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"

namespace corvid {

/// Old lines that became new ones. Lines count from 0, ends are exclusive, and one side may be empty.
struct LineChange {
  size_t old_begin, old_end;
  size_t new_begin, new_end;
};

/// Refers to the texts that it was made of.
struct LineDiff {
  std::vector<std::string_view> old_lines, new_lines;  // with their line feeds
  std::vector<LineChange> changes;                     // in order, with equal lines between them
};

/// The fewest lines removed and added that lead from one text to the other. Nothing when the token
/// fired.
std::optional<LineDiff> diff_lines(std::string_view old_text, std::string_view new_text,
                                   const CancelToken& cancel);

// These show so many equal lines around each change.

/// How much text that is.
size_t count_shown_bytes(const LineDiff& diff, size_t context);
/// For people: each line with its number.
std::string render_line_diff(const LineDiff& diff, size_t context);
/// For programs: a unified patch.
std::string render_patch(const LineDiff& diff, std::string_view path, size_t context);

}  // namespace corvid
