/*
 * Holds a tool call's arguments either as a finished JSON value or as text that is parsed when its
 * value is first wanted. Copies share one State, whose lazily made parts are guarded by a
 * once_flag and an atomic; no State at all means the empty object.
 */
#include "ai/tool_arguments.h"

#include "ai/json_parse.h"
#include "base/text.h"

namespace corvid {

struct ToolArguments::State {
  explicit State(Json value) : complete(true), value(std::move(value)) {}
  explicit State(SharedText text) : complete(false), text(std::move(text)) {}

  const bool complete;
  const SharedText text;
  mutable std::once_flag parsed;
  mutable Json value;
  mutable std::atomic<size_t> bytes = 0;  // zero until asked for
};

// The value gets memory of its own: what it is made from may live in a reader's short-lived one.
ToolArguments::ToolArguments(const Json& value)
    : state_(std::make_shared<const State>(Json(value, boost::json::storage_ptr()))) {}
// Boost.JSON takes the contents over if they already use the default storage, and copies them
// otherwise.
ToolArguments::ToolArguments(Json&& value)
    : state_(std::make_shared<const State>(Json(std::move(value), boost::json::storage_ptr()))) {}

ToolArguments ToolArguments::unfinished(SharedText text) {
  if (text.empty()) return {};
  return ToolArguments(std::make_shared<const State>(std::move(text)));
}

ToolArguments ToolArguments::finished(SharedText text) {
  if (trim(text).empty()) return {};
  auto value = parse_json_with_escapes(text);
  // Text that doesn't parse is kept as unfinished, so value() still gives what can be read of it
  // while whole() returns false.
  return value ? ToolArguments(*std::move(value)) : unfinished(std::move(text));
}

bool ToolArguments::whole() const {
  // Blank text counts as whole, since it stands for the empty object. Other unfinished text is
  // parsed anew at each call.
  return !state_ || state_->complete || trim(state_->text).empty() || parse_json_with_escapes(state_->text);
}

const Json& ToolArguments::value() const {
  static const Json empty = JsonObject();
  if (!state_) return empty;
  if (!state_->complete)
    std::call_once(state_->parsed, [this] { state_->value = parse_partial_json(state_->text); });
  return state_->value;
}

size_t ToolArguments::estimate_bytes() const {
  if (!state_) return sizeof(Json);
  if (!state_->complete) return sizeof(Json) + state_->text.size();
  size_t bytes = state_->bytes;
  // Zero can mean "not counted yet" because an estimate is at least sizeof(Json). Threads that get
  // here together store the same number.
  if (bytes == 0) state_->bytes = bytes = estimate_json_value_bytes(state_->value);
  return bytes;
}

bool ToolArguments::operator==(const ToolArguments& other) const {
  // Comparing values may parse unfinished text, so arguments that are still arriving can equal
  // complete ones.
  return state_ == other.state_ || value() == other.value();
}

size_t estimate_json_value_bytes(const Json& value) {
  // {"a": "bc"} gives twice sizeof(Json), for the object and the string, plus 1 for the key and 2
  // for the text.
  size_t bytes = sizeof(Json);
  if (value.is_string()) {
    bytes += value.get_string().size();
  } else if (value.is_array()) {
    for (const Json& item : value.get_array()) bytes += estimate_json_value_bytes(item);
  } else if (value.is_object()) {
    for (const auto& member : value.get_object())
      bytes += member.key().size() + estimate_json_value_bytes(member.value());
  }
  return bytes;
}

}  // namespace corvid
