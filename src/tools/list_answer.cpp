/*
 * Builds a tool's answer from many lines while storing only their beginning. Each `add` counts
 * everything but stops storing text once enough is there; `result` then cuts that beginning by the
 * full totals and puts the notes on limits into one bracketed line at the end. Notes on silent
 * folders are added afterwards as separate content.
 */
#include "tools/list_answer.h"

#include "base/text.h"
#include "tools/builtin_tool.h"

namespace corvid {

constexpr Field list_details_fields[]{
    field<&ListDetails::truncation>("truncation"),
    field<&ListDetails::entry_limit_reached>("entry_limit_reached"),
    field<&ListDetails::result_limit_reached>("result_limit_reached"),
    field<&ListDetails::match_limit_reached>("match_limit_reached"),
    field<&ListDetails::lines_truncated>("lines_truncated"),
};
constexpr FieldList ListDetails::fields = list_details_fields;

LineTotals& LineTotals::operator+=(const LineTotals& other) {
  lines += other.lines;
  bytes += other.bytes;
  cut_lines += other.cut_lines;
  return *this;
}

// The counts are unsigned, so `other` must not exceed this one in any of them.
LineTotals LineTotals::operator-(const LineTotals& other) const {
  return {lines - other.lines, bytes - other.bytes, cut_lines - other.cut_lines};
}

void ListAnswer::add(std::string_view line) {
  add(std::string(line) + '\n', {.lines = 1, .bytes = line.size() + 1});
}

void ListAnswer::add(std::string_view text, const LineTotals& totals) {
  // `text` may go on beyond the counted lines, hence the cut.
  if (beginning_.size() < enough) beginning_ += text.substr(0, totals.bytes);
  totals_ += totals;
}

AgentToolResult ListAnswer::result(std::string limit_note, ListDetails details) const {
  // Line feeds stand between the lines: the last one has none.
  TextSize size;
  // Needs at least one line, or both counts wrap around. For `a` and `bc` there are 2 lines and 5
  // bytes, which gives 4 bytes and 1 line feed.
  size.bytes = totals_.bytes - 1;
  size.line_feeds = totals_.lines - 1;
  size.open_line = 1;  // it isn't empty
  const std::string_view text = std::string_view(beginning_).substr(0, size.bytes);
  TruncationResult kept = truncate_head(text, size, {.lines = any_number_of_lines});
  std::string answer = kept.content;

  std::vector<std::string> notes;
  if (!limit_note.empty()) notes.push_back(std::move(limit_note));
  if (kept.truncated) {
    notes.push_back(format_size(kept.max_bytes) + " limit reached");
    // The move comes last, after the content and the limit were read.
    details.truncation = std::move(kept);
  }
  // This covers every line added, even those that the byte limit left out.
  if (totals_.cut_lines > 0) {
    notes.push_back(
        fmt::format("Some lines truncated to {} chars. Use read tool to see full lines", longest_line));
    details.lines_truncated = true;
  }
  if (!notes.empty()) answer += "\n\n[" + join(notes, ". ") + "]";
  return text_result(answer, to_json(details));
}

AgentToolResult with_silent_places(AgentToolResult result, const FolderTree& tree) {
  for (const std::string& place : tree.silent())
    result.content.push_back(
        TextContent{fmt::format("[{}/ was left out: its disk doesn't answer]", to_utf8(place))});
  return result;
}

}  // namespace corvid
