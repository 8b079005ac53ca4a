// The lines of a file, one after another, in one buffer.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "os/file.h"

namespace corvid {

class LineReader {
 public:
  /// Reads from the beginning, or from where a line begins.
  explicit LineReader(OpenFile file, uint64_t offset = 0)
      : file_(std::move(file)), begin_(offset), end_(offset) {}

  /// Goes on with another file, in the same memory.
  void change_to(OpenFile file) {
    file_ = std::move(file);
    start_ = begin_ = end_ = 0;
    at_end_ = false;
  }

  /// Goes on where another line begins.
  void go_to(uint64_t offset) {
    start_ = 0;
    begin_ = end_ = offset;
    at_end_ = false;
  }

  /// Goes to the next line; false at the end of the file. The last line needs no line feed. What somebody
  /// adds to it meanwhile isn't taken for a line of its own.
  Result<bool> next();

  /// Without its line feed. Valid until the next call.
  std::string_view line() const { return line_; }
  const OpenFile& file() const { return file_; }
  /// For other uses: nothing more can be read with this.
  OpenFile take_file() { return std::move(file_); }
  /// Where it begins in the file.
  uint64_t offset() const { return begin_ - line_.size() - had_break_; }
  /// Where the next one does.
  uint64_t next_offset() const { return begin_; }

 private:
  Result<size_t> read_more();

  OpenFile file_;
  // buffer_ holds the bytes of the file from begin_, the place behind the line, to end_.
  std::unique_ptr<char[]> buffer_;
  size_t capacity_ = 0;
  size_t block_ = 16 << 10;  // grows: many files are only read for their first line
  size_t start_ = 0;         // of begin_ in the buffer
  uint64_t begin_;
  uint64_t end_;
  std::string_view line_;
  bool had_break_ = false;
  bool at_end_ = false;
};

}  // namespace corvid
