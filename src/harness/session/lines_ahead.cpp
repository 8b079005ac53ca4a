/*
 * Cuts a file into parts of 512 KiB, has them read and parsed by worker threads, and hands out
 * their lines in file order. add_parts() queues the offsets, read() makes a Part of each, and
 * next() goes through the parts one by one. A part that is used up goes to `unused_`, the one
 * member that both sides change, where read() picks it up again.
 */
#include "harness/session/lines_ahead.h"

namespace corvid {
namespace {

constexpr uint64_t part_size = 512 << 10;
constexpr size_t most_parts = 6;

}  // namespace

LinesAhead::LinesAhead(const OpenFile& file, uint64_t offset, size_t max_depth,
                       std::span<const std::string_view> keys)
    : file_(file),
      first_(offset),
      max_depth_(max_depth),
      keys_(keys),
      next_part_(offset),
      end_(offset),
      parts_(
          {.name = "lines ahead", .ahead = most_parts, .threads = 2},
          [this](uint64_t begin, const CancelToken&) { return read(begin); }, CancelToken::none()) {
  add_parts();
}

void LinesAhead::add_parts() {
  // A part is queued only while twice its size remains. Of 4 MiB read from 0 the last part begins
  // at 3 MiB, and the final 512 KiB are left out.
  for (; parts_.size() < most_parts && next_part_ + 2 * part_size <= file_.size; next_part_ += part_size)
    parts_.add(next_part_);
}

std::optional<LinesAhead::Line> LinesAhead::next() {
  while (!part_ || taken_ == part_->lines.size()) {
    if (part_) unused_.with([&](auto& unused) { unused.push_back(std::move(part_)); });
    taken_ = 0;
    add_parts();
    auto part = parts_.next();
    if (!part) return std::nullopt;
    part_ = *std::move(part);
  }
  const Line& line = part_->lines[taken_++];
  end_ = line.offset + line.text.size() + 1;
  return line;
}

LinesAhead::SharedPart LinesAhead::read(uint64_t begin) {
  SharedPart part = unused_.with([](auto& unused) {
    SharedPart last = unused.empty() ? nullptr : std::move(unused.back());
    if (last) unused.pop_back();
    return last;
  });
  if (!part) part = std::make_shared<Part>(max_depth_, keys_);
  part->lines.clear();
  // A line belongs to the part in which it begins: the first one may have begun before.
  const uint64_t start = begin == first_ ? begin : begin - 1;
  std::string& text = part->text;
  text.clear();
  for (size_t wanted = part_size + (begin - start), line_end = text.npos; line_end == text.npos;) {
    const size_t held = text.size();
    text.resize_and_overwrite(held + wanted, [&](char* data, size_t) {
      return held + read_at(file_.descriptor, start + held, {data + held, wanted}).value_or(0);
    });
    if (text.size() < held + wanted) break;                                         // it became shorter
    // The text begins one byte before the part, so a first line end at `part_size` or later means
    // that the next line begins in a later part.
    if (held == 0 && begin != first_ && text.find('\n') >= part_size) return part;  // no line begins here
    // The search starts at the part's last byte: a line end there closes its last line. Otherwise
    // 64 KiB more are read at a time until that line is complete.
    line_end = text.find('\n', std::max<size_t>(held, part_size + (begin - start)) - 1);
    if (line_end != text.npos) text.resize(line_end + 1);
    wanted = 64 << 10;
  }
  part->scratch.make_room(text.size());
  // Skips the rest of a line from the part before. Thanks to the extra byte in front, a line that
  // begins exactly at `begin` isn't skipped with it.
  size_t at = begin == first_ ? 0 : text.find('\n') + 1;
  for (size_t end; (end = text.find('\n', at)) != text.npos; at = end + 1) {
    const auto line = std::string_view(text).substr(at, end - at);
    const auto value = part->scratch.add(line);
    part->lines.push_back({start + at, line, value ? *value : nullptr});
  }
  return part;
}

}  // namespace corvid
