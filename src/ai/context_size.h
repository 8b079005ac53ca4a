// How much of a model's window a conversation takes. Services tell with each reply; what came after the
// newest one is estimated.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "ai/message.h"

namespace corvid {

/// The length of a text, of which a token has about four: characters in all alphabets, however many bytes
/// these take. From U+2000 on, where many are words of their own, bytes tell more.
uint64_t length_for_model(std::string_view text);
/// The same for all of a message. An image is taken for 1200 tokens.
uint64_t length_for_model(const std::vector<Content>& content);

constexpr uint64_t estimate_tokens(uint64_t length) {
  return (length + 3) / 4;
}

/// What the service counted up to the end of a reply; 0 when the reply failed, or when it didn't say, counted
/// no more than the reply itself or told what can't be.
uint64_t counted_tokens(const AssistantMessage& reply);

}  // namespace corvid
