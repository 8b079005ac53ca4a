/*
 * Gives the content blocks their JSON form through tables of fields, and offers helpers that walk
 * a list of blocks. Each table ties JSON keys to members and starts with the fixed "type", which
 * tells the kinds of block apart. The helpers pick blocks by the variant's alternative, pass over
 * the rest and keep the order of the list.
 */
#include "ai/content.h"

#include <algorithm>

#include "base/text.h"

namespace corvid {

// The fixed type has to equal this block's entry in Content::tags, here and in the tables below.
constexpr Field text_content_fields[]{
    constant_field("type", "text", Presence::defaulted),
    field<&TextContent::text>("text"),
    field<&TextContent::text_signature>("textSignature"),
};
// Being constexpr, it is ready before dynamic initializers run, in whatever file they are.
constexpr FieldList TextContent::fields = text_content_fields;

constexpr Field thinking_content_fields[]{
    constant_field("type", "thinking", Presence::defaulted),
    field<&ThinkingContent::thinking>("thinking"),
    field<&ThinkingContent::thinking_signature>("thinkingSignature"),
    field<&ThinkingContent::redacted>("redacted", Presence::skip_if_empty),
};
constexpr FieldList ThinkingContent::fields = thinking_content_fields;

constexpr Field image_content_fields[]{
    constant_field("type", "image", Presence::defaulted),
    field<&ImageContent::data>("data"),
    field<&ImageContent::mime_type>("mimeType"),
};
constexpr FieldList ImageContent::fields = image_content_fields;

constexpr Field tool_call_fields[]{
    constant_field("type", "toolCall", Presence::defaulted),
    field<&ToolCall::id>("id"),
    field<&ToolCall::name>("name"),
    field<&ToolCall::arguments>("arguments"),
    field<&ToolCall::thought_signature>("thoughtSignature"),
    field<&ToolCall::namespace_>("namespace"),
};
constexpr FieldList ToolCall::fields = tool_call_fields;

// The views point into the blocks, which therefore have to outlive them unchanged.
std::vector<std::string_view> collect_text_parts(const std::vector<Content>& content) {
  std::vector<std::string_view> parts;
  for (const Content& block : content)
    if (const auto* text = std::get_if<TextContent>(&block)) parts.push_back(text->text);
  return parts;
}

std::string join_text_parts(const std::vector<Content>& content, std::string_view separator) {
  std::string joined;
  // A flag instead of joined.empty(), because an empty first part gets its separator too: "" and
  // "a" joined by "|" give "|a".
  bool first = true;
  for (const std::string_view part : collect_text_parts(content)) {
    if (!first) joined += separator;
    first = false;
    joined += part;
  }
  return joined;
}

std::string join_json_text_parts(const JsonArray& content) {
  std::string joined;
  for (const Json& part : content)
    if (string_member(part, "type") == "text") joined += string_member(part, "text").value_or("");
  return joined;
}

std::vector<ToolCall> collect_tool_calls(const std::vector<Content>& content) {
  std::vector<ToolCall> calls;
  for (const Content& block : content)
    if (const auto* call = std::get_if<ToolCall>(&block)) calls.push_back(*call);
  return calls;
}

bool has_images(const std::vector<Content>& content) {
  return std::ranges::any_of(
      content, [](const Content& block) { return std::holds_alternative<ImageContent>(block); });
}

// Signatures, images, and the ids and names of calls are left out.
size_t estimate_text_bytes(const std::vector<Content>& content) {
  size_t size = 0;
  for (const Content& block : content) {
    if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) size += thinking->thinking.size();
    if (const auto* call = std::get_if<ToolCall>(&block)) size += call->arguments.estimate_bytes();
  }
  return size;
}

}  // namespace corvid
