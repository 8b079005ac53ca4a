#include "tools/line_diff.h"

#include <span>
#include <unordered_map>

namespace corvid {
namespace {

std::vector<std::string_view> cut_lines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    lines.push_back(text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1));
    text.remove_prefix(lines.back().size());
  }
  return lines;
}

// One text's part in the comparison: those of its lines that the other text has as well.
struct Side {
  explicit Side(size_t lines) : changed(lines) {}

  void add(uint32_t number, size_t place) {
    numbers.push_back(number);
    places.push_back(place);
  }
  void mark_changed(int64_t begin, int64_t end) {
    for (; begin < end; ++begin) changed[places[begin]] = true;
  }

  std::vector<uint32_t> numbers;  // equal where the lines are
  std::vector<size_t> places;     // of the lines in the text
  std::vector<bool> changed;      // for every line of the text
};

// Marks the lines outside a longest common subsequence, with memory in proportion to the lines. An
// O(ND) search from both ends at once meets at a point on a shortest way between the texts; what lies
// before and behind that point is solved in the same manner.
class Comparison {
 public:
  Comparison(Side& old_side, Side& new_side, const CancelToken& cancel)
      : old_(old_side),
        new_(new_side),
        cancel_(cancel),
        forward_(new_side.numbers.size(), old_side.numbers.size()),
        backward_(forward_) {}

  /// False when the token fired.
  bool run() { return compare({0, std::ssize(old_.numbers), 0, std::ssize(new_.numbers)}); }

 private:
  using Index = int64_t;
  struct Part {
    Index old_begin, old_end;
    Index new_begin, new_end;
  };
  struct Point {
    Index old_line, new_line;
  };

  // How far a search has come on each diagonal, which is the old line minus the new one.
  class Front {
   public:
    Front(Index new_lines, Index old_lines) : middle_(new_lines + 1), lines_(new_lines + old_lines + 3) {}

    void start(Index diagonal, Index old_line) {
      low = high = diagonal;
      (*this)[diagonal] = old_line;
    }
    /// Goes one diagonal further to both sides, within the limits. Those new have come to `nowhere`.
    void widen(Index lowest, Index highest, Index nowhere) {
      if (low > lowest)
        (*this)[--low - 1] = nowhere;
      else
        ++low;
      if (high < highest)
        (*this)[++high + 1] = nowhere;
      else
        --high;
    }
    bool covers(Index diagonal) const { return low <= diagonal && diagonal <= high; }
    Index& operator[](Index diagonal) { return lines_[diagonal + middle_]; }

    Index low = 0, high = 0;

   private:
    Index middle_;
    std::vector<Index> lines_;
  };

  bool same(Index old_line, Index new_line) const { return old_.numbers[old_line] == new_.numbers[new_line]; }

  bool compare(Part part) {
    auto& [old_begin, old_end, new_begin, new_end] = part;
    for (; old_begin < old_end && new_begin < new_end && same(old_begin, new_begin); ++new_begin) ++old_begin;
    for (; old_begin < old_end && new_begin < new_end && same(old_end - 1, new_end - 1); --new_end) --old_end;
    if (old_begin == old_end || new_begin == new_end) {
      old_.mark_changed(old_begin, old_end);
      new_.mark_changed(new_begin, new_end);
      return true;
    }
    const std::optional<Point> middle = find_middle(part);
    return middle && compare({old_begin, middle->old_line, new_begin, middle->new_line}) &&
           compare({middle->old_line, old_end, middle->new_line, new_end});
  }

