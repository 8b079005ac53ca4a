#include "tools/edit_match.h"

#include "base/text.h"

namespace corvid {
namespace {

// An edit that has found its place in a text.
struct PlacedEdit {
  size_t begin;
  size_t end;
  size_t index;  // in the call
  std::string_view new_text;
};

// Typographic characters that compatibility normalisation leaves alone.
std::string_view plain_character(std::string_view character) {
  if ((character >= "\u2010" && character <= "\u2015") || character == "\u2212") return "-";
  if (character >= "\u2018" && character <= "\u201B") return "'";
  if (character >= "\u201C" && character <= "\u201F") return "\"";
  return character;
}

// With plain characters in place of their variants, and without white space at line ends.
std::string to_loose_form(std::string_view text) {
  std::string loose;
  loose.reserve(text.size());
  while (true) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    std::string normalized;
    if (std::ranges::any_of(line, [](char byte) { return byte < 0; })) line = normalized = to_nfkc(line);
    line = trim_end(line);
    // All typographic characters begin with this byte and have three.
    for (size_t at; (at = line.find('\xE2')) != std::string_view::npos; line.remove_prefix(at + 3))
      loose.append(line, 0, at).append(plain_character(line.substr(at, 3)));
    loose.append(line);
    if (end == text.size()) return loose;
    loose += '\n';
    text.remove_prefix(end + 1);
  }
}

// Takes linear time. The usual search doesn't in a long run of spaces, when it looks for another one.
size_t find_text(std::string_view text, std::string_view part, size_t from = 0) {
  const void* found = memmem(text.data() + from, text.size() - from, part.data(), part.size());
  return found ? static_cast<const char*>(found) - text.data() : std::string_view::npos;
}

// Where a text stands in another one.
struct Places {
  size_t count = 0;
  std::vector<size_t> first;  // as many as are shown

  static constexpr size_t most_shown = 5;
};

Places find_places(std::string_view text, std::string_view part) {
  Places places;
  for (size_t at = 0; (at = find_text(text, part, at)) != std::string_view::npos; at += part.size())
    if (++places.count <= Places::most_shown) places.first.push_back(at);
  return places;
}

// Where each line begins, and the end of the last one.
std::vector<size_t> line_bounds(std::string_view text) {
  std::vector<size_t> bounds{0};
  for (size_t at = 0; (at = text.find('\n', at)) != std::string_view::npos;) bounds.push_back(++at);
  if (bounds.back() != text.size()) bounds.push_back(text.size());
  return bounds;
}

// Shows the lines around the first places, so that the model can tell them apart.
std::string list_places(std::string_view content, std::string_view searched, const Places& places) {
  const auto lines = split(content, '\n');
  std::string list = "\nMatching locations (line labels are diagnostic; do not include them in oldText):\n";
  size_t line = 0, counted = 0;
  for (size_t i = 0; i < places.first.size(); ++i) {
    line += std::ranges::count(searched.substr(counted, places.first[i] - counted), '\n');
    counted = places.first[i];
    list += fmt::format("Match {} at line {}:\n", i + 1, line + 1);
    for (size_t near = line - (line > 0); near <= line + 1 && near < lines.size(); ++near) {
      const std::string_view shown = first_chars(lines[near], 200);
      const bool cut = shown.size() < lines[near].size();
      list += fmt::format("{}: {}{}\n", near + 1, shown, cut ? " [line truncated]" : "");
    }
  }
  if (places.count > places.first.size())
    list += "[More matches omitted; use read to inspect the intended region.]\n";
  return list +
         "Read the intended region and include enough surrounding text to make oldText unique before "
         "retrying.";
}

// Puts the edits into the part of a text that begins at `begin`.
std::string splice(std::string_view text, size_t begin, std::span<const PlacedEdit> edits) {
  std::string result;
  size_t done = 0;
  for (const PlacedEdit& edit : edits) {
    result.append(text, done, edit.begin - begin - done).append(edit.new_text);
    done = edit.end - begin;
  }
  return result.append(text, done);
}

class Editing {
 public:
  Editing(const std::string& content, const std::vector<ReplaceEditJson>& edits, const std::string& path)
      : content_(content), edits_(edits), path_(path), loose_content_(to_loose_form(content)) {}

  FsResult<std::string> apply() {
    for (size_t i = 0; i < edits_.size(); ++i)
      if (edits_[i].old_text.empty())
        return refuse(fmt::format("{}oldText must not be empty in {}.", alone() ? "" : name(i) + ".", path_));
    loose_ = std::ranges::any_of(edits_, [&](const ReplaceEditJson& edit) {
      if (find_text(content_, edit.old_text) != std::string::npos) return false;
      const std::string loose = to_loose_form(edit.old_text);
      return !loose.empty() && find_text(loose_content_, loose) != std::string::npos;
    });
    std::vector<PlacedEdit> placed;
    for (size_t i = 0; i < edits_.size(); ++i) placed.push_back(TRY(place(i)));
    std::ranges::stable_sort(placed, {}, &PlacedEdit::begin);
    TRY(check_overlaps(placed));
    std::string result = loose_ ? TRY(splice_lines(placed)) : splice(content_, 0, placed);
    if (result != content_) return result;
    return refuse(alone() ? "No changes made to " + path_ +
                                ". The replacement produced identical content. This might indicate an issue "
                                "with special characters or the text not existing as expected."
                          : "No changes made to " + path_ + ". The replacements produced identical content.");
  }

