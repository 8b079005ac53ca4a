#include "tools/edit_match.h"

#include <map>
#include <set>

#include "base/text.h"

namespace corvid {
namespace {

// An edit that has found its place in a text.
struct PlacedEdit {
  size_t begin;
  size_t end;
  size_t index;  // in the call
  std::string_view old_text, new_text;
  bool is_loose = false;  // its place is one in the loose form
};

// Typographic characters that compatibility normalisation leaves alone.
std::string_view plain_character(std::string_view character) {
  if ((character >= "\u2010" && character <= "\u2015") || character == "\u2212") return "-";
  if (character >= "\u2018" && character <= "\u201B") return "'";
  if (character >= "\u201C" && character <= "\u201F") return "\"";
  return character;
}

void append_plain(std::string_view text, std::string& plain) {
  std::string normalized;
  if (std::ranges::any_of(text, [](char byte) { return byte < 0; })) text = normalized = to_nfkc(text);
  // All typographic characters begin with this byte and have three.
  for (size_t at; (at = text.find('\xE2')) != std::string_view::npos; text.remove_prefix(at + 3))
    plain.append(text, 0, at).append(plain_character(text.substr(at, 3)));
  plain.append(text);
}

// With plain characters in place of their variants, and without white space at line ends.
std::string to_loose_form(std::string_view text) {
  std::string loose;
  loose.reserve(text.size());
  while (true) {
    const size_t end = std::min(text.find('\n'), text.size()), begin = loose.size();
    append_plain(text.substr(0, end), loose);
    loose.resize(begin + trim_end(std::string_view(loose).substr(begin)).size());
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

std::string splice(std::string_view text, const std::vector<PlacedEdit>& edits) {
  std::string result;
  size_t done = 0;
  for (const PlacedEdit& edit : edits) {
    result.append(text, done, edit.begin - done).append(edit.new_text);
    done = edit.end;
  }
  return result.append(text, done);
}

// Where exact and loose matches both have a place: the content, but a character that a loose match cuts in
// two has its plain form, and the lines that one touches have no blanks at their end.
class CommonText {
 public:
  // Both have equally many lines.
  CommonText(std::string_view content, std::string_view loose, const std::vector<PlacedEdit>& edits)
      : content_(content), lines_(line_bounds(content)), loose_lines_(line_bounds(loose)) {
    std::vector<bool> touched(lines_.size());
    for (const PlacedEdit& edit : edits) {
      const std::vector<size_t>& bounds = edit.is_loose ? loose_lines_ : lines_;
      const auto line = std::ranges::upper_bound(bounds, edit.begin) - bounds.begin() - 1;
      const size_t breaks = std::ranges::count(edit.old_text, '\n');
      const std::string_view first_line = edit.old_text.substr(0, edit.old_text.find('\n'));
      if (breaks > 0 && trim(first_line).empty())
        breaks_.emplace(loose_lines_[line + 1] - 1, count_chars(first_line));
      if (!edit.is_loose) continue;
      cuts_.insert({edit.begin, edit.end});
      std::fill_n(touched.begin() + line, breaks + !edit.old_text.ends_with('\n'), true);
    }
    for (size_t line = 0; line + 1 < lines_.size(); ++line)
      if (touched[line])
        add_touched(line);
      else
        add(lines_[line], loose_lines_[line], content.substr(lines_[line], lines_[line + 1] - lines_[line]));
    add(content.size(), loose.size(), "");
  }

  const std::string& text() const { return text_; }
  void move_here(PlacedEdit& edit) const {
    const auto place = edit.is_loose ? &Stretch::loose : &Stretch::content;
    edit.begin = find(edit.begin, place);
    edit.end = find(edit.end, place);
  }

 private:
  // A part that is the same here as in the content, in its loose form or in both. It ends where the next
  // begins.
  struct Stretch {
    size_t content, loose, here;
  };

  void add(size_t content, size_t loose, std::string_view text) {
    stretches_.push_back({content, loose, text_.size()});
    text_ += text;
  }

  void add_touched(size_t line) {
    size_t at = lines_[line], loose = loose_lines_[line];
    const bool has_break = content_[lines_[line + 1] - 1] == '\n';
    const size_t end = lines_[line + 1] - has_break, loose_end = loose_lines_[line + 1] - has_break;
    while (loose < loose_end) {
      const std::string_view piece = first_nfkc_piece(content_.substr(at, end - at));
      std::string plain;
      append_plain(piece, plain);
      const auto cut = cuts_.upper_bound(loose);
      const bool is_cut = cut != cuts_.end() && *cut < loose + plain.size();
      add(at, loose, is_cut ? plain : piece);
      at += piece.size();
      loose += plain.size();
    }
    if (const auto match = breaks_.find(loose_end); match != breaks_.end()) {
      const std::string_view blanks = content_.substr(at, end - at);
      const size_t count = count_chars(blanks);
      add(at, loose_end, first_chars(blanks, count - std::min(count, match->second)));
    }
    if (has_break) add(end, loose_end, "\n");
  }

  size_t find(size_t at, size_t Stretch::* place) const {
    const auto next = std::ranges::upper_bound(stretches_, at, {}, place);
    const Stretch& stretch = *(next - 1);
    const size_t here = stretch.here + (at - stretch.*place);
    return next == stretches_.end() ? here : std::min(here, next->here);
  }

  const std::string_view content_;
  const std::vector<size_t> lines_, loose_lines_;
  std::set<size_t> cuts_;  // where loose matches begin and end, in the loose form
  // Where matches begin with a line break, and how many of the blanks before it they replace. The other
  // blanks there stay: they no longer stand at the end of a line.
  std::map<size_t, size_t> breaks_;
  std::vector<Stretch> stretches_;
  std::string text_;
};

class Editing {
 public:
  Editing(const std::string& content, const std::vector<ReplaceEditJson>& edits, const std::string& path)
      : content_(content), edits_(edits), path_(path), loose_content_(to_loose_form(content)) {}

  FsResult<std::string> apply() {
    for (size_t i = 0; i < edits_.size(); ++i)
      if (edits_[i].old_text.empty())
        return refuse(fmt::format("{}oldText must not be empty in {}.", alone() ? "" : name(i) + ".", path_));
    std::vector<PlacedEdit> placed;
    for (size_t i = 0; i < edits_.size(); ++i) placed.push_back(TRY(place(i)));
    const bool is_exact = std::ranges::none_of(placed, &PlacedEdit::is_loose);
    std::string result =
        is_exact ? TRY(replace_in(content_, std::move(placed))) : TRY(replace_loosely(std::move(placed)));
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
  FsResult<std::string> replace_loosely(std::vector<PlacedEdit> placed) const;
  FsResult<std::string> replace_in(const std::string& text, std::vector<PlacedEdit> placed) const;

  const std::string& content_;
  const std::vector<ReplaceEditJson>& edits_;
  const std::string& path_;
  const std::string loose_content_;
};

FsResult<PlacedEdit> Editing::place(size_t index) const {
  const std::string& old_text = edits_[index].old_text;
  const std::string loose_text = to_loose_form(old_text);
  size_t begin = find_text(content_, old_text), size = old_text.size();
  const bool is_loose = begin == std::string::npos;
  if (is_loose && !loose_text.empty()) {
    // The blanks at its end, kept by a sign behind them, are part of it unless a line of the file ends there.
    std::string whole_text = to_loose_form(old_text + '|');
    whole_text.pop_back();
    begin = find_text(loose_content_, whole_text);
    size = whole_text.size();
    if (begin == std::string::npos) {
      // Another indentation than that of the file's next line would add up with it.
      const std::string_view next = loose_text.ends_with('\n') ? "\n" : "";
      begin = find_text(loose_content_ + '\n', fmt::format("{}{}", loose_text, next));
      size = loose_text.size();
    }
  }
  if (begin == std::string::npos)
    return refuse(fmt::format("Could not find {} in {}. The old text must match exactly including all "
                              "whitespace and newlines.",
                              alone() ? "the exact text" : name(index), path_),
                  ErrorKind::not_found);
  // Places that differ in look-alikes only are too alike for a model.
  Places places = loose_text.empty() ? Places() : find_places(loose_content_, loose_text);
  // White space alone has no loose form, and a letter with an accent may be another one there.
  const bool counts_exact = places.count < 2 && !is_loose;
  if (counts_exact) places = find_places(content_, old_text);
  const std::string& searched = counts_exact ? content_ : loose_content_;
  if (places.count > 1)
    return refuse(fmt::format(
        "Found {} occurrences of {} in {}. The text must be unique \u2014 include more "
        "surrounding context to disambiguate.{}",
        places.count, alone() ? "the text" : name(index), path_, list_places(content_, searched, places)));
  return PlacedEdit{begin, begin + size, index, old_text, edits_[index].new_text, is_loose};
}

FsResult<std::string> Editing::replace_loosely(std::vector<PlacedEdit> placed) const {
  if (line_bounds(content_).size() != line_bounds(loose_content_).size())
    return std::unexpected(
        FsError{"Cannot preserve unchanged lines because the base content has a different line count.", "",
                ErrorKind::invalid});
  const CommonText common(content_, loose_content_, placed);
  for (PlacedEdit& edit : placed) common.move_here(edit);
  return replace_in(common.text(), std::move(placed));
}

FsResult<std::string> Editing::replace_in(const std::string& text, std::vector<PlacedEdit> placed) const {
  std::ranges::stable_sort(placed, {}, &PlacedEdit::begin);
  for (size_t i = 1; i < placed.size(); ++i)
    if (placed[i].begin < placed[i - 1].end)
      return refuse(
          fmt::format("{} and {} overlap in {}. Merge them into one edit or target disjoint regions.",
                      name(placed[i - 1].index), name(placed[i].index), path_));
  return splice(text, placed);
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
