// The models that come with the program. scripts/generate-model-catalog writes them.
#pragma once

#include "core/models/model_map.h"

namespace corvid {

/// Read at the first call, which takes some milliseconds.
const ModelMap& builtin_model_catalog();

}  // namespace corvid
