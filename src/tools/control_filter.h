// Makes plain text of what a program wrote for a terminal.
#pragma once

#include <string>
#include <string_view>

namespace corvid {

/// Leaves out colours, titles and other control sequences, also those that arrive in parts, and
/// control characters except tabs and line feeds. A carriage return is left where the text behind it
/// writes over its line. One object for each stream.
class ControlFilter {
 public:
  /// Takes whole characters of UTF-8.
  std::string filter(std::string_view text);

 private:
  enum class State { text, escape, character_set, control, title };
  State next_state(char first_byte) const;

  State state_ = State::text;
  bool returned_ = false;  // to the beginning of the line
};

}  // namespace corvid
