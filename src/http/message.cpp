#include "http/message.h"

#include "base/text.h"

namespace corvid::http {

const std::string* Headers::find(std::string_view name) const {
  for (const Item& item : items_)
    if (equals_ignoring_ascii_case(item.first, name)) return &item.second;
  return nullptr;
}

std::string_view Headers::get(std::string_view name) const {
  const std::string* value = find(name);
  return value ? std::string_view(*value) : std::string_view();
}

std::optional<std::string_view> Headers::find_text(std::string_view name) const {
  const std::string* value = find(name);
  const auto printable = [](char byte) { return byte == '\t' || (byte >= ' ' && byte <= '~'); };
  if (!value || !std::ranges::all_of(*value, printable)) return std::nullopt;
  return *value;
}

void Headers::set(std::string_view name, std::string value) {
  const auto named = [&](const Item& item) { return equals_ignoring_ascii_case(item.first, name); };
  const auto first = std::ranges::find_if(items_, named);
  if (first == items_.end()) return add(std::string(name), std::move(value));
  first->second = std::move(value);
  items_.erase(std::remove_if(first + 1, items_.end(), named), items_.end());
}

void Headers::remove(std::string_view name) {
  std::erase_if(items_, [&](const Item& item) { return equals_ignoring_ascii_case(item.first, name); });
}

std::string hide_credentials(std::string text, const Headers& headers) {
  for (const char* name : {"Authorization", "X-Api-Key", "X-Goog-Api-Key", "Cf-Aig-Authorization"}) {
    std::string_view key = trim(headers.get(name));
    if (const size_t scheme = key.find(' '); scheme != key.npos) key = trim(key.substr(scheme));
    // Short ones are no secrets but words such as "none".
    if (key.size() >= 8) text = replace_all(std::move(text), key, "***");
  }
  return text;
}

Response text_response(int status, std::string text) {
  return {status, {{"Content-Type", "text/plain; charset=utf-8"}}, std::move(text)};
}

}  // namespace corvid::http
