// The answer of a tool that lists lines: as many as the byte limit allows, and notes on what is missing.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"
#include "os/folder_tree.h"
#include "tools/truncation.h"

namespace corvid {

/// What the listing tools tell beside their text. Each sets the limits that it has.
struct ListDetails {
  std::optional<TruncationResult> truncation;
  std::optional<uint32_t> entry_limit_reached;
  std::optional<uint32_t> result_limit_reached;
  std::optional<uint32_t> match_limit_reached;
  std::optional<bool> lines_truncated;

  static const FieldList fields;
};

/// Lines, each with a line feed at its end.
struct LineTotals {
  uint64_t lines = 0;
  uint64_t bytes = 0;
  uint64_t cut_lines = 0;  // were too long to be shown whole

  LineTotals& operator+=(const LineTotals& other);
  LineTotals operator-(const LineTotals& other) const;
};

class ListAnswer {
 public:
  /// Bytes of lines that are enough for any answer; the rest need only be counted.
  static constexpr size_t enough = TruncationLimits().bytes + 2;
  static constexpr size_t longest_line = 500;  // characters

  void add(std::string_view line);
  /// Lines of which `text` has the first, or at least enough.
  void add(std::string_view text, const LineTotals& totals);

  bool empty() const { return totals_.lines == 0; }
  /// `limit_note` is empty when no limit was reached.
  AgentToolResult result(std::string limit_note, ListDetails details) const;

 private:
  std::string beginning_;
  LineTotals totals_;
};

/// What was found in a tree, with a note on the parts of it that nobody can search now.
AgentToolResult with_silent_places(AgentToolResult result, const FolderTree& tree);

}  // namespace corvid
