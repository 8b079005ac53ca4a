// Images on their way to a model, which takes them only up to a certain size and of certain types.
#pragma once

#include <vector>

#include "ai/message.h"
#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

/// Turns each image upright, shrinks and converts it, where it has to be, and says so in a text behind it.
/// One that is no good becomes a text that says why. Fails only when no image can be worked on at all.
Result<std::vector<Content>> fit_inline_images(std::vector<Content> content, const CancelToken& cancel);

}  // namespace corvid
