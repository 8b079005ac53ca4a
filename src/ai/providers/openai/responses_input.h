// Conversations as the Responses API reads them.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "ai/message.h"
#include "ai/model.h"
#include "ai/providers/json_writer.h"

namespace corvid::openai {

/// The tools that take plain text: their names, and the parameter that holds it.
using TextTools = std::map<std::string, std::string>;

/// Writes the list of input items.
void write_responses_input(JsonWriter& json, const Model& model, const std::vector<SharedMessage>& messages,
                           const TextTools& text_tools);

}  // namespace corvid::openai
