// Images on their way into a conversation: those that people send, and those in tool results.
#pragma once

#include <functional>
#include <vector>

#include "agent/tool.h"
#include "ai/message.h"

namespace corvid {

/// Makes images fit for a model; other blocks stay as they are.
using ImageFitter = std::function<Result<std::vector<Content>>(std::vector<Content>, const CancelToken&)>;

/// The tool, with the images in its results made fit.
SharedTool fit_images_of_tool(SharedTool tool, const ImageFitter& fit);

/// The message, with its images made fit if it is a user's.
Result<SharedMessage> fit_images_of_message(SharedMessage message, const ImageFitter& fit,
                                            const CancelToken& cancel);

}  // namespace corvid
