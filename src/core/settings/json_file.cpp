/*
 * Parses settings files leniently, with comments and trailing commas allowed, and changes them
 * under a lock. change_json_file waits first for its turn within this program and then for the
 * file lock, and reads, changes and writes while it holds both, so that callers don't undo each
 * other's changes. What it writes is plain JSON, without the comments that were there.
 */
#include "core/settings/json_file.h"

#include "base/text.h"
#include "base/turns.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

// start is the opening quote, and the result is the place after the closing one, or the end of the
// text when there is none. A backslash skips the character after it, so an escaped quote doesn't
// end the string.
size_t end_of_string(std::string_view text, size_t start) {
  for (size_t i = start + 1; i < text.size(); ++i) {
    if (text[i] == '"') return i + 1;
    if (text[i] == '\\') ++i;
  }
  return text.size();
}

// The end of the comment that starts here; `start` itself when none does.
size_t end_of_comment(std::string_view text, size_t start) {
  const auto opening = text.substr(start, 2);
  if (opening == "//") return std::min(text.find('\n', start), text.size());
  if (opening != "/*") return start;
  // Searched for behind the two opening characters, so that their star can't serve for the closing
  // as well.
  const size_t closing = text.find("*/", start + 2);
  return closing == std::string_view::npos ? text.size() : closing + 2;
}

// Blanks comments and trailing commas out, so that errors still name the right line and column.
std::string strip_json_comments(std::string text) {
  constexpr size_t none = std::string::npos;
  size_t comma = none;  // the last one, while nothing but white space follows it
  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    if (const size_t end = end_of_comment(text, i); end > i) {
      for (; i < end; ++i)
        if (text[i] != '\n') text[i] = ' ';
      continue;
    }
    // A comment in between leaves comma as it was, so in [1, ] the bracket finds it at 2 and
    // blanks it, with or without a comment before the bracket.
    if ((c == '}' || c == ']') && comma != none) text[comma] = ' ';
    if (c == ',')
      comma = i;
    else if (!std::string_view(" \t\r\n").contains(c))
      comma = none;
    // Strings are jumped over whole, so slashes and commas inside them are left alone.
    i = c == '"' ? end_of_string(text, i) : i + 1;
  }
  return text;
}

Result<JsonObject> read_for_change(const std::string& path, const JsonChangeOptions& options) {
  const auto text = read_file(path);
  // Only a missing file counts as empty. Any other failure is an error, so that a damaged file
  // isn't overwritten.
  if (!text && text.error().kind == ErrorKind::not_found) return JsonObject();
  if (!text) return fail(text.error().kind, "{} can't be read: {}", to_utf8(path), text.error().message);
  auto value = options.plain_json ? parse_json_value_text(*text) : parse_json_object_text(*text);
  if (!value) return fail(ErrorKind::invalid, "{} is damaged: {}", to_utf8(path), value.error().message);
  if (!value->is_object()) return fail(ErrorKind::invalid, "{} is not an object", to_utf8(file_name(path)));
  return std::move(value->get_object());
}

}  // namespace

// Takes any JSON value; a caller that needs an object has to check for it, as read_for_change
// does.
Result<Json> parse_json_object_text(std::string_view text) {
  if (!is_utf8(text)) return fail(ErrorKind::invalid, "invalid UTF-8");
  skip_prefix(text, byte_order_mark);
  return parse_json(strip_json_comments(std::string(text)));
}

Result<Json> parse_json_value_text(std::string_view text) {
  skip_prefix(text, byte_order_mark);
  return parse_json(text);
}

std::optional<Json> read_json_object_file(const std::string& path) {
  const auto text = read_file(path);
  if (!text) return std::nullopt;
  auto value = parse_json_object_text(*text);
  if (!value) return std::nullopt;
  return *std::move(value);
}

// No list gives nothing, which differs from an empty one. Elements that aren't strings are passed
// over.
std::optional<std::vector<std::string>> text_elements(const Json* list) {
  if (!list || !list->is_array()) return std::nullopt;
  std::vector<std::string> texts;
  for (const Json& element : list->get_array())
    if (element.is_string()) texts.emplace_back(element.get_string());
  return texts;
}

Result<> write_json_object_file(const std::string& path, const Json& value) {
  return write_file(path, write_json_pretty(value) + "\n", secret_mode);
}

Result<JsonObject> change_json_file(const std::string& path,
                                    const std::function<Result<>(JsonObject&)>& change,
                                    const JsonChangeOptions& options, const CancelToken& cancel) {
  // The lock is for other programs: it has no order, and whoever waits too long is refused.
  static Turns turns;
  const auto turn = turns.take(path, cancel);
  if (!turn) return fail_cancelled();
  const FileLockGuard guard = TRY(acquire_file_lock(path, options.lock, cancel));
  const JsonObject old = TRY(read_for_change(path, options));
  // The change works on a copy, which can then be compared with the old object; if it fails,
  // nothing is written.
  JsonObject object = old;
  TRY(change(object));
  // An empty object equals what a missing file reads as, so create has to ask for the file itself.
  if (options.write_always || object != old || (options.create && !exists(path)))
    TRY(write_json_object_file(path, object));
  return object;
}

}  // namespace corvid
