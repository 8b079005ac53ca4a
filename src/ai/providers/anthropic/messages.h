// Conversations as the Anthropic Messages API reads them.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "ai/message.h"
#include "ai/model.h"
#include "ai/providers/json_writer.h"

namespace corvid::anthropic {

struct WrittenMessages {
  size_t count = 0;
  /// The last one holds nothing but results of tools, so that the cache point found no place.
  bool end_with_results = false;
};

/// Writes the list of messages, for a conversation whose calls have their results.
///
/// `cache_control` goes to the end of the last message if the user wrote it; null: nowhere. Each of the
/// `deferred_tools` is loaded by the first result that names it.
WrittenMessages write_messages(JsonWriter& json, const Model& model,
                               const std::vector<SharedMessage>& messages, const Json& cache_control,
                               std::set<std::string_view> deferred_tools);

}  // namespace corvid::anthropic
