// The program ends in time, and well, whatever its clients are doing.
#include <gmock/gmock.h>

#include "base/task.h"
#include "http/raw_client.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

TEST(Stop, DoesNotWaitForAClientThatIsStillSending) {
  Program program;
  const std::string url = program.url();
  http::RawClient client(std::stoi(url.substr(url.rfind(':') + 1)));
  // Once the server asks for the body, its request is under way.
  client.send("POST /api/sessions/fork HTTP/1.1\r\nContent-Length: 9\r\nExpect: 100-continue\r\n\r\n");
  client.read_until("100 Continue\r\n\r\n");
  EXPECT_EQ(program.end(SIGINT), 0) << program.output();
}

TEST(Stop, SaysGoodbyeToPagesAndIsGone) {
  Program program;
  auto page = std::make_unique<StreamClient>(program);
  page->next("ready");
  TaskGroup browser;
  (void)browser.start("page", [&] {
    EXPECT_EQ(write_json(page->next()), R"({"op":"bye","reason":"shutdown"})");
    EXPECT_TRUE(page->next().is_null());
    page.reset();
  });
  EXPECT_EQ(program.end(), 0);
  EXPECT_THAT(program.output(), testing::Not(testing::HasSubstr("timed out")));
}

}  // namespace
}  // namespace corvid::test
