#include "ai/http_failure.h"

#include <fmt/core.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"

namespace corvid {

std::string format_http_failure(int status, std::string_view reason) {
  return fmt::format("http error {}: {}", status, reason);
}

std::optional<HttpFailure> read_http_failure(std::string_view error) {
  if (!skip_prefix(error, "http error ")) return std::nullopt;
  const size_t colon = error.find(": ");
  const auto status = parse_unsigned(error.substr(0, colon));
  if (!status || *status > 999 || colon == error.npos) return std::nullopt;
  return HttpFailure{static_cast<int>(*status), error.substr(colon + 2)};
}

std::chrono::milliseconds find_asked_wait(std::string_view words) {
  constexpr std::string_view phrases[] = {"try again in ", "retry in "};
  constexpr std::pair<std::string_view, double> units[] = {
      {"ms", 1}, {"milli", 1}, {"s", 1000}, {"m", 60'000}, {"h", 3'600'000}};
  const std::string lower = to_lower_ascii(words);
  std::string_view text = lower;
  const auto phrase =
      std::ranges::find_if(phrases, [&](std::string_view phrase) { return text.contains(phrase); });
  if (phrase == std::end(phrases)) return {};
  text.remove_prefix(text.find(*phrase) + phrase->size());
  constexpr double most = 24 * 3'600'000;
  double wait = 0;
  while (wait < most) {
    double number = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number, std::chars_format::fixed);
    if (error != std::errc() || number < 0) break;
    text.remove_prefix(rest - text.data());
    if (text.starts_with(' ')) text.remove_prefix(1);
    const auto unit =
        std::ranges::find_if(units, [&](const auto& row) { return text.starts_with(row.first); });
    if (unit == std::end(units)) break;
    text.remove_prefix(unit->first.size());
    wait += number * unit->second;
  }
  return std::chrono::milliseconds(static_cast<int64_t>(std::ceil(std::min(wait, most))));
}

}  // namespace corvid
