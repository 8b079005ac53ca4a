// Tool schemas as services take them. For one that they refuse, they refuse the whole request.
#pragma once

#include "base/json.h"

namespace corvid {

// Each gives the schema itself unless it has to change; `changed` holds the new one then.

/// In the words of the newest draft, the only one that services read. Older ones said some things otherwise,
/// and what makes no sense in any is left out.
const Json& in_newest_words(const Json& schema, Json& changed);

/// With the properties of all, where the schema consists of alternatives or of parts at its top. What all
/// alternatives require is required. What else services refuse there is left out.
const Json& without_alternatives(const Json& schema, Json& changed);

/// With `items` in each list, also deep inside.
const Json& with_items(const Json& schema, Json& changed);

}  // namespace corvid
