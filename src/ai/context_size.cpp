/*
 * Measures text by its UTF-8 bytes less those that continue characters below U+2000, adds this up
 * over content blocks, and takes a reply's own token count where its figures are plausible.
 */
#include "ai/context_size.h"

#include <algorithm>

#include "ai/providers/history.h"

namespace corvid {

// See count_line_feeds for the blocks.
[[gnu::optimize("O3")]] uint64_t length_for_model(std::string_view text) {
  uint64_t further = 0;  // bytes of characters below U+2000: the first one tells how many
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view block = rest.substr(0, 120);
    // Can't overflow: 120 bytes add at most 2 each, which makes 240.
    uint8_t count = 0;
    for (const char c : block) {
      const auto byte = static_cast<uint8_t>(c);
      // Lead bytes 0xC0 to 0xDF have one byte after them; 0xE0 and 0xE1 have two and reach up to
      // U+1FFF.
      count += (byte >= 0xC0 && byte < 0xE0) + 2 * (byte == 0xE0 || byte == 0xE1);
    }
    further += count;
    rest.remove_prefix(block.size());
  }
  return text.size() - std::min(further, text.size());
}

uint64_t length_for_model(const std::vector<Content>& content) {
  constexpr uint64_t image = 4800;
  uint64_t length = 0;
  for (const Content& block : content) {
    if (const auto* text = std::get_if<TextContent>(&block)) length += length_for_model(text->text);
    if (const auto* thinking = std::get_if<ThinkingContent>(&block))
      length += length_for_model(thinking->thinking);
    if (const auto* call = std::get_if<ToolCall>(&block))
      length += call->name.size() + length_for_model(write_json(call->arguments));
    if (std::holds_alternative<ImageContent>(block)) length += image;
  }
  return length;
}

uint64_t counted_tokens(const AssistantMessage& reply) {
  if (reply_failed(reply)) return 0;
  constexpr int64_t too_many = 1'000'000'000;  // for any window
  const Usage& usage = reply.usage;
  // Checked before adding, since two figures of 2^62 would already overflow the sum.
  if (std::max({usage.input, usage.output, usage.cache_read, usage.cache_write, usage.total_tokens}) >
      too_many)
    return 0;
  const int64_t sum = usage.input + usage.output + usage.cache_read + usage.cache_write;
  const int64_t total = usage.total_tokens > 0 ? usage.total_tokens : sum;
  // A total of 9 with an output of 9 leaves nothing for the prompt, so it counts as not told.
  return total > std::max<int64_t>(usage.output, 0) ? static_cast<uint64_t>(total) : 0;
}

}  // namespace corvid
