#include "server/stream/client.h"

#include <gmock/gmock.h>

namespace corvid::server {
namespace {

TEST(StreamClient, IsKnownByItsHeaders) {
  const struct {
    std::string forwarded, agent;
    std::string address, label;
  } cases[] = {
      {"203.0.113.5, 10.0.0.1", "Mozilla/5.0 (Windows NT 10.0) Chrome/1 Safari/1", "203.0.113.5",
       "Chrome · Windows"},
      {" ::ffff:192.0.2.1 ", "(Macintosh; Mac OS X) Chrome/1 Safari/1 Edg/1", "192.0.2.1", "Edge · macOS"},
      {"::ffff:192.0.2", "(iPad; like Mac OS X) Version/1 Safari/1", "::ffff:192.0.2", "Safari · iOS"},
      {"[2001:db8::1]:443", "(Android; Linux) Safari/1", "[2001:db8::1]:443", "Android"},
      {",10.0.0.1", "curl/8", "", ""},
      {"<script>", "Firefox/1", "", "Firefox"},
      {std::string(65, '1'), "caf\xC3\xA9 Windows", "", ""},
  };
  for (const auto& row : cases) {
    const StreamClient client =
        describe_stream_client("page-1", {{"x-forwarded-for", row.forwarded}, {"user-agent", row.agent}});
    EXPECT_EQ(client.address.value_or(""), row.address);
    EXPECT_EQ(client.label.value_or(""), row.label);
    EXPECT_EQ(client.holder, "page-1");
  }
  for (const std::string& holder :
       {std::string(), std::string("a b"), std::string("a.b"), std::string(65, 'a')})
    EXPECT_FALSE(describe_stream_client(holder, {}).holder);
}

}  // namespace
}  // namespace corvid::server
