#include "ai/providers/output_room.h"

#include <algorithm>

namespace corvid {
namespace {

uint64_t size_of(const Json& value) {
  if (value.is_string()) return value.get_string().size() + 2;
  uint64_t size = 4;
  if (value.is_array())
    for (const Json& item : value.get_array()) size += size_of(item);
  if (value.is_object())
    for (const auto& member : value.get_object()) size += member.key().size() + size_of(member.value());
  return size;
}

uint64_t size_of(const std::vector<Content>& content) {
  constexpr uint64_t image = 4800;
  uint64_t size = 0;
  for (const Content& block : content) {
    if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) size += thinking->thinking.size();
    if (const auto* call = std::get_if<ToolCall>(&block))
      size += call->name.size() + size_of(call->arguments);
    if (std::holds_alternative<ImageContent>(block)) size += image;
  }
  return size;
}

uint64_t size_of(const AgentMessage& message) {
  if (const auto* reply = std::get_if<AssistantMessage>(&message)) return size_of(reply->content);
  if (const auto* result = std::get_if<ToolResultMessage>(&message)) return size_of(result->content);
  const auto* user = std::get_if<UserMessage>(&message);
  if (!user) return 0;
  const auto* text = std::get_if<SharedText>(&user->content);
  return text ? text->size() : size_of(std::get<std::vector<Content>>(user->content));
}

}  // namespace

uint64_t estimate_prompt_tokens(const ProviderContext& context) {
  uint64_t bytes = context.system_prompt ? context.system_prompt->size() : 0;
  for (const SharedMessage& message : context.messages) bytes += size_of(*message);
  for (const Tool& tool : context.tools)
    bytes += tool.name.size() + tool.description.size() + size_of(*tool.parameters);
  return (bytes + 3) / 4;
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
