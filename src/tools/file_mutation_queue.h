// Changes of one file happen one after another, whichever session they come from.
#pragma once

#include <memory>
#include <string>

#include "base/cancel.h"
#include "tools/fs_error.h"

namespace corvid {

/// The right to change a file, for as long as it lives.
class FileTurn {
 public:
  FileTurn(FileTurn&&) noexcept;
  ~FileTurn();

 private:
  struct Place;
  explicit FileTurn(std::unique_ptr<Place> place);
  friend FsResult<FileTurn> take_file_turn(const std::string& path, const CancelToken& cancel);
  std::unique_ptr<Place> place_;
};

/// Waits until all who asked before have finished with the file that the path leads to, which need
/// not exist yet. Take one turn at a time.
FsResult<FileTurn> take_file_turn(const std::string& path, const CancelToken& cancel);

}  // namespace corvid
