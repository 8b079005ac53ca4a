// A file at which one program works at a time. The system ends a claim with the program that has it.
#pragma once

#include <chrono>
#include <string>
#include <utility>

#include "base/cancel.h"
#include "os/descriptor.h"

namespace corvid {

class FileClaim {
 public:
  /// Fails with kind busy when another has it until the patience ends. A disk that knows no such claims, and
  /// a file that can't be opened, hold up nobody.
  static Result<FileClaim> take(const std::string& path, std::chrono::milliseconds patience,
                                const CancelToken& cancel);
  FileClaim(FileClaim&&) noexcept = default;
  FileClaim& operator=(FileClaim other) noexcept {  // which lets go of what this one had
    std::swap(file_, other.file_);
    return *this;
  }
  ~FileClaim();

  /// For the end of the program: a dead disk may keep it from ending, and others needn't wait for that.
  static void release_all();

 private:
  explicit FileClaim(Descriptor file) : file_(std::move(file)) {}
  Descriptor file_;
};

}  // namespace corvid
