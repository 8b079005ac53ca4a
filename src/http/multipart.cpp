#include "http/multipart.h"

#include <algorithm>

#include "base/text.h"

namespace corvid::http {
namespace {

constexpr size_t longest_boundary = 70;

// Takes everything up to a mark away, and the mark.
std::optional<std::string_view> take_until(std::string_view& text, std::string_view mark) {
  const size_t at = text.find(mark);
  if (at == text.npos) return std::nullopt;
  const std::string_view before = text.substr(0, at);
  text.remove_prefix(at + mark.size());
  return before;
}

// A value up to the next semicolon, or quoted with backslashes before quotes.
std::string take_value(std::string_view& text) {
  if (!skip_prefix(text, "\"")) {
    const std::string_view value = text.substr(0, text.find(';'));
    text.remove_prefix(value.size());
    return std::string(trim(value));
  }
  std::string value;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '"') {
      text.remove_prefix(at + 1);
      return value;
    }
    const bool escaped =
        text[at] == '\\' && at + 1 < text.size() && (text[at + 1] == '"' || text[at + 1] == '\\');
    value += text[at += escaped];
  }
  text = {};
  return value;
}

// The parameter of a header field such as `form-data; name="file"; filename="a.txt"`.
std::optional<std::string> find_parameter(std::string_view field, std::string_view name) {
  while (take_until(field, ";")) {
    const auto key = take_until(field, "=");
    if (!key) break;
    field = trim(field);
    std::string value = take_value(field);
    if (equals_ignoring_ascii_case(trim(*key), name)) return value;
  }
  return std::nullopt;
}

// Browsers write these three characters so, and leave "%" as it is.
std::string read_name(std::string name) {
  for (const auto& [escape, character] : {std::pair{"%22", "\""}, {"%0D", "\r"}, {"%0A", "\n"}})
    name = replace_all(std::move(name), escape, character);
  return name;
}

std::optional<std::string> find_boundary(const Request& request) {
  const auto type = request.headers.find_text("Content-Type");
  if (!type || !equals_ignoring_ascii_case(trim(type->substr(0, type->find(';'))), "multipart/form-data"))
    return std::nullopt;
  auto boundary = find_parameter(*type, "boundary");
  if (!boundary || boundary->empty() || boundary->size() > longest_boundary) return std::nullopt;
  return boundary;
}

FormPart read_head(std::string_view head) {
  FormPart part;
  for (const std::string_view line : split(head, '\n')) {
    const size_t colon = line.find(':');
    if (colon == line.npos || !equals_ignoring_ascii_case(trim(line.substr(0, colon)), "Content-Disposition"))
      continue;
    const std::string_view field = trim(line.substr(colon + 1));
    part.name = read_name(find_parameter(field, "name").value_or(""));
    part.file_name = find_parameter(field, "filename");
    if (part.file_name) part.file_name = read_name(*std::move(part.file_name));
  }
  return part;
}

}  // namespace

Result<std::vector<FormPart>, Refusal> read_form(const Request& request) {
  const auto boundary = find_boundary(request);
  if (!boundary) return std::unexpected(Refusal{400, "Invalid `boundary` for `multipart/form-data` request"});
  const auto broken = [] {
    return std::unexpected(Refusal{400, "The form breaks off between two of its parts"});
  };

  std::vector<FormPart> parts;
  std::string_view rest = request.body;
  const std::string first_mark = "--" + *boundary, mark = "\r\n" + first_mark;
  const std::string_view before = rest.substr(0, rest.find(first_mark));
  if (before.size() == rest.size() || !(before.empty() || before.ends_with("\r\n"))) return broken();
  rest.remove_prefix(before.size() + first_mark.size());
  while (!rest.starts_with("--")) {
    // Blanks may follow a boundary.
    const auto padding = take_until(rest, "\r\n");
    if (!padding || !trim(*padding).empty()) return broken();
    if (!rest.starts_with("\r\n") && !rest.contains("\r\n\r\n")) return broken();
    const std::string_view head = skip_prefix(rest, "\r\n") ? "" : *take_until(rest, "\r\n\r\n");
    FormPart part = read_head(head);
    const auto content = take_until(rest, mark);
    part.content = content.value_or(rest);
    part.cut_off = !content;
    parts.push_back(std::move(part));
    if (!content) return parts;
  }
  return parts;
}

}  // namespace corvid::http
