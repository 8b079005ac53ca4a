#include "ai/providers/history.h"

#include <algorithm>

#include "base/text.h"

namespace corvid {
namespace {

SharedMessage missing_result(const ToolCall& call) {
  return std::make_shared<const AgentMessage>(
      ToolResultMessage{.tool_call_id = call.id,
                        .tool_name = call.name,
                        .content = {TextContent{"No result provided"}},
                        .is_error = true});
}

}  // namespace

std::vector<SharedMessage> pair_tool_results(const std::vector<SharedMessage>& messages) {
  std::vector<SharedMessage> paired;
  paired.reserve(messages.size() + 1);
  std::vector<const ToolCall*> open;  // calls of the latest reply that have no result yet
  const auto close = [&] {
    for (const ToolCall* call : open) paired.push_back(missing_result(*call));
    open.clear();
  };
  for (const SharedMessage& message : messages) {
    if (const auto* result = std::get_if<ToolResultMessage>(&*message)) {
      const auto call = std::ranges::find(open, result->tool_call_id, &ToolCall::id);
      if (call == open.end()) continue;
      open.erase(call);
    } else {
      close();
    }
    paired.push_back(message);
    const auto* reply = std::get_if<AssistantMessage>(&*message);
    if (!reply || reply_failed(*reply)) continue;
    for (const Content& block : reply->content)
      if (const auto* call = std::get_if<ToolCall>(&block)) open.push_back(call);
  }
  close();
  return paired;
}

bool reply_failed(const AssistantMessage& reply) {
  return reply.stop_reason == StopReason::error || reply.stop_reason == StopReason::aborted;
}

bool is_own_reply(const AssistantMessage& reply, const Model& model) {
  return reply.provider == model.provider && reply.api == model.api && reply.model == model.id;
}

std::string sanitize_call_id(std::string_view id) {
  std::string sanitized;
  for (const char c : first_chars(id, 64)) {
    const bool keep = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    const bool continues_character = (c & 0xC0) == 0x80;
    if (!continues_character) sanitized += keep ? c : '_';
  }
  return sanitized;
}

bool reads_images(const Model& model) {
  return std::ranges::find(model.input, InputModality::image) != model.input.end();
}

const std::vector<Content>& readable_content(const Model& model, const std::vector<Content>& content,
                                             std::string_view note, std::vector<Content>& replaced) {
  if (reads_images(model) || !has_images(content)) return content;
  replaced.clear();
  for (const Content& block : content) {
    if (!std::holds_alternative<ImageContent>(block)) {
      replaced.push_back(block);
      continue;
    }
    const auto* last = replaced.empty() ? nullptr : std::get_if<TextContent>(&replaced.back());
    if (!last || last->text != note) replaced.push_back(TextContent{note});
  }
  return replaced;
}

std::string_view text_of(const std::vector<Content>& content, std::string& joined) {
  const auto parts = collect_text_parts(content);
  if (parts.size() == 1) return parts[0];
  return joined = join_text_parts(content, "\n");
}

bool is_blank(std::string_view text) {
  return trim(text).empty();
}

}  // namespace corvid
