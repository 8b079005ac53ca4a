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
    (void)client.start("client", [&] { const auto turn = outbox.wait_for_room(); });
    EXPECT_FALSE(client.wait_for(10ms));
    outbox.next();
    client.wait();

    outbox.send(std::string(size, 'x'));
    (void)client.start("client", [&] { const auto turn = outbox.wait_for_room(); });
    outbox.finish();  // the connection ends
    client.wait();
  }
}

TEST(Outbox, TakesBackWhatNobodyWaitsForAnyMore) {
  Outbox outbox;
  const auto busy = std::make_shared<Outbox::Events>(Outbox::Events{.channel = "busy", .tells_gaps = true});
  const auto quiet = std::make_shared<Outbox::Events>(Outbox::Events{.channel = "quiet", .tells_gaps = true});
  const auto offer = [&](const char* text, const auto& events) {
    return outbox.offer(std::make_shared<const std::string>(text), 1, events);
  };
  while (offer("flood", busy)) {
  }
  EXPECT_TRUE(offer("echo", quiet));
  outbox.take_back(busy);
  EXPECT_EQ(*outbox.next().data, "echo");
  EXPECT_FALSE(outbox.take()) << "nor is a gap told";
}

}  // namespace
}  // namespace corvid::server
