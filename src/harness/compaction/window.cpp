#include "harness/compaction/window.h"

#include <algorithm>
#include <numeric>

#include "ai/context_size.h"
#include "base/text.h"
#include "harness/compaction/cut_point.h"

namespace corvid {
namespace {

// Lower case, as the services and their like word it.
constexpr std::string_view too_long_errors[] = {
    "prompt is too long",   "context_length_exceeded",
    "context length",       "context window",
    "context size",         "input is too long",
    "input token count",    "maximum prompt length",
    "too many tokens",      "reduce the length of the messages",
    "request_too_large",    "http error 413",
    "prompt token count",   "model token limit",
    "prompt exceeds max",   "range of input length",
    "exceed context limit",
};

// The texts that a person or a tool brought: they can be of any length.
template <class Message, class Function>
void for_each_text(Message& message, const Function& function) {
  const auto visit = [&](auto& content) {
    for (auto& block : content)
      if (auto* text = std::get_if<TextContent>(&block)) function(text->text);
  };
  if (auto* result = std::get_if<ToolResultMessage>(&message)) visit(result->content);
  auto* user = std::get_if<UserMessage>(&message);
  if (!user) return;
  if (auto* text = std::get_if<SharedText>(&user->content)) function(*text);
  if (auto* blocks = std::get_if<std::vector<Content>>(&user->content)) visit(*blocks);
}

std::vector<uint64_t> text_lengths(const std::vector<SharedMessage>& messages) {
  std::vector<uint64_t> lengths;
  for (const SharedMessage& message : messages)
    for_each_text(*message, [&](const SharedText& text) { lengths.push_back(length_for_model(text)); });
  return lengths;
}

}  // namespace

CompactionSettings fit_to_window(CompactionSettings settings, uint64_t window) {
  if (window == 0) return settings;
  const auto tokens = static_cast<int64_t>(window);
  settings.reserve_tokens = std::min(settings.reserve_tokens, tokens / 2);
  // What is kept must leave room for a summary and for more to be said, or every turn would compact again.
  const int64_t room = tokens - settings.reserve_tokens;
  settings.keep_recent_tokens = std::min(settings.keep_recent_tokens, room / 3);
  settings.most_kept_tokens = std::min(settings.most_kept_tokens, room / 2);
  return settings;
}

int64_t count_context_tokens(const std::vector<SharedMessage>& messages) {
  // The request that was counted may have been shortened. Few texts are longer for a token than that.
  constexpr uint64_t longest_token = 6;
  const std::vector<uint64_t> lengths = text_lengths(messages);
  const uint64_t least = std::accumulate(lengths.begin(), lengths.end(), uint64_t{0}) / longest_token;
  return std::max(find_last_assistant_usage(messages).tokens, static_cast<int64_t>(least));
}

bool was_too_long(const AssistantMessage& reply) {
  if (reply.stop_reason != StopReason::error || !reply.error_message) return false;
  const std::string error = to_lower(reply.error_kind + *reply.error_message);
  // "Too many tokens" for this minute is another matter, and passes.
  return !error.contains("http error 429") && !error.contains("retry_after_exceeds_cap") &&
         std::ranges::any_of(too_long_errors,
                             [&](std::string_view phrase) { return error.contains(phrase); });
}

std::string leave_out_middle(std::string_view text, size_t bytes) {
  if (text.size() <= bytes) return std::string(text);
  constexpr size_t note_size = 60;
  const size_t half = (bytes - std::min(bytes, note_size)) / 2;
  const std::string_view begin = first_bytes(text, half), end = last_bytes(text, half);
  return fmt::format("{}\n\n[... {} bytes left out here ...]\n\n{}", begin,
                     text.size() - begin.size() - end.size(), end);
}

std::optional<std::vector<SharedMessage>> shorten_long_texts(const std::vector<SharedMessage>& messages,
                                                             int64_t tokens) {
  const int64_t excess = (count_context_tokens(messages) - tokens) * bytes_per_token;
  if (excess <= 0) return std::nullopt;
  const std::vector<uint64_t> lengths = text_lengths(messages);
  const auto saved_by = [&](uint64_t limit) {
    int64_t saved = 0;
    for (const uint64_t length : lengths) saved += static_cast<int64_t>(length - std::min(length, limit));
    return saved;
  };
  constexpr uint64_t least = 1000;
  uint64_t limit = lengths.empty() ? 0 : std::ranges::max(lengths);
  if (limit <= least) return std::nullopt;
  while (limit > least && saved_by(limit) < excess) limit = std::max(least, limit - limit / 8);

  std::vector<SharedMessage> shortened = messages;
  for (SharedMessage& message : shortened) {
    bool is_long = false;
    for_each_text(*message, [&](const SharedText& text) { is_long |= length_for_model(text) > limit; });
    if (!is_long) continue;
    AgentMessage changed = *message;
    for_each_text(changed, [&](SharedText& text) {
      const uint64_t length = length_for_model(text);
      if (length > limit) text = leave_out_middle(text, limit * text.size() / length);
    });
    message = std::make_shared<const AgentMessage>(std::move(changed));
  }
  return shortened;
}

}  // namespace corvid
