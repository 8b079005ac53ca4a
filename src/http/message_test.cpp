#include "http/message.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

TEST(Headers, CompareNamesWithoutCaseAndKeepTheirOrder) {
  Headers headers{{"Accept", "a"}, {"X-One", "1"}, {"accept", "b"}};
  EXPECT_EQ(headers.get("ACCEPT"), "a");
  EXPECT_EQ(headers.find("X-Two"), nullptr);
  headers.set("accept", "c");
  EXPECT_THAT(headers, testing::ElementsAre(testing::Pair("Accept", "c"), testing::Pair("X-One", "1")));
  headers.remove("x-one");
  headers.set("X-Two", "2");
  EXPECT_THAT(headers, testing::ElementsAre(testing::Pair("Accept", "c"), testing::Pair("X-Two", "2")));
}

TEST(Headers, HideTheirKeysInWhatServicesRepeat) {
  const Headers headers{{"authorization", "Bearer top-secret"}, {"X-Api-Key", "none"}};
  EXPECT_EQ(hide_credentials("none: top-secret, Bearer top-secret", headers), "none: ***, Bearer ***");
}

}  // namespace
}  // namespace corvid::http
