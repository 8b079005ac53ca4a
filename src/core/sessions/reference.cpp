/*
 * Turns one branch of a session file into plain text within a limit of messages and characters.
 * The branch is read first, which also gathers the name and the edits; then each thing said
 * becomes a line, with the edits applied. If all lines fit they stay; otherwise whole turns are
 * kept from both ends with a marker between them. When even the last turn is too long, it alone is
 * kept and its lines are cut. Lengths are in characters, not bytes.
 */
#include "core/sessions/reference.h"

#include "base/json_scratch.h"
#include "base/text.h"
#include "core/sessions/context_edits.h"
#include "core/sessions/info.h"
#include "harness/session/entry_json.h"
#include "harness/session/reader.h"

namespace corvid {
namespace {

constexpr size_t separator_length = 2;

struct Line {
  std::string text;
  size_t length;  // in characters
  bool begins_turn;
};

/// `length` characters with a mark that there was more.
void shorten(Line& line, size_t length) {
  // The mark counts as one character, so `length` must be at least 1.
  if (line.length <= length) return;
  line.text = std::string(first_chars(line.text, length - 1)) + "…";
  line.length = length;
}

std::string said_text(const Json& message, bool by_user) {
  const JsonArray& blocks = list_member(message, "content");
  if (!by_user && blocks.empty()) return "";
  std::string text = content_text(message, "\n");
  const bool has_image =
      std::ranges::any_of(blocks, [](const Json& block) { return string_member(block, "type") == "image"; });
  // A user's message with an image and no text becomes "[image]" once trimmed, so make_line
  // doesn't drop it as empty.
  if (has_image && by_user) text += "\n[image]";
  return std::string(trim(text));
}

std::optional<Line> make_line(const Json& entry, size_t limit) {
  const Json* message = entry_message(entry);
  if (!message) return std::nullopt;
  const auto role = string_member(*message, "role"), reason = string_member(*message, "stopReason");
  const bool by_user = role == "user";
  // What was said on the way to a tool call is no answer.
  if (!by_user && (role != "assistant" || reason == "toolUse" || reason == "tooluse")) return std::nullopt;
  const std::string text = said_text(*message, by_user);
  if (text.empty()) return std::nullopt;
  Line line{.text = (by_user ? "User: " : "Assistant: ") + text, .begins_turn = by_user};
  // Counted with the speaker's prefix, so that the limits hold for the text as it is shown.
  line.length = count_chars(line.text);
  shorten(line, limit);
  return line;
}

std::string omission_marker(size_t count) {
  return fmt::format("… {} message{} omitted …", count, count == 1 ? "" : "s");
}

/// Lines from `begin` to `end` that stay or go together.
struct Turn {
  size_t begin;
  size_t end;
  int64_t cost = 0;  // characters with separators
  size_t size() const { return end - begin; }
};

// Each line of the user begins a turn; lines before the first of them form a turn of their own.
// The line "User: 5" costs 7 + 2 = 9.
std::vector<Turn> group_turns(const std::vector<Line>& lines) {
  std::vector<Turn> turns;
  for (size_t i = 0; i < lines.size(); i++) {
    if (turns.empty() || lines[i].begins_turn) turns.push_back({i, i});
    turns.back().end = i + 1;
    turns.back().cost += static_cast<int64_t>(lines[i].length + separator_length);
  }
  return turns;
}

std::string join_lines(const std::vector<Line>& lines, size_t head_end, size_t tail_begin) {
  std::vector<std::string> texts;
  for (size_t i = 0; i < head_end; i++) texts.push_back(lines[i].text);
  if (tail_begin > head_end) texts.push_back(omission_marker(tail_begin - head_end));
  for (size_t i = tail_begin; i < lines.size(); i++) texts.push_back(lines[i].text);
  return join(texts, "\n\n");
}

/// How many lines stay at the start, and where those at the end begin; nothing when not even the last turn
/// fits.
std::optional<std::pair<size_t, size_t>> choose_turns(const std::vector<Line>& lines,
                                                      const ReferenceLimits& limits) {
  const std::vector<Turn> turns = group_turns(lines);
  // The marker is measured with the count of all lines, the highest it could show, so the real one
  // is no longer than that. Its separator is covered too: n lines and a marker need n separators,
  // and each line's cost holds one.
  const int64_t budget = int64_t(limits.characters) - int64_t(count_chars(omission_marker(lines.size())));
  int64_t cost = 0;
  size_t size = 0;
  // Counts the turn only when it fits both limits; otherwise the totals stay as they were.
  const auto take = [&](const Turn& turn, int64_t cost_limit, size_t size_limit) {
    if (cost + turn.cost > cost_limit || size + turn.size() > size_limit) return false;
    cost += turn.cost;
    size += turn.size();
    return true;
  };
  // The start may first take a quarter of both limits, but not the last turn; then the end takes
  // turns backwards, and the start gets what is left. With 8 turns of one line and 4 messages
  // allowed, the start takes 1 and the end 3.
  size_t head = 0, tail = turns.size();
  while (head + 1 < turns.size() && take(turns[head], budget / 4, limits.messages / 4)) head++;
  while (tail > head && take(turns[tail - 1], budget, limits.messages)) tail--;
  // The last turn didn't fit beside the start, so the start is given up and the end tried again
  // with the whole budget.
  if (tail == turns.size()) {
    head = size = 0;
    cost = 0;
    while (tail > 0 && take(turns[tail - 1], budget, limits.messages)) tail--;
    if (tail == turns.size()) return std::nullopt;
  }
  while (head < tail && take(turns[head], budget, limits.messages)) head++;
  // turns[tail] exists here, because at least the last turn was taken.
  return std::pair(head > 0 ? turns[head - 1].end : 0, turns[tail].begin);
}

/// Cuts the lines from `begin` on to fair shares of the space: short ones leave what they don't need.
void share_space(std::vector<Line>& lines, size_t begin, const ReferenceLimits& limits) {
  std::vector<Line*> kept;
  for (size_t i = begin; i < lines.size(); i++) kept.push_back(&lines[i]);
  // Shortest first, so that what a short line leaves over is shared by the longer ones. With 100
  // characters for lengths 10 and 200, the shares are 50 and then 90.
  std::ranges::stable_sort(kept, {}, &Line::length);
  int64_t space = int64_t(limits.characters) - int64_t(separator_length * (kept.size() - 1));
  if (begin > 0) space -= int64_t(count_chars(omission_marker(begin)) + separator_length);
  for (size_t i = 0; i < kept.size(); i++) {
    const int64_t share = space / int64_t(kept.size() - i);
    shorten(*kept[i], size_t(std::max<int64_t>(share, 2)));
    space -= int64_t(kept[i]->length);
  }
}

SessionReference fit_lines(std::vector<Line> lines, const ReferenceLimits& limits) {
  const size_t count = lines.size();
  size_t length = 0;
  for (const Line& line : lines) length += line.length + separator_length;
  // `length` counts a separator behind the last line too, which the joined text doesn't have, so
  // the limit is raised by one.
  if (count <= limits.messages && length <= limits.characters + separator_length)
    return {.text = join_lines(lines, count, count), .message_count = count};

  if (const auto chosen = choose_turns(lines, limits)) {
    const auto [head_end, tail_begin] = *chosen;
    return {.text = join_lines(lines, head_end, tail_begin),
            .message_count = count,
            .omitted_count = tail_begin - head_end};
  }
  // There is at least one line here, as an empty list was returned above. If the last turn has
  // more lines than allowed, only its last ones stay.
  const size_t begin = std::max(group_turns(lines).back().begin, count - std::min(count, limits.messages));
  share_space(lines, begin, limits);
  return {.text = join_lines(lines, 0, begin), .message_count = count, .omitted_count = begin};
}

}  // namespace

Result<SessionReference> build_session_reference(const std::string& path, const ReferenceLimits& limits) {
  SessionSummary summary;
  ContextEdits edits;
  // All edits are collected before any line is made, so that one found late in the file still
  // changes an earlier entry.
  const std::string branch = TRY(read_branch_lines(path, {}, [&](const Json& entry) {
    add_to_summary(entry, summary);
    edits.collect(entry);
  }));
  std::vector<Line> lines;
  JsonScratch scratch(max_line_depth);
  for (const std::string_view text : split(branch, '\n')) {
    const auto stored = scratch.parse(text);
    Json edited;
    const Json* entry = stored ? edits.find(**stored, edited) : nullptr;
    // What doesn't parse, has no entry after the edits or makes no line isn't counted in
    // message_count either.
    if (auto line = entry ? make_line(*entry, limits.characters) : std::nullopt)
      lines.push_back(*std::move(line));
  }
  SessionReference reference = fit_lines(std::move(lines), limits);
  reference.title = std::move(summary.name);
  return reference;
}

}  // namespace corvid