 private:
  bool alone() const { return edits_.size() == 1; }
  static std::string name(size_t index) { return fmt::format("edits[{}]", index); }
  std::unexpected<FsError> refuse(std::string message, ErrorKind kind = ErrorKind::invalid) const {
    return std::unexpected(FsError{std::move(message), path_, kind});
  }

  FsResult<PlacedEdit> place(size_t index) const;
  FsResult<> check_overlaps(const std::vector<PlacedEdit>& placed) const;
  FsResult<std::string> splice_lines(const std::vector<PlacedEdit>& placed) const;

  const std::string& content_;
  const std::vector<ReplaceEditJson>& edits_;
  const std::string& path_;
  const std::string loose_content_;
  bool loose_ = false;  // the edits apply to the loose content
};

FsResult<PlacedEdit> Editing::place(size_t index) const {
  const std::string& old_text = edits_[index].old_text;
  const std::string loose_text = to_loose_form(old_text);
  const std::string& base = loose_ ? loose_content_ : content_;
  size_t begin = find_text(base, old_text), size = old_text.size();
  if (begin == std::string::npos && loose_ && !loose_text.empty()) {
    begin = find_text(base, loose_text);
    size = loose_text.size();
  }
  if (begin == std::string::npos)
    return refuse(fmt::format("Could not find {} in {}. The old text must match exactly including all "
                              "whitespace and newlines.",
                              alone() ? "the exact text" : name(index), path_),
                  ErrorKind::not_found);
  // Places that differ in look-alikes only are too alike for a model. White space alone has no loose form.
  const std::string& searched = loose_text.empty() ? base : loose_content_;
  const Places places = find_places(searched, loose_text.empty() ? old_text : loose_text);
  if (places.count > 1)
    return refuse(fmt::format(
        "Found {} occurrences of {} in {}. The text must be unique \u2014 include more "
        "surrounding context to disambiguate.{}",
        places.count, alone() ? "the text" : name(index), path_, list_places(content_, searched, places)));
  return PlacedEdit{begin, begin + size, index, edits_[index].new_text};
}

FsResult<> Editing::check_overlaps(const std::vector<PlacedEdit>& placed) const {
  for (size_t i = 1; i < placed.size(); ++i)
    if (placed[i].begin < placed[i - 1].end)
      return refuse(
          fmt::format("{} and {} overlap in {}. Merge them into one edit or target disjoint regions.",
                      name(placed[i - 1].index), name(placed[i].index), path_));
  return {};
}

// Takes the lines that edits touch from the loose content, and all others as they are.
FsResult<std::string> Editing::splice_lines(const std::vector<PlacedEdit>& placed) const {
  const auto lines = line_bounds(content_);
  const auto loose_lines = line_bounds(loose_content_);
  if (lines.size() != loose_lines.size())
    return std::unexpected(
        FsError{"Cannot preserve unchanged lines because the base content has a different line count.", "",
                ErrorKind::invalid});
  std::string result;
  size_t done = 0;  // lines
  for (size_t i = 0; i < placed.size();) {
    const size_t first = std::ranges::upper_bound(loose_lines, placed[i].begin) - loose_lines.begin() - 1;
    size_t end = first, next = i;
    // Edits on the same lines go together.
    for (; next < placed.size() && (next == i || placed[next].begin < loose_lines[end]); ++next)
      end = std::ranges::lower_bound(loose_lines, placed[next].end) - loose_lines.begin();
    result.append(content_, lines[done], lines[first] - lines[done]);
    const auto touched =
        std::string_view(loose_content_).substr(loose_lines[first], loose_lines[end] - loose_lines[first]);
    result += splice(touched, loose_lines[first], std::span(placed).subspan(i, next - i));
    done = end;
    i = next;
  }
  return result.append(content_, lines[done]);
}

}  // namespace

FsResult<std::string> apply_edits(const std::string& content, std::vector<ReplaceEditJson> edits,
                                  const std::string& path) {
  for (ReplaceEditJson& edit : edits) {
    edit.old_text = unify_line_breaks(std::move(edit.old_text));
    edit.new_text = unify_line_breaks(std::move(edit.new_text));
  }
  return Editing(content, edits, path).apply();
}

std::string_view sniff_line_break(std::string_view text) {
  const size_t end = text.find('\n');
  return end != std::string_view::npos && end > 0 && text[end - 1] == '\r' ? "\r\n" : "\n";
}

std::string reapply_line_break(std::string text, std::string_view line_break) {
  return line_break == "\n" ? text : replace_all(std::move(text), "\n", line_break);
}

}  // namespace corvid
