// Prompt templates: texts that a user runs by name with arguments.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace corvid {

/// Puts the arguments into their places: $1 is the first, ${@:2} all from the second on, ${@:2:3}
/// three of these, $ARGUMENTS and $@ are all. Places without an argument become empty.
std::string expand_prompt_template(std::string_view content, const std::vector<std::string>& arguments);

}  // namespace corvid
