// Finds the lines of one file that match, and makes the output for them. The file is read once, and only a
// part of it is in memory.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text_finder.h"
#include "os/file.h"
#include "tools/list_answer.h"

namespace corvid {

struct LineSearch {
  TextFinder finder;
  uint64_t context = 0;  // lines shown before and after each match
  uint64_t limit = 0;    // of matching lines
};

struct FileMatches {
  uint64_t count = 0;
  bool more_lines = false;  // behind the last match
  std::string text;         // the output's lines, or enough of them
  LineTotals totals;
  std::vector<LineTotals> totals_at;  // of the output up to each match, for the first `kept_apart`

  static constexpr size_t kept_apart = 1'000;
};

/// Waits until all files before this one were dealt with, and tells how many matches the answer still
/// takes. It is asked when there are so many that they aren't kept apart any more.
using MatchesLeft = std::function<uint64_t()>;

/// A file that isn't UTF-8 to its end has no matches. In lines of more than 4 MiB, matches longer than 64 KiB
/// may be missed.
Result<FileMatches> search_file(const LineSearch& search, const OpenFile& file, std::string_view shown_path,
                                const MatchesLeft& matches_left, const CancelToken& cancel);

}  // namespace corvid
