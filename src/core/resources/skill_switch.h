// Whether the model may choose a skill by itself. The skill's own file says so, in its front matter.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace corvid {

/// A skill's text with the switch set. Without front matter it stays as it is.
std::string set_only_by_user(std::string_view text, bool only_by_user);

/// The same for the file; written only when that changes it.
Result<> switch_skill(const std::string& path, bool only_by_user);

/// Whether it is said there, too, that only people may call the skill; false when there is no such file.
bool is_only_by_user(const std::string& path);

}  // namespace corvid
