// Files and whole folders that someone drops into a folder.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/record.h"
#include "base/result.h"

namespace corvid {

/// Upload paths lead from the folder to a file, with "/" between names. The first that can't be one, or not
/// together with the others, is the error.
Result<> validate_upload_paths(const std::vector<std::string>& paths);

struct UploadConflicts {
  std::vector<std::string> conflicts;        // paths that are there already
  std::vector<std::string> non_replaceable;  // those that are no files
  static const FieldList fields;
};
UploadConflicts check_upload_conflicts(const std::string& folder, const std::vector<std::string>& paths);

/// The folders on the way to these files that aren't there yet, the deepest first.
std::vector<std::string> missing_folders(const std::string& folder, const std::vector<std::string>& paths);

enum class Existing : uint8_t { kept, replaced };
/// Writes a file, and makes the folders on the way. One that is there is an error, or replaced in one step
/// and keeps its permissions and owner. A failure leaves nothing but folders on the way. Answers its full
/// path. Whoever else changes that file through us has their turn before or after.
Result<std::string> write_upload_file(const std::string& folder, const std::string& path,
                                      std::string_view content, Existing existing, const CancelToken& cancel);

}  // namespace corvid
