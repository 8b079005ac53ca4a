// Replacing texts in a file as a model asks for it, which may not remember the file exactly.
//
// A text that isn't there as written is searched once more in a loose form, where look-alike
// characters and white space at line ends don't matter.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tools/fs_error.h"
#include "tools/inputs.h"

namespace corvid {

/// Applies all edits to the same `content`, or none: each must name one place, and they may not
/// overlap. What no edit names keeps its bytes, but for the blanks at the end of a line where a loose form
/// was found. `path` is for the errors, which the model reads. Line feeds are the only line breaks in
/// `content`, and become so in the edits.
FsResult<std::string> apply_edits(const std::string& content, std::vector<ReplaceEditJson> edits,
                                  const std::string& path);

/// "\r\n" when the first line ends so, else "\n".
std::string_view sniff_line_break(std::string_view text);
std::string reapply_line_break(std::string text, std::string_view line_break);

}  // namespace corvid
