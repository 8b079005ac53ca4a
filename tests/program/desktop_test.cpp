// What the desktop window asks of the server behind it.
#include <gmock/gmock.h>

#include "support/program.h"

namespace corvid::test {
namespace {

TEST(Desktop, KnowsThePagesThatReport) {
  const Program program;
  // Returns the bare body, so that acceptance and refusal are compared alike. A query without a
  // client reports for "main".
  const auto report = [&](const std::string& query) {
    return program.ask({.method = "POST", .url = "/api/desktop/alive?" + query}).body;
  };
  const auto alive = [&](const std::string& client) {
    return program.get("/api/desktop/alive?client=" + client).json().at("alive") == Json(true);
  };
  const std::string done = R"({"ok":true})", refused = R"({"error":"client must be 1-64 characters"})",
                    longest(64, 'x');
  EXPECT_EQ(program.get("/api/desktop/alive").body, R"({"client":"main","alive":false,"ageMs":null})");
  EXPECT_EQ(report("lang=zh-CN"), done);
  EXPECT_EQ(program.get("/api/desktop/running").body, R"({"sessions":[],"lang":"zh-CN"})");
  // A language with a space in it is accepted, yet it wipes the one told before: null follows.
  EXPECT_EQ(report("lang=zh%20CN"), done);
  EXPECT_EQ(program.get("/api/desktop/running").body, R"({"sessions":[],"lang":null})");
  EXPECT_TRUE(alive("%20main%20"));
  EXPECT_EQ(report("client=%20"), refused);
  // 65 characters, one over the limit.
  EXPECT_EQ(report("client=x" + longest), refused);

  // Together with main these make 16 pages, and the repeated 2 takes no further place.
  for (int page = 2; page <= 16; ++page) report(fmt::format("client={}", page));
  report("client=2");
  EXPECT_TRUE(alive("main") && alive("16"));
  // The 17th page costs both the first and the 16th their place, not just the oldest.
  report("client=" + longest);
  EXPECT_TRUE(!alive("main") && !alive("16") && alive(longest));
}

}  // namespace
}  // namespace corvid::test
