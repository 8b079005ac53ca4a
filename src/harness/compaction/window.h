// What a model's window can hold, and what becomes of texts that are too long for it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/message.h"
#include "harness/compaction/settings.h"

namespace corvid {

inline constexpr int64_t bytes_per_token = 4;  // roughly

/// The settings for a window of so many tokens; 0: nobody knows.
CompactionSettings fit_to_window(CompactionSettings settings, uint64_t window);

/// How much of a window these messages take, by what the service last counted and by their own length.
int64_t count_context_tokens(const std::vector<SharedMessage>& messages);

/// Whether the service refused a request because it was too long for the model.
bool was_too_long(const AssistantMessage& reply);

/// At most so many bytes, with a word about what is missing.
std::string leave_out_middle(std::string_view text, size_t bytes);

/// The messages with the middle of their longest texts left out, so that they take no more than `tokens`.
/// Nothing when they fit as they are, or when no text is long enough to help.
std::optional<std::vector<SharedMessage>> shorten_long_texts(const std::vector<SharedMessage>& messages,
                                                             int64_t tokens);

}  // namespace corvid
