#include "tools/file_search.h"

#include "base/text.h"

namespace corvid {
namespace {

constexpr size_t piece = 256 << 10;  // small enough to be stopped between two, whatever the expression
// Of one line, and of the lines kept for its context.
constexpr size_t most_text = 4 << 20;

class FileSearcher {
 public:
  FileSearcher(const LineSearch& search, const OpenFile& file, std::string_view shown_path,
               const MatchesLeft& matches_left, const CancelToken& cancel)
      : search_(search),
        file_(file),
        shown_path_(shown_path),
        matches_left_(matches_left),
        cancel_(cancel),
        limit_(search.limit) {}

  Result<FileMatches> run() {
    while (true) {
      if (cancel_.cancelled()) return fail_cancelled();
      TRY(read_more());
      search_lines();
      if (ended_) break;
      if (!drop_searched() || !shorten_open_line()) return FileMatches();
    }
    if (found_.count > 0 && !is_utf8(text_)) return FileMatches();
    return std::move(found_);
  }

 private:
  struct Line {
    size_t begin;
    LineTotals before;  // of the output if all lines were shown
  };

  Result<> read_more() {
    const size_t old_size = text_.size();
    pass_over_hole();
    const size_t begin = text_.size();
    // Files that the system makes up say that they are empty.
    const uint64_t rest = file_.size > 0 ? file_.size - std::min(file_.size, offset_) : 4096;
    const size_t size = std::min<uint64_t>(rest, std::max(piece, old_size));
    Result<size_t> count;
    text_.resize_and_overwrite(begin + size, [&](char* data, size_t) {
      count = read_at(file_.descriptor, offset_, {data + begin, size});
      return begin + count.value_or(0);
    });
    const size_t added = TRY(count);
    if (offset_ == 0 && text_.starts_with(byte_order_mark)) text_.erase(0, byte_order_mark.size());
    offset_ += added;
    ended_ = added < size || offset_ == file_.size;
    unify_line_ends(old_size);
    return {};
  }

  // A hole is read as zeros, which hold no line. Some stand for all.
  void pass_over_hole() {
    constexpr uint64_t shown = 4096;
    if (file_.size < offset_ + piece) return;
    const uint64_t data = std::min(next_data(file_.descriptor, offset_), file_.size);
    if (data <= offset_ + shown) return;
    text_.append(shown, '\0');
    offset_ = data;
  }

  // Makes them all line feeds, from a place on.
  void unify_line_ends(size_t from) {
    if (from > 0 && text_[from - 1] == '\r') --from;
    size_t at = text_.find('\r', from);
    if (at == std::string::npos) return;
    size_t end = at;  // of the text that is done
    while (at < text_.size()) {
      if (at + 1 == text_.size() && !ended_) break;  // its line feed may still come
      text_[end++] = '\n';
      at += at + 1 < text_.size() && text_[at + 1] == '\n' ? 2 : 1;
      const size_t next = std::min(text_.find('\r', at), text_.size());
      std::memmove(text_.data() + end, text_.data() + at, next - at);
      end += next - at;
      at = next;
    }
    text_.erase(end, at - end);
  }

  void search_lines() {
    const size_t end = ended_ ? text_.size() : text_.rfind('\n');
    if (end == std::string::npos || next_ > end) return;
    const std::string_view text = std::string_view(text_).substr(0, end);
    lines_.clear();
    const bool may_match = open_line_matches_ || search_.finder.may_find(text.substr(next_));
    while (may_match && next_ <= end && found_.count < limit_ && !cancel_.cancelled()) {
      const auto match = open_line_matches_ ? TextRange{next_, next_} : search_.finder.find(text, next_);
      if (!match) break;
      if (lines_.empty()) cut_into_lines(text);
      const size_t line =
          std::ranges::upper_bound(lines_, match->begin, {}, &Line::begin) - lines_.begin() - 1;
      next_ = lines_[line].begin;
      const bool has_context = ended_ || line + search_.context + 1 < lines_.size();
      if (!has_context && end - next_ < most_text) return;  // it is still to come
      add_match(line);
      open_line_matches_ = false;
      next_ = lines_[line + 1].begin;
    }
    open_line_matches_ = false;
    next_ = end + 1;
  }

