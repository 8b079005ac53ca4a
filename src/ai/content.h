// Content blocks: what the messages of a conversation are made of.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ai/tool_arguments.h"
#include "base/record.h"
#include "base/shared_text.h"

namespace corvid {

// Signatures are opaque: a service wants them back as it sent them.

struct TextContent {
  SharedText text;
  std::optional<SharedText> text_signature;

  static const FieldList fields;
  bool operator==(const TextContent&) const = default;
};

struct ThinkingContent {
  SharedText thinking;
  std::optional<SharedText> thinking_signature;
  bool redacted = false;

  static const FieldList fields;
  bool operator==(const ThinkingContent&) const = default;
};

struct ImageContent {
  SharedText data;  // Base64
  std::string mime_type;

  static const FieldList fields;
  bool operator==(const ImageContent&) const = default;
};

struct ToolCall {
  std::string id;
  std::string name;
  ToolArguments arguments;
  std::optional<SharedText> thought_signature;
  std::optional<std::string> namespace_;

  static const FieldList fields;
  bool operator==(const ToolCall&) const = default;
};

struct Content : std::variant<TextContent, ThinkingContent, ImageContent, ToolCall> {
  using variant::variant;
  static constexpr UnionTags<4> tags{"Content", "type", {"text", "thinking", "image", "toolCall"}};

  /// "text", "thinking", "image" or "toolCall"
  std::string_view type() const { return tags.texts[index()]; }
};

/// The texts of the text blocks; other blocks have none.
std::vector<std::string_view> collect_text_parts(const std::vector<Content>& content);
std::string join_text_parts(const std::vector<Content>& content, std::string_view separator);
/// The same, without separator, of content blocks in JSON; whatever is no text block is passed over.
std::string join_json_text_parts(const JsonArray& content);

std::vector<ToolCall> collect_tool_calls(const std::vector<Content>& content);
bool has_images(const std::vector<Content>& content);
/// How many bytes their texts and arguments have, about.
size_t estimate_text_bytes(const std::vector<Content>& content);

}  // namespace corvid
