#include "harness/session/entry_json.h"

#include "base/text.h"

namespace corvid {

const Json* entry_message(const Json& entry, std::string_view role) {
  const Json* message = string_member(entry, "type") == "message" ? find_member(entry, "message") : nullptr;
  return message && (role.empty() || string_member(*message, "role") == role) ? message : nullptr;
}

std::string content_text(const Json& message, std::string_view separator) {
  if (const auto text = text_member(message, "content")) return *text;
  std::vector<std::string> texts;
  for (const Json& block : list_member(message, "content"))
    if (const auto text = string_member(block, "text"); text && string_member(block, "type") == "text")
      texts.emplace_back(*text);
  return join(texts, separator);
}

}  // namespace corvid