  void cut_into_lines(std::string_view text) {
    LineTotals totals;
    for (size_t begin = 0; begin <= text.size();) {
      const size_t end = std::min(text.find('\n', begin), text.size());
      lines_.push_back({begin, totals});
      const std::string_view line = text.substr(begin, end - begin);
      size_t size = line.size();
      if (size > ListAnswer::longest_line) {
        const auto [shown, cut] = shorten(line);
        size = shown.size();
        totals.cut_lines += cut;
      }
      totals.bytes += shown_path_.size() + fmt::formatted_size("{}", first_line_ + totals.lines) + size + 4;
      totals.lines++;
      begin = end + 1;
    }
    lines_.push_back({text.size() + 1, totals});
  }

  static std::pair<std::string, bool> shorten(std::string_view line) {
    std::string shown(first_chars(line, ListAnswer::longest_line + 1));
    const bool cut = truncate_line(shown, ListAnswer::longest_line);
    return {std::move(shown), cut};
  }

  void add_match(size_t line) {
    const size_t first = line - std::min<size_t>(line, search_.context);
    const size_t end = std::min<size_t>(line + search_.context + 1, lines_.size() - 1);
    for (size_t i = first; i < end && found_.text.size() < ListAnswer::enough; ++i) show(i, i == line);
    found_.totals += lines_[end].before - lines_[first].before;
    found_.more_lines = !ended_ || line + 2 < lines_.size();
    ++found_.count;
    if (found_.totals_at.size() < FileMatches::kept_apart) found_.totals_at.push_back(found_.totals);
    if (found_.count == FileMatches::kept_apart)
      limit_ = std::max(found_.count, std::min(limit_, matches_left_()));
  }

  void show(size_t line, bool matches) {
    const size_t begin = lines_[line].begin, end = lines_[line + 1].begin - 1;
    const std::string text = shorten(std::string_view(text_).substr(begin, end - begin)).first;
    fmt::format_to(std::back_inserter(found_.text), "{0}{1}{2}{1} {3}\n", shown_path_, matches ? ':' : '-',
                   first_line_ + line, text);
  }

  // Keeps the lines that the next match may show. False if it isn't text.
  bool drop_searched() {
    const std::string_view text = text_;
    size_t kept = next_;
    for (uint64_t i = 0; i < search_.context && kept > 0 && next_ - kept < most_text; ++i)
      kept = text.substr(0, kept - 1).rfind('\n') + 1;  // 0 when there is none
    if (!is_utf8(text.substr(0, kept))) return false;
    first_line_ += count_line_feeds(text.substr(0, kept));
    text_.erase(0, kept);
    next_ -= kept;
    return true;
  }

  // A line too long to be held is searched before its end has come, and loses its middle. False if that
  // isn't text.
  bool shorten_open_line() {
    const std::string_view line = std::string_view(text_).substr(next_);
    if (line.size() <= most_text) return true;
    open_line_matches_ = open_line_matches_ || search_.finder.find(line);
    const size_t begin = first_bytes(line, 4096).size();
    const size_t size = line.size() - begin - last_bytes(line, 64 << 10).size();
    const bool is_text = is_utf8(line.substr(begin, size));
    text_.replace(next_ + begin, size, 1, '\0');  // what stands on both sides doesn't belong together
    return is_text;
  }

  const LineSearch& search_;
  const OpenFile& file_;
  const std::string_view shown_path_;
  const MatchesLeft& matches_left_;
  const CancelToken& cancel_;

  std::string text_;                // a part of the file, with line feeds only
  uint64_t offset_ = 0;             // of what wasn't read yet
  bool ended_ = false;              // all was
  uint64_t first_line_ = 1;         // its number
  size_t next_ = 0;                 // where the first line begins that wasn't searched yet
  bool open_line_matches_ = false;  // the line there, of which a part is gone
  std::vector<Line> lines_;         // of the text, and its end; only made when there is a match
  uint64_t limit_;
  FileMatches found_;
};

}  // namespace

Result<FileMatches> search_file(const LineSearch& search, const OpenFile& file, std::string_view shown_path,
                                const MatchesLeft& matches_left, const CancelToken& cancel) {
  return FileSearcher(search, file, shown_path, matches_left, cancel).run();
}

}  // namespace corvid
