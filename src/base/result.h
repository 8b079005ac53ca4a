// Errors are values: Result<T> holds a value or the Error that kept it from being made.
#pragma once

#include <fmt/core.h>

#include <cstdint>
#include <expected>
#include <string>
#include <utility>

namespace corvid {

/// What callers decide by. Most errors are only read by people and stay `other`.
enum class ErrorKind : uint8_t {
  other,
  cancelled,
  timed_out,
  not_found,
  exists,
  permission_denied,
  not_directory,
  is_directory,
  invalid,
  not_supported,
  busy,
  too_large,
};

/// A plain sentence that names the offending input, and a kind.
struct Error {
  std::string message;
  ErrorKind kind = ErrorKind::other;

  bool operator==(const Error&) const = default;
};

/// A value or an error. Modules whose callers need more than Error has name their own E.
template <class T = void, class E = Error>
class [[nodiscard]] Result : public std::expected<T, E> {
 public:
  using std::expected<T, E>::expected;
};

/// `return fail("No such model: {}", id);`
template <class... Args>
std::unexpected<Error> fail(fmt::format_string<Args...> text, Args&&... args) {
  return std::unexpected(Error{fmt::format(text, std::forward<Args>(args)...)});
}
template <class... Args>
std::unexpected<Error> fail(ErrorKind kind, fmt::format_string<Args...> text, Args&&... args) {
  return std::unexpected(Error{fmt::format(text, std::forward<Args>(args)...), kind});
}

/// The error that every cancelled operation answers unless its contract names another text.
inline std::unexpected<Error> fail_cancelled() {
  return std::unexpected(Error{"operation aborted", ErrorKind::cancelled});
}

}  // namespace corvid

/// Gives the value of a Result, or returns its error from the calling function.
/// Use it to fill a local variable or alone: inside a braced list, a call's arguments or a
/// lambda capture, g++ 12 leaks the members already built when a later one fails.
#define TRY(...)                                              \
  ({                                                          \
    auto try_result_ = (__VA_ARGS__);                         \
    if (!try_result_) [[unlikely]]                            \
      return std::unexpected(std::move(try_result_).error()); \
    *std::move(try_result_);                                  \
  })
