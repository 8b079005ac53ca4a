// Structured log records: a level, a target, a sentence and fields.
#pragma once

#include <fmt/core.h>

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>

namespace corvid {

enum class LogLevel : uint8_t { trace, debug, info, warn, error, off };

struct LogField {
  template <class T>
    requires std::constructible_from<std::string, T>
  LogField(std::string_view key, T&& value) : key(key), value(std::forward<T>(value)) {}
  template <class T>
    requires std::is_arithmetic_v<T>
  LogField(std::string_view key, T value) : key(key), value(fmt::format("{}", value)) {}

  std::string_view key;
  std::string value;
};

using LogFields = std::initializer_list<LogField>;

/// Sets which records are written: a default level and levels by target prefix, as in
/// "corvid=info,http=warn". The longest matching prefix decides; "corvid" is for "corvid_core" too. False,
/// and nothing changed, when the text can't be read.
bool set_log_filter(std::string_view filter);

/// Takes whole lines, from any thread. Until it is set they go to standard error, which can block.
using LogOutput = void (*)(std::string_view lines);
void set_log_output(LogOutput output);

/// Whether a record would be written. Check it before building expensive fields.
bool log_enabled(LogLevel level, std::string_view target);

/// Writes a record if the filter lets it pass. The target is the module's path, such as
/// "corvid::routes::agent". Never log a secret.
void log(LogLevel level, std::string_view target, std::string_view message, LogFields fields = {});

inline void log_debug(std::string_view target, std::string_view message, LogFields fields = {}) {
  log(LogLevel::debug, target, message, fields);
}
inline void log_info(std::string_view target, std::string_view message, LogFields fields = {}) {
  log(LogLevel::info, target, message, fields);
}
inline void log_warn(std::string_view target, std::string_view message, LogFields fields = {}) {
  log(LogLevel::warn, target, message, fields);
}
/// The same only once, for what is looked at again and again. After a thousand it says nothing more.
void log_warn_once(std::string_view target, std::string_view message, LogFields fields);
inline void log_error(std::string_view target, std::string_view message, LogFields fields = {}) {
  log(LogLevel::error, target, message, fields);
}

}  // namespace corvid
