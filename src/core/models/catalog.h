// The models that come with the program. scripts/generate-model-catalog writes them.
#pragma once

#include "core/models/model_map.h"

namespace corvid {

/// Read at the first call, which takes some milliseconds.
const ModelMap& builtin_model_catalog();

/// The id of the provider's model that most would choose for work on code; empty when nobody knows one.
std::string_view first_model_of(std::string_view provider);

}  // namespace corvid