  std::optional<Point> find_middle(const Part& part) {
    const Index first = part.old_begin - part.new_begin, last = part.old_end - part.new_end;
    const Index lowest = part.old_begin - part.new_end, highest = part.old_end - part.new_begin;
    constexpr Index far = INT64_MAX / 2;
    forward_.start(first, part.old_begin);
    backward_.start(last, part.old_end);
    // Each step reaches every other diagonal, so only one of the two fronts can run into the other.
    const bool forward_meets = (first - last) % 2 != 0;
    while (!cancel_.cancelled()) {
      forward_.widen(lowest, highest, -far);
      for (Index diagonal = forward_.high; diagonal >= forward_.low; diagonal -= 2) {
        const Index line = step_forward(part, diagonal);
        if (forward_meets && backward_.covers(diagonal) && backward_[diagonal] <= line)
          return Point{line, line - diagonal};
      }
      backward_.widen(lowest, highest, far);
      for (Index diagonal = backward_.high; diagonal >= backward_.low; diagonal -= 2) {
        const Index line = step_backward(part, diagonal);
        if (!forward_meets && forward_.covers(diagonal) && forward_[diagonal] >= line)
          return Point{line, line - diagonal};
      }
    }
    return std::nullopt;
  }

  // One line removed or added, and on as long as the texts are the same.
  Index step_forward(const Part& part, Index diagonal) {
    Index line = std::max(forward_[diagonal - 1] + 1, forward_[diagonal + 1]);
    while (line < part.old_end && line - diagonal < part.new_end && same(line, line - diagonal)) ++line;
    return forward_[diagonal] = line;
  }
  Index step_backward(const Part& part, Index diagonal) {
    Index line = std::min(backward_[diagonal - 1], backward_[diagonal + 1] - 1);
    while (line > part.old_begin && line - diagonal > part.new_begin && same(line - 1, line - diagonal - 1))
      --line;
    return backward_[diagonal] = line;
  }

  Side& old_;
  Side& new_;
  const CancelToken& cancel_;
  Front forward_, backward_;
};

// Numbers the lines between `begin` and the ends that both texts have.
void number_common_lines(const LineDiff& diff, size_t begin, size_t old_end, size_t new_end, Side& old_side,
                         Side& new_side) {
  struct Line {
    uint32_t number;
    bool common = false;
  };
  std::unordered_map<std::string_view, Line> lines;
  for (size_t i = begin; i < old_end; ++i)
    lines.try_emplace(diff.old_lines[i], Line{static_cast<uint32_t>(lines.size())});
  for (size_t i = begin; i < new_end; ++i) {
    const auto line = lines.find(diff.new_lines[i]);
    new_side.changed[i] = line == lines.end();
    if (new_side.changed[i]) continue;
    line->second.common = true;
    new_side.add(line->second.number, i);
  }
  for (size_t i = begin; i < old_end; ++i) {
    const Line& line = lines.at(diff.old_lines[i]);
    old_side.changed[i] = !line.common;
    if (line.common) old_side.add(line.number, i);
  }
}

std::vector<LineChange> collect_changes(const std::vector<bool>& removed, const std::vector<bool>& added) {
  std::vector<LineChange> changes;
  for (size_t i = 0, j = 0; i < removed.size() || j < added.size(); ++i, ++j) {
    LineChange change{i, i, j, j};
    while (i < removed.size() && removed[i]) change.old_end = ++i;
    while (j < added.size() && added[j]) change.new_end = ++j;
    if (change.old_end > change.old_begin || change.new_end > change.new_begin) changes.push_back(change);
  }
  return changes;
}

// Changes that are shown together, and what is shown with them.
struct Hunk {
  LineChange lines;
  std::span<const LineChange> changes;
};

std::vector<Hunk> make_hunks(const LineDiff& diff, size_t context) {
  std::vector<Hunk> hunks;
  for (size_t i = 0; i < diff.changes.size();) {
    size_t end = i + 1;
    while (end < diff.changes.size() &&
           diff.changes[end].old_begin - diff.changes[end - 1].old_end <= 2 * context)
      ++end;
    const LineChange &first = diff.changes[i], &last = diff.changes[end - 1];
    const size_t before = std::min(context, first.old_begin);
    const size_t after = std::min(context, diff.old_lines.size() - last.old_end);
    hunks.push_back(
        {{first.old_begin - before, last.old_end + after, first.new_begin - before, last.new_end + after},
         std::span(diff.changes).subspan(i, end - i)});
    i = end;
  }
  return hunks;
}

