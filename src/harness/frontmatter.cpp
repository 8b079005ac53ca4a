#include "harness/frontmatter.h"

#include <yaml-cpp/yaml.h>

#include <algorithm>

#include "base/text.h"

namespace corvid {
namespace {

/// The library makes one byte each of "\N" and "\_", which is no UTF-8.
std::string text_of(const YAML::Node& node) {
  std::string text;
  for (std::string_view rest = node.Scalar(); !rest.empty();) {
    const size_t valid = valid_utf8_length(rest);
    text += rest.substr(0, valid);
    rest.remove_prefix(valid);
    if (rest.empty()) break;
    text += {'\xC2', rest[0]};
    rest.remove_prefix(1);
  }
  return to_utf8(text);
}

/// Turns YAML into JSON. A few lines of references to one another can stand for gigabytes.
class YamlConverter {
 public:
  Result<Json> convert(const YAML::Node& node, size_t depth = 0) {
    if (++values_ > most_values) return fail(ErrorKind::too_large, "more than {} values", most_values);
    if (depth > deepest) return fail(ErrorKind::too_large, "nested more than {} levels deep", deepest);
    if (node.IsScalar()) return convert_scalar(node);
    if (node.IsSequence()) {
      JsonArray array;
      for (const YAML::Node& element : node) array.push_back(TRY(convert(element, depth + 1)));
      return array;
    }
    if (!node.IsMap()) return nullptr;
    JsonObject object;
    for (const auto& member : node) {
      if (!member.first.IsScalar() && !member.first.IsNull())
        return fail(ErrorKind::invalid, "a key is no text");
      Json value = TRY(convert(member.second, depth + 1));
      object[member.first.IsNull() ? "null" : text_of(member.first)] = std::move(value);
    }
    return object;
  }

 private:
  static constexpr size_t most_values = 10'000;
  static constexpr size_t deepest = 100;

  static Json convert_scalar(const YAML::Node& node) {
    const std::string text = text_of(node);
    if (node.Tag() != "?") return Json(text);  // quoted, or said to be text
    if (text == "true" || text == "True" || text == "TRUE") return true;
    if (text == "false" || text == "False" || text == "FALSE") return false;
    if (const auto number = parse_json(text); number && number->is_number()) return *number;
    return Json(text);
  }

  size_t values_ = 0;
};

Result<Json> read_yaml(const std::string& text) {
  try {
    return YamlConverter().convert(YAML::Load(text));
  } catch (const YAML::Exception& error) {
    // The block begins in the file's second line.
    return fail(ErrorKind::invalid, "{} at line {} column {}", error.msg, error.mark.line + 2,
                error.mark.column + 1);
  } catch (const std::exception& error) {
    return fail(ErrorKind::invalid, "{}", error.what());
  }
}

/// Quotes a plain value that holds ": ", as in "description: use this: always".
std::string repair_line(std::string_view line) {
  const size_t colon = line.find(':');
  const bool indented = !line.empty() && trim(first_chars(line, 1)).empty();
  if (indented || line.starts_with('#') || colon == std::string_view::npos) return std::string(line);
  const std::string_view value = trim(line.substr(colon + 1));
  if (!value.contains(": ") || std::string_view("\"'[{|>").contains(value[0])) return std::string(line);
  std::string repaired(trim(line.substr(0, colon)));
  repaired += ": ";
  append_json_string(repaired, value);
  return repaired;
}

std::string repair(std::string_view block) {
  std::vector<std::string> lines;
  for (const std::string_view line : split(block, '\n')) lines.push_back(repair_line(line));
  return join(lines, "\n");
}

/// Whether a line of YAML says exactly this, once it is read from a file.
bool reads_as(const std::string& yaml, const Json& value) {
  const auto read = read_yaml(unify_line_breaks(yaml));
  return read && *read == value;
}

std::string write_scalar(const Json& value) {
  if (value.is_string()) {
    const std::string text(value.get_string());
    if (reads_as("- " + text, JsonArray{value}) && reads_as("key: " + text, JsonObject{{"key", value}}))
      return text;
  }
  return write_json(value);  // JSON is YAML as well
}

void append_member(std::string& yaml, std::string_view key, const Json& value) {
  yaml += write_scalar(Json(key)) + ':';
  const auto holds_more = [](const Json& element) { return element.is_structured(); };
  if (!value.is_array() || value.get_array().empty() || std::ranges::any_of(value.get_array(), holds_more)) {
    yaml += ' ' + write_scalar(value) + '\n';
    return;
  }
  yaml += '\n';
  for (const Json& element : value.get_array()) yaml += "  - " + write_scalar(element) + '\n';
}

}  // namespace

Result<Frontmatter> parse_frontmatter(std::string_view text) {
  Frontmatter result;
  if (text.starts_with(fmt::format("{}---", byte_order_mark))) text.remove_prefix(byte_order_mark.size());
  std::string lines = unify_line_breaks(std::string(text));
  const size_t end = lines.starts_with("---") ? lines.find("\n---", 3) : std::string::npos;
  if (end == std::string::npos) {
    result.body = std::move(lines);
    return result;
  }
  result.body = trim(std::string_view(lines).substr(end + 4));
  const std::string block = end > 4 ? lines.substr(4, end - 4) : "";
  if (trim(block).empty()) return result;

  auto data = read_yaml(block);
  if (!data)
    if (const std::string repaired = repair(block); repaired != block)
      if (auto second = read_yaml(repaired)) data = std::move(second);
  result.data = TRY(std::move(data));
  return result;
}

std::string write_frontmatter(const JsonObject& data, std::string_view body) {
  std::string yaml;
  for (const auto& [key, value] : data) append_member(yaml, key, value);
  return "---\n" + yaml + "---\n\n" + std::string(trim(body)) + '\n';
}

}  // namespace corvid
