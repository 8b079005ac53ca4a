// The program ends in time, and well, whatever its clients are doing.
#include <gmock/gmock.h>

#include "http/raw_client.h"
#include "support/program.h"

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

}  // namespace
}  // namespace corvid::test
