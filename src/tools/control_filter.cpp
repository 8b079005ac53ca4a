#include "tools/control_filter.h"

#include "base/text.h"

namespace corvid {
namespace {

constexpr char escape = '\x1B';
constexpr char bell = '\a';

bool is_plain(char byte) {
  return static_cast<unsigned char>(byte) >= 0x20 || byte == '\t' || byte == '\n';
}

// U+FFF9 to U+FFFB enclose notes between the lines.
bool is_shown(std::string_view character) {
  return is_plain(character[0]) && !(character >= "\uFFF9" && character <= "\uFFFB");
}

}  // namespace

std::string ControlFilter::filter(std::string_view text) {
  std::string shown;
  shown.reserve(text.size());
  const auto show = [&](std::string_view piece) {
    if (piece.empty()) return;
    if (std::exchange(returned_, false) && piece[0] != '\n') shown += '\r';
    shown += piece;
  };
  while (!text.empty()) {
    if (state_ == State::text) {
      // Most text is nothing else. 0xEF begins the few higher characters that are left out.
      const auto end = std::ranges::find_if(text, [](char c) { return !is_plain(c) || c == '\xEF'; });
      show({text.begin(), end});
      text.remove_prefix(end - text.begin());
      if (text.empty()) break;
    }
    const std::string_view character = first_chars(text, 1);
    text.remove_prefix(character.size());
    const bool was_text = state_ == State::text;
    state_ = next_state(character[0]);
    if (was_text && character == "\r") returned_ = true;
    // A line feed ends a sequence that was never finished, or that would swallow all that follows.
    if (character == "\n" || (was_text && is_shown(character))) show(character);
  }
  return shown;
}

ControlFilter::State ControlFilter::next_state(char byte) const {
  if (byte == escape) return State::escape;
  if (byte == '\n') return State::text;
  switch (state_) {
    case State::escape:
      if (byte == '[') return State::control;
      if (byte == ']') return State::title;
      return byte == '(' || byte == ')' ? State::character_set : State::text;
    case State::control:
      return byte >= '@' && byte <= '~' ? State::text : State::control;
    case State::title:
      return byte == bell ? State::text : State::title;
    case State::text:
    case State::character_set:
      return State::text;
  }
  return State::text;
}

}  // namespace corvid
