#include "server/stream/outbox.h"

#include <gtest/gtest.h>

#include "base/task.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

TEST(Outbox, HoldsUpAClientThatAsksAndNeverReads) {
  const struct {
    int answers;
    size_t size;
  } cases[] = {{1024, 1}, {2, 8 << 20}};
  for (const auto& [answers, size] : cases) {
    Outbox outbox;
    for (int i = 0; i < answers; ++i) {
      const auto turn = outbox.wait_for_room();
      outbox.send(std::string(size, 'x'));
    }
    outbox.send_if_soon("pong");
    TaskGroup client;
    client.start("client", [&] { const auto turn = outbox.wait_for_room(); });
    EXPECT_FALSE(client.wait_for(10ms));
    outbox.next();
    client.wait();

    outbox.send(std::string(size, 'x'));
    client.start("client", [&] { const auto turn = outbox.wait_for_room(); });
    outbox.finish();  // the connection ends
    client.wait();
  }
}

}  // namespace
}  // namespace corvid::server
