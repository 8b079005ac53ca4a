// Messages as text with the roles' names, for the model that summarises them.
#pragma once

#include <string>
#include <vector>

#include "harness/compaction/cut_point.h"

namespace corvid {

/// One text for each thing that was said or done. Long tool results are cut.
std::vector<std::string> serialize_conversation_for_summary(std::vector<SharedMessage> messages);

/// The files that were only read. One that was modified too counts as modified.
std::vector<std::string> read_only_files(const FileOperations& operations);
/// What a summary ends with, so that the agent still knows the files; empty when there are none.
std::string format_file_operation_lists(const FileOperations& operations);

}  // namespace corvid
