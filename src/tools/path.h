// Finding the file that a model meant by the path that it wrote.
#pragma once

#include <string>
#include <string_view>

#include "tools/environment.h"

namespace corvid {

/// With plain spaces in place of the unusual ones, and without the "@" that marks a file in a prompt.
std::string normalize_tool_path_text(std::string_view text);

/// The resolved path of a file or folder. When nothing is there under the name as written, names
/// that look alike are tried: with other spaces, accents and apostrophes. When none exists, the path
/// is that of the name as written.
FsResult<std::string> resolve_tool_path(const HarnessEnv& env, std::string_view text,
                                        const CancelToken& cancel);

/// A pattern for the paths below a folder, none of which begins with "./".
std::string_view drop_dot_folder(std::string_view pattern);

}  // namespace corvid
