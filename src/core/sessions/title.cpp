/*
 * Turns a session's entries into a short transcript, asks a model to name it and cleans the reply.
 * build_title_transcript applies the context edits, makes one labelled line of each entry that
 * says something, and drops the middle where the whole is too long. clean_session_title then peels
 * off thoughts, fences, JSON, label, quotes and full stops, in an order that matters.
 * generate_session_title joins the two and hands on any failure.
 */
#include "core/sessions/title.h"

#include <algorithm>

#include "base/pattern.h"
#include "base/text.h"
#include "core/sessions/context_edits.h"
#include "harness/session/entry_json.h"

namespace corvid {
namespace {

constexpr std::string_view system_prompt =
    "You name chat sessions from a transcript. Reply with the title only.";

// Follows the transcript in the request, hence "above".
constexpr std::string_view instructions =
    "Create a concise title for this session based on the conversation above.\n"
    "\n"
    "Requirements:\n"
    "- Match the primary language used by the user.\n"
    "- Describe the user's concrete goal or the outcome, not the act of chatting.\n"
    "- Use 4-12 words for space-separated languages, or 8-24 characters for CJK text when practical.\n"
    "- Do not call any tools.\n"
    "- Return only the title as plain text, with no quotes, label, markdown, or explanation.";

/// The visible text of a message. Images are counted at its end.
std::string message_content_text(const Json& message) {
  const std::string all = content_text(message, "\n");
  std::string text(trim(all));
  const auto images = std::ranges::count_if(list_member(message, "content"), [](const Json& block) {
    return string_member(block, "type") == "image";
  });
  // A message with nothing but pictures still gives text, such as "[image] ×2", and so counts as
  // saying something.
  if (images == 0) return text;
  if (!text.empty()) text += '\n';
  return text + (images == 1 ? "[image]" : fmt::format("[image] ×{}", images));
}

// The result points into `entries`; transcript_line compares that address to give this one answer
// more room.
const Json* last_answer_with_text(std::span<const Json> entries) {
  const Json* last = nullptr;
  for (const Json& entry : entries) {
    const Json* message = find_member(entry, "message");
    if (message && string_member(*message, "role") == "assistant" && !message_content_text(*message).empty())
      last = message;
  }
  return last;
}

// Empty text gets no label, so the caller can leave the line out. The limit covers the text only,
// without label and ellipsis.
std::string labelled(std::string_view label, std::string_view text, size_t limit) {
  text = trim(text);
  return text.empty() ? "" : std::string(label) + truncate_with_ellipsis(text, limit);
}

// Empty when the entry says nothing that a title could be about.
std::string transcript_line(const Json& entry, const Json* last_answer) {
  // A summary is taken whatever the entry's type, and before any message in it.
  if (const auto summary = string_member(entry, "summary"); summary && !trim(*summary).empty())
    return labelled("[Earlier summary] ", *summary, 600);
  const Json* message = find_member(entry, "message");
  const auto role = message ? string_member(*message, "role") : std::nullopt;
  if (role == "user" || role == "custom") return labelled("User: ", message_content_text(*message), 800);
  if (role == "assistant")
    return labelled("Assistant: ", message_content_text(*message), message == last_answer ? 600 : 300);
  // Tool results and system messages end here. Past this point a role is known, so `message` can't
  // be null.
  if (role != "bashExecution") return "";
  const auto command = trim(string_member(*message, "command").value_or(""));
  return command.empty() ? "" : labelled("User: ", fmt::format("Ran `{}`", command), 800);
}

// Keeps the beginning, which says what was wanted, and more of the end, which says what came of it.
std::vector<std::string> leave_out_middle(std::vector<std::string> lines) {
  // Sizes are in characters, and the separator is the blank line that joins two lines. For 40
  // answers that come to 312 characters each and 612 for the last, the opening takes 7 (8 + 7 ×
  // 314 = 2206) and the closing the last 11, up to 5960.
  constexpr size_t opening_limit = 2400, limit = 6000, separator = 2;
  size_t size = 8;
  size_t opening = 0;
  for (; opening < lines.size(); ++opening) {
    const size_t more = count_chars(lines[opening]) + separator;
    // The first line stays even if it alone is beyond the limit.
    if (opening > 0 && size + more > opening_limit) break;
    size += more;
  }
  size_t closing = lines.size();
  for (; closing > opening; --closing) {
    size += count_chars(lines[closing - 1]) + separator;
    // Leaves before `closing` moves, so the line that was too much falls into the part left out.
    if (size > limit) break;
  }
  // The caller comes here only with more than 6000 characters, so at least one line goes and the
  // mark is never put where nothing is missing.
  lines.erase(lines.begin() + opening, lines.begin() + closing);
  lines.insert(lines.begin() + opening, "[…]");
  return lines;
}

std::string_view without_fence(std::string_view text) {
  constexpr std::string_view fence = "```";
  // The length check keeps a lone fence, which is both start and end, from making the size below
  // wrap around.
  if (text.size() < 2 * fence.size() || !text.starts_with(fence) || !text.ends_with(fence)) return text;
  text = text.substr(fence.size(), text.size() - 2 * fence.size());
  // With several lines, whatever follows the opening fence on its line is taken for the language
  // and dropped.
  if (const size_t line_end = text.find('\n'); line_end != std::string_view::npos)
    return trim(text.substr(line_end + 1));
  text = trim(text);
  const std::string language = to_lower_ascii(text.substr(0, 4));
  const auto rest = text.substr(std::min<size_t>(text.size(), 4));
  // On a single line the language counts only as a whole word: "json {…}" loses it, "textual
  // notes" stays as it is.
  const bool word_ends = rest.empty() || trim(first_chars(rest, 1)).empty();
  return (language == "json" || language == "text") && word_ends ? trim(rest) : text;
}

// Some models think aloud, and may not come to an end.
std::string_view without_thoughts(std::string_view reply) {
  constexpr std::string_view end = "</think>";
  // The last end mark counts, and it is enough without an opening one.
  if (const size_t found = reply.rfind(end); found != reply.npos)
    return trim(reply.substr(found + end.size()));
  // Thoughts without an end leave nothing, which clean_session_title reports as a failure.
  return reply.starts_with("<think>") ? "" : reply;
}

// Returns a copy, since the parsed JSON ends with this function. Broken JSON, or JSON without a
// title, is passed on as plain text.
std::string title_member_or_all(std::string_view text) {
  if (text.starts_with('{'))
    if (const auto json = parse_json(text))
      if (const auto title = string_member(*json, "title")) return std::string(trim(*title));
  return std::string(text);
}

std::string_view without_label(std::string_view line) {
  const std::string lower = to_lower_ascii(line);
  for (const std::string_view label : {"session title", "title", "标题"}) {
    if (!lower.starts_with(label)) continue;
    line.remove_prefix(label.size());
    // Takes off blanks, colons and dashes one character at a time, since the wide colon has
    // several bytes: "Title - 'Fix'" becomes "'Fix'".
    for (;;) {
      const std::string_view first = first_chars(line, 1);
      if (first.empty() || !(trim(first).empty() || first == ":" || first == "-" || first == "："))
        return line;
      line.remove_prefix(first.size());
    }
  }
  return line;
}

std::string_view without_quotes(std::string_view line) {
  constexpr std::pair<std::string_view, std::string_view> quotes[] = {
      {"\"", "\""}, {"'", "'"}, {"`", "`"}, {"“", "”"}, {"「", "」"}, {"『", "』"}};
  // Something must stand between the quotes, so a bare pair stays and is refused later. Only one
  // pair is removed.
  for (const auto& [open, close] : quotes)
    if (line.size() > open.size() + close.size() && line.starts_with(open) && line.ends_with(close))
      return trim(line.substr(open.size(), line.size() - open.size() - close.size()));
  return line;
}

// Goes round until nothing more comes off, as marks can be mixed: "Why?!.." loses a full stop,
// another one, then the exclamation mark, and ends as "Why?".
std::string_view without_full_stops(std::string_view text) {
  for (;;) {
    const size_t size = text.size();
    for (const std::string_view mark : {"!", ".", "。"})
      if (text.ends_with(mark)) text.remove_suffix(mark.size());
    if (text.size() == size) return trim(text);
  }
}

bool says_something(std::string_view text) {
  // Compiled at the first call and kept for later ones.
  static const Pattern letter_or_digit = Pattern::compile("[\\p{L}\\p{N}]").value();
  return letter_or_digit.matches(text);
}

}  // namespace

std::string truncate_with_ellipsis(std::string_view text, size_t count) {
  // `kept` is a beginning of `text`, so comparing their bytes tells whether anything was cut.
  const std::string_view kept = first_chars(text, count);
  return std::string(kept) + (kept.size() < text.size() ? "…" : "");
}

std::string build_title_transcript(std::span<const Json> entries) {
  const Json* last_answer = last_answer_with_text(entries);
  ContextEdits edits;
  // Edits are collected from all entries first, because an edit stands after the entry that it
  // changes.
  for (const Json& entry : entries) edits.collect(entry);
  std::vector<std::string> lines;
  for (const Json& stored : entries) {
    Json edited;
    // Null leaves the entry out, as when its edit replaces it with null.
    const Json* entry = edits.find(stored, edited);
    if (std::string line = entry ? transcript_line(*entry, last_answer) : ""; !line.empty())
      lines.push_back(std::move(line));
  }
  std::string transcript = join(lines, "\n\n");
  // Fewer than two lines have no middle to leave out.
  if (lines.size() < 2 || count_chars(transcript) <= 6000) return transcript;
  return join(leave_out_middle(std::move(lines)), "\n\n");
}

Result<std::string> clean_session_title(std::string_view reply) {
  // Thoughts go first because they stand before a fence, and the fence before JSON can be seen.
  // The result needs a name, as `line` points into it.
  const std::string text = title_member_or_all(without_fence(without_thoughts(trim(reply))));
  std::string_view line = std::string_view(text).substr(0, text.find('\n'));
  if (line.ends_with('\r')) line.remove_suffix(1);
  // The label hides the opening quote and a full stop may stand inside the quotes, so the order is
  // label, quotes, full stops: Title: "Fix login bug." becomes Fix login bug.
  const std::string words = collapse_whitespace(without_quotes(without_label(line)));
  const std::string_view title = without_full_stops(words);
  if (!says_something(title)) return fail("The model did not return a usable session title");
  // The cut can fall just behind a blank, hence the second trim.
  return std::string(trim(first_chars(title, 80)));
}

Result<SessionTitle> generate_session_title(const AgentPaths& paths, const Model& model,
                                            std::span<const Json> entries, const CancelToken& cancel) {
  const std::string transcript = build_title_transcript(entries);
  // Spares a request that could only yield an invented title.
  if (trim(transcript).empty()) return fail("The session has no usable text to name");
  const OneShotAnswer answer = TRY(ask_model(paths, model,
                                             {.system_prompt = std::string(system_prompt),
                                              .text = fmt::format("{}\n\n{}", transcript, instructions),
                                              .max_tokens = 256},
                                             cancel));
  // Tells an empty answer apart from one in which cleaning found no title.
  if (trim(answer.text).empty()) return fail("The model did not return a session title");
  std::string title = TRY(clean_session_title(answer.text));
  return SessionTitle{std::move(title), answer.usage};
}

}  // namespace corvid
