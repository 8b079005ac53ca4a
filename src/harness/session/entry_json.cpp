/*
 * Picks the message and its texts out of stored JSON without building entries. The results point
 * into the JSON given, which must outlive them; content_text alone returns a copy.
 */
#include "harness/session/entry_json.h"

#include "base/text.h"

namespace corvid {

const Json* entry_message(const Json& entry, std::string_view role) {
  const Json* message = string_member(entry, "type") == "message" ? find_member(entry, "message") : nullptr;
  // An empty role accepts messages of every role, even without one.
  return message && (role.empty() || string_member(*message, "role") == role) ? message : nullptr;
}

std::vector<std::string_view> content_texts(const Json& message) {
  // Content that is a plain string counts as one text.
  if (const auto text = string_member(message, "content")) return {*text};
  std::vector<std::string_view> texts;
  for (const Json& block : list_member(message, "content"))
    if (const auto text = string_member(block, "text"); text && string_member(block, "type") == "text")
      texts.push_back(*text);
  return texts;
}

std::string content_text(const Json& message, std::string_view separator) {
  std::string joined;
  const auto texts = content_texts(message);
  // With "|" the texts "x" and "y" give "x|y". No texts give an empty string.
  for (size_t i = 0; i < texts.size(); i++) joined.append(i == 0 ? "" : separator).append(texts[i]);
  return joined;
}

}  // namespace corvid
