#include "base/time.h"

#include <fmt/core.h>

#include <charconv>
#include <chrono>

namespace corvid {

int64_t now_ms() {
  using namespace std::chrono;
  return std::max<int64_t>(0, duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

std::string format_iso_time(int64_t ms) {
  using namespace std::chrono;
  const sys_time<milliseconds> time{milliseconds(ms)};
  const auto day = floor<days>(time);
  const year_month_day date(day);
  const hh_mm_ss clock(time - day);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}.{:03}Z", static_cast<int>(date.year()),
                     static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                     clock.hours().count(), clock.minutes().count(), clock.seconds().count(),
                     clock.subseconds().count());
}

std::optional<int64_t> parse_iso_time(std::string_view text) {
  using namespace std::chrono;
  const auto number = [&](size_t digits) -> std::optional<int> {
    int value = 0;
    if (text.size() < digits) return std::nullopt;
    const auto [end, error] = std::from_chars(text.data(), text.data() + digits, value);
    if (error != std::errc() || end != text.data() + digits || text[0] == '-') return std::nullopt;
    text.remove_prefix(digits);
    return value;
  };
  const auto skip = [&](std::string_view any) {
    if (text.empty() || !any.contains(text[0])) return false;
    text.remove_prefix(1);
    return true;
  };
  std::array<int, 6> parts;  // year, month, day, hour, minute, second
  constexpr std::array<std::string_view, 5> separators{"-", "-", "Tt ", ":", ":"};
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i > 0 && !skip(separators[i - 1])) return std::nullopt;
    const auto value = number(i == 0 ? 4 : 2);
    if (!value) return std::nullopt;
    parts[i] = *value;
  }
  int64_t fraction = 0;
  if (skip(".")) {
    int digits = 0;
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1), ++digits)
      if (digits < 3) fraction = fraction * 10 + (text[0] - '0');
    if (digits == 0) return std::nullopt;
    for (; digits < 3; ++digits) fraction *= 10;
  }
  int offset = 0;  // minutes east of Greenwich
  if (!skip("Zz")) {
    const int sign = text.starts_with('-') ? -1 : 1;
    if (!skip("+-")) return std::nullopt;
    const auto hour = number(2);
    if (!hour || !skip(":")) return std::nullopt;
    const auto minute = number(2);
    if (!minute || *hour > 23 || *minute > 59) return std::nullopt;
    offset = sign * (*hour * 60 + *minute);
  }
  const year_month_day date(year(parts[0]), month(static_cast<unsigned>(parts[1])),
                            day(static_cast<unsigned>(parts[2])));
  if (!text.empty() || !date.ok() || parts[3] > 23 || parts[4] > 59 || parts[5] > 60) return std::nullopt;
  const auto seconds = sys_days(date).time_since_epoch() + hours(parts[3]) + minutes(parts[4] - offset) +
                       std::chrono::seconds(parts[5]);
  return duration_cast<milliseconds>(seconds).count() + fraction;
}

}  // namespace corvid
