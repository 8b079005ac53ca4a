// Names a session by what was said in it.
#pragma once

#include <span>

#include "core/models/one_shot.h"

namespace corvid {

struct SessionTitle {
  std::string title;  // one line of at most 80 characters
  Usage usage;
};

/// Asks the model for a title. `entries` are those of the session's file, in their order.
Result<SessionTitle> generate_session_title(const AgentPaths& paths, const Model& model,
                                            std::span<const Json> entries, const CancelToken& cancel);

/// What the model reads: the beginning and the end of long conversations.
std::string build_title_transcript(std::span<const Json> entries);
/// The title in a model's reply, without what models like to put around it.
Result<std::string> clean_session_title(std::string_view reply);

/// At most `count` characters, and "…" where more followed.
std::string truncate_with_ellipsis(std::string_view text, size_t count);

}  // namespace corvid
