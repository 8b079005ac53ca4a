#include "ai/providers/output_room.h"

#include <algorithm>
#include <ranges>

#include "ai/context_size.h"

namespace corvid {
namespace {

uint64_t length_of(const AgentMessage& message) {
  if (const auto* reply = std::get_if<AssistantMessage>(&message)) return length_for_model(reply->content);
  if (const auto* result = std::get_if<ToolResultMessage>(&message)) return length_for_model(result->content);
  const auto* user = std::get_if<UserMessage>(&message);
  if (!user) return 0;
  const auto* text = std::get_if<SharedText>(&user->content);
  return text ? length_for_model(*text) : length_for_model(std::get<std::vector<Content>>(user->content));
}

int64_t time_of(const AgentMessage& message) {
  return std::visit([](const auto& held) { return held.timestamp; }, message);
}

}  // namespace

uint64_t estimate_prompt_tokens(const ProviderContext& context) {
  uint64_t length = 0;
  for (const SharedMessage& message : context.messages | std::views::reverse) {
    // A reply that is older than the beginning has counted what a summary has replaced since.
    const auto* reply = std::get_if<AssistantMessage>(&*message);
    if (reply && reply->timestamp > time_of(*context.messages.front()))
      if (const uint64_t counted = counted_tokens(*reply)) return counted + estimate_tokens(length);
    length += length_of(*message);
  }
  if (context.system_prompt) length += length_for_model(*context.system_prompt);
  for (const Tool& tool : context.tools)
    length += tool.name.size() + tool.description.size() + write_json(*tool.parameters).size();
  return estimate_tokens(length);
}

uint64_t fit_output_limit(uint64_t limit, const Model& model, uint64_t prompt_tokens) {
  constexpr uint64_t one = 1;
  if (model.context_window == 0) return std::max(limit, one);
  // The estimate may be too low. A reply that ends at once would help nobody, so a little is always asked
  // for.
  const uint64_t window = model.context_window, taken = prompt_tokens + std::min<uint64_t>(4096, window / 16);
  const uint64_t least = std::min<uint64_t>(window / 64, 256);
  const uint64_t room = std::max(window - std::min(window, taken), least);
  return std::max(std::min(limit, room), one);
}

}  // namespace corvid
