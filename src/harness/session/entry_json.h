// Stored entries as the JSON that stands in the file, for whoever needs only a look at them.
#pragma once

#include <vector>

#include "base/json.h"

namespace corvid {

/// The message of an entry; with a role, only a message of that role. Null for other entries.
const Json* entry_message(const Json& entry, std::string_view role = {});

/// What a message says: the texts of its content, without pictures, calls and thinking.
std::vector<std::string_view> content_texts(const Json& message);
std::string content_text(const Json& message, std::string_view separator);

}  // namespace corvid
