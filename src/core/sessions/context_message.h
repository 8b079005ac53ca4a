// A stored entry as the message that the console shows.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace corvid {

struct ContextMessageOptions {
  std::string session_id;       // for the addresses of images
  bool defer_thinking = false;  // only the beginning of long thoughts
  bool defer_media = false;     // images of tool results as addresses
};

/// Nothing for entries that aren't shown.
std::optional<Json> entry_context_message(Json entry, const ContextMessageOptions& options);

/// An entry for lists: at most `limit` characters of each text, no images, and marks where more is.
Json entry_preview(Json entry, size_t limit);

}  // namespace corvid
