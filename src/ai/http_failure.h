// What the error texts of services say to whoever wants to ask again.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace corvid {

/// A status, and the service's own words.
struct HttpFailure {
  int status;
  std::string_view reason;
};
/// How a failed reply tells it: "http error 502: Bad gateway".
std::string format_http_failure(int status, std::string_view reason);
/// Takes such a text apart; nothing for all others.
std::optional<HttpFailure> read_http_failure(std::string_view error);

/// The wait that a text names, such as "Please try again in 1m30.5s"; zero when it names none.
std::chrono::milliseconds find_asked_wait(std::string_view text);

}  // namespace corvid
