// The lines of a long file, which two threads read and parse ahead of whoever asks for them.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "base/json_scratch.h"
#include "base/ordered_work.h"
#include "os/file.h"

namespace corvid {

class LinesAhead {
 public:
  struct Line {
    uint64_t offset;  // where it begins in the file
    std::string_view text;
    Json* value;  // with the wanted members; null when it can't be parsed
  };

  /// Pays from that many bytes on.
  static constexpr uint64_t least = 4 << 20;

  /// Whole lines from `offset` on, where one must begin. The last ones of the file, which may still change,
  /// are left out. `file` must outlive it.
  LinesAhead(const OpenFile& file, uint64_t offset, size_t max_depth, std::span<const std::string_view> keys);

  /// Valid until the next call; nothing at the end.
  std::optional<Line> next();
  /// Behind the line that came last.
  uint64_t end() const { return end_; }

 private:
  /// The lines that begin within one part of the file.
  struct Part {
    Part(size_t max_depth, std::span<const std::string_view> keys) : scratch(max_depth, keys) {}
    std::string text;
    std::vector<Line> lines;
    JsonScratch scratch;
  };
  using SharedPart = std::shared_ptr<Part>;

  void add_parts();
  SharedPart read(uint64_t begin);

  const OpenFile& file_;
  const uint64_t first_;
  const size_t max_depth_;
  const std::span<const std::string_view> keys_;
  Guarded<std::vector<SharedPart>> unused_;  // their memory serves again
  uint64_t next_part_;
  uint64_t end_;
  SharedPart part_;
  size_t taken_ = 0;  // of its lines
  OrderedWork<uint64_t, SharedPart> parts_;
};

}  // namespace corvid
