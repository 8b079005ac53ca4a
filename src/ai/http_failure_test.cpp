#include "ai/http_failure.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(HttpFailure, FindsTheWaitThatATextNames) {
  const std::pair<std::string_view, int64_t> cases[] = {
      {"Rate limit reached. Please try again in 21.7s. Visit", 21700},
      {"try again in 900ms", 900},
      {"Please retry in 34.074824224s.", 34075},
      {"try again in 1m30s.", 90000},
      {"try again in 2 minutes", 120000},
      {"Try again in 20 milliseconds.", 20},
      {"try again in 999999999h", 24 * 3'600'000},
      {"try again in a while", 0},
      {"try again later", 0},
  };
  for (const auto& [text, ms] : cases) EXPECT_EQ(find_asked_wait(text).count(), ms) << text;
}

TEST(HttpFailure, TakesApartWhatItFormats) {
  const std::string text = format_http_failure(502, "Bad: gateway");
  EXPECT_EQ(read_http_failure(text)->status, 502);
  EXPECT_EQ(read_http_failure(text)->reason, "Bad: gateway");
  for (const char* other : {"http error: http transport error: refused", "http error 5xx: a", "502: a"})
    EXPECT_FALSE(read_http_failure(other)) << other;
}

}  // namespace
}  // namespace corvid
