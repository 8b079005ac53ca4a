// Writes JSON text piece by piece: a long conversation gets into a request without a copy in between.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "base/json.h"

namespace corvid {

/// Commas come by themselves; keys and nesting are the caller's.
class JsonWriter {
 public:
  /// A text, a truth value, a number, or whatever reads as a Json.
  template <class T>
  void value(const T& value) {
    separate();
    if constexpr (std::convertible_to<const T&, std::string_view>)
      append_json_string(text_, value);
    else if constexpr (std::same_as<T, bool> || std::integral<T> || std::floating_point<T>)
      append_json(text_, Json(value));
    else
      append_json(text_, value);
  }
  void key(std::string_view key) {
    value(key);
    text_ += ':';
  }
  template <class T>
  void member(std::string_view key, const T& value) {
    this->key(key);
    this->value(value);
  }

  /// `write` writes what stands inside.
  void object(const auto& write) { enclose('{', write, '}'); }
  void array(const auto& write) { enclose('[', write, ']'); }
  void object(std::string_view key, const auto& write) {
    this->key(key);
    object(write);
  }
  void array(std::string_view key, const auto& write) {
    this->key(key);
    array(write);
  }

  /// All that is written so far, for changes at its end.
  std::string& text() { return text_; }

 private:
  void separate() {
    if (!text_.empty() && !std::string_view("{[:").contains(text_.back())) text_ += ',';
  }
  void enclose(char open, const auto& write, char close) {
    separate();
    text_ += open;
    write();
    text_ += close;
  }

  std::string text_;
};

}  // namespace corvid