// Calls `show(sign, index, line)` for each line, with the index in the old text or, if added, the new.
template <class Show>
void show_hunk(const LineDiff& diff, const Hunk& hunk, const Show& show) {
  size_t old_line = hunk.lines.old_begin;
  const auto show_equal = [&](size_t end) {
    for (; old_line < end; ++old_line) show(' ', old_line, diff.old_lines[old_line]);
  };
  for (const LineChange& change : hunk.changes) {
    show_equal(change.old_begin);
    for (; old_line < change.old_end; ++old_line) show('-', old_line, diff.old_lines[old_line]);
    for (size_t i = change.new_begin; i < change.new_end; ++i) show('+', i, diff.new_lines[i]);
  }
  show_equal(hunk.lines.old_end);
}

// "5,3", or "5" for a single line; an empty range is named by the line before it.
std::string format_range(size_t begin, size_t end) {
  if (end - begin == 1) return fmt::format("{}", end);
  return fmt::format("{},{}", end == begin ? begin : begin + 1, end - begin);
}

// A line feed at the end begins one more, empty line.
size_t count_shown_lines(const std::vector<std::string_view>& lines) {
  return lines.size() + (lines.empty() || lines.back().ends_with('\n') ? 1 : 0);
}

}  // namespace

std::optional<LineDiff> diff_lines(std::string_view old_text, std::string_view new_text,
                                   const CancelToken& cancel) {
  LineDiff diff{cut_lines(old_text), cut_lines(new_text), {}};
  const auto& [old_lines, new_lines, changes] = diff;
  const size_t begin = std::ranges::mismatch(old_lines, new_lines).in1 - old_lines.begin();
  size_t old_end = old_lines.size(), new_end = new_lines.size();
  for (; old_end > begin && new_end > begin && old_lines[old_end - 1] == new_lines[new_end - 1]; --new_end)
    --old_end;
  Side old_side(old_lines.size()), new_side(new_lines.size());
  number_common_lines(diff, begin, old_end, new_end, old_side, new_side);
  if (!Comparison(old_side, new_side, cancel).run()) return std::nullopt;
  diff.changes = collect_changes(old_side.changed, new_side.changed);
  return diff;
}

size_t count_shown_bytes(const LineDiff& diff, size_t context) {
  size_t bytes = 0;
  for (const Hunk& hunk : make_hunks(diff, context))
    show_hunk(diff, hunk, [&](char, size_t, std::string_view line) { bytes += line.size(); });
  return bytes;
}

std::string render_line_diff(const LineDiff& diff, size_t context) {
  const size_t most = std::max(count_shown_lines(diff.old_lines), count_shown_lines(diff.new_lines));
  const size_t width = fmt::formatted_size("{}", most);
  std::string text;
  const auto show_gap = [&](size_t begin, size_t end) {
    if (begin < end) text += fmt::format(" {:{}} ...\n", "", width);
  };
  size_t shown = 0;
  for (const Hunk& hunk : make_hunks(diff, context)) {
    show_gap(shown, hunk.lines.old_begin);
    show_hunk(diff, hunk, [&](char sign, size_t index, std::string_view line) {
      if (line.ends_with('\n')) line.remove_suffix(1);
      text += fmt::format("{}{:{}} {}\n", sign, index + 1, width, line);
    });
    shown = hunk.lines.old_end;
  }
  if (text.empty()) return text;
  show_gap(shown, diff.old_lines.size());
  text.pop_back();
  return text;
}

std::string render_patch(const LineDiff& diff, std::string_view path, size_t context) {
  std::string text;
  for (const Hunk& hunk : make_hunks(diff, context)) {
    if (text.empty()) text = fmt::format("--- {0}\n+++ {0}\n", path);
    text += fmt::format("@@ -{} +{} @@\n", format_range(hunk.lines.old_begin, hunk.lines.old_end),
                        format_range(hunk.lines.new_begin, hunk.lines.new_end));
    show_hunk(diff, hunk, [&](char sign, size_t, std::string_view line) {
      text.append(1, sign).append(line);
      if (!line.ends_with('\n')) text += "\n\\ No newline at end of file\n";
    });
  }
  return text;
}

}  // namespace corvid
