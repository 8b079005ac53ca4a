/*
 * Rebuilds messages from JSON that a strict reading would refuse, keeping whatever can be read by
 * itself. read_message_loosely() gathers the content blocks, chooses the type by role, fills the
 * other members over defaults and sets the content last. Blocks are first tried strictly, then by
 * the rules for their type.
 */
#include "harness/session/loose_message.h"

namespace corvid {
namespace {

/// A member that is missing or can't be read is that of `usual`.
template <class Record>
Record read_members(const Json* json, const Record& usual = {}) {
  const Json defaults = to_json(usual);
  Json found = defaults;
  if (json && json->is_object())
    for (const auto& member : json->get_object()) {
      // Each member is tried alone among good defaults, so a wrong one is left out without taking
      // its neighbours with it.
      Json alone = defaults;
      alone.get_object()[member.key()] = member.value();
      if (from_json<Record>(alone)) found.get_object()[member.key()] = member.value();
    }
  // Members that are fine one by one may still not fit together; then `usual` is the result.
  return from_json<Record>(found).value_or(usual);
}

std::optional<Content> read_call(const Json& json) {
  constexpr std::pair<const char*, const char*> other_names[] = {
      {"id", "toolCallId"}, {"name", "toolName"}, {"arguments", "input"}};
  // Another name only fills a gap: with both "id" and "toolCallId" present, "id" stays. A call
  // left without id or name is dropped.
  Json named = json;
  for (const auto& [name, other] : other_names)
    if (const Json* value = find_member(json, other); value && !find_member(json, name))
      named.get_object()[name] = *value;
  auto call = read_members<ToolCall>(&named);
  if (call.id.empty() || call.name.empty()) return std::nullopt;
  return call;
}

// Reads the form that keeps the data within "source". Data is required, while a missing type
// becomes an empty text.
std::optional<Content> read_image(const Json& json) {
  const Json* source = find_member(json, "source");
  const auto data = source ? string_member(*source, "data") : std::nullopt;
  if (!data) return std::nullopt;
  const auto type = string_member(*source, find_member(*source, "media_type") ? "media_type" : "mimeType");
  return ImageContent{*data, std::string(type.value_or(""))};
}

std::optional<Content> read_block(const Json& json) {
  if (auto block = from_json<Content>(json)) return *std::move(block);
  const auto type = string_member(json, "type");
  if (type == "toolCall") return read_call(json);
  if (type == "thinking") return read_members<ThinkingContent>(&json);
  if (type == "image") return read_image(json);
  return std::nullopt;
}

std::vector<Content> read_blocks(const Json* content) {
  std::vector<Content> blocks;
  if (content && content->is_string()) blocks.push_back(TextContent{std::string_view(content->get_string())});
  if (content && content->is_array())
    for (const Json& json : content->get_array())
      if (auto block = read_block(json)) blocks.push_back(*std::move(block));
  return blocks;
}

}  // namespace

std::optional<AgentMessage> read_message_loosely(const Json& json) {
  const auto role = string_member(json, "role");
  auto blocks = read_blocks(find_member(json, "content"));
  if (role == "toolResult") {
    // Its call needs an answer, though it be empty.
    auto result = read_members<ToolResultMessage>(&json);
    result.content = std::move(blocks);
    return result;
  }
  // Comes after the tool results, which are kept even when empty; a user's message or a reply
  // without a readable block is dropped.
  if (blocks.empty()) return std::nullopt;
  if (role == "user") {
    auto message = read_members<UserMessage>(&json);
    message.content = std::move(blocks);
    return message;
  }
  if (role != "assistant") return std::nullopt;
  auto reply = read_members<AssistantMessage>(&json, {.stop_reason = StopReason::stop});
  reply.content = std::move(blocks);
  if (const Json* usage = find_member(json, "usage")) {
    // Prices that aren't known come as null, beside good counts.
    reply.usage = read_members<Usage>(usage);
    // The cost is read apart from the counts, so that a null price costs only itself.
    reply.usage.cost = read_members<UsageCost>(find_member(*usage, "cost"));
  }
  return reply;
}

}  // namespace corvid
