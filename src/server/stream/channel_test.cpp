#include "server/stream/channel.h"

#include <gmock/gmock.h>

namespace corvid::server {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Subscription = StreamChannel::Subscription;

struct SilentSource final : ChannelSource {
  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = R"("now")"});
    return items;
  }
  void run(StreamChannel&, const CancelToken&) override {}
};

constexpr ChannelKind agent{"agent", ResumeMode::seq, 524'288, /*tells_gaps=*/false};
constexpr ChannelKind terminal{"terminal", ResumeMode::offset, 1'048'576, /*tells_gaps=*/true};

struct Fixture {
  StreamLosses losses;
  StreamChannel channel;
  explicit Fixture(const ChannelKind& kind, uint64_t maximum = 1 << 20)
      : channel("c", kind, maximum, std::make_unique<SilentSource>(), losses, [](int64_t) {}) {}
};

// What waits in an outbox, up to its end.
std::vector<std::string> sent(Outbox& outbox) {
  outbox.finish();
  std::vector<std::string> texts;
  while (true) {
    const Outbox::Item item = outbox.next();
    if (item.kind == Outbox::Kind::close) {
      if (item.close_code) texts.push_back(std::to_string(item.close_code) + ' ' + *item.text);
      return texts;
    }
    texts.push_back(*item.text);
  }
}

TEST(StreamChannel, ResumesBehindTheCursor) {
  Fixture fixture(agent);
  const auto stays = std::make_shared<Outbox>();
  ASSERT_EQ(fixture.channel.subscribe(1, stays, nullptr), Subscription::made);
  EXPECT_EQ(fixture.channel.subscribe(1, stays, nullptr), Subscription::already_made);
  for (const char* payload : {"2", "3", "4"}) fixture.channel.publish(payload);
  const std::string first = R"({"op":"ev","channel":"c","seq":1,"data":"now"})";
  const std::string third = R"({"op":"ev","channel":"c","seq":3,"data":3})";
  const std::string fourth = R"({"op":"ev","channel":"c","seq":4,"data":4})";
  EXPECT_THAT(sent(*stays), ElementsAre(first, HasSubstr("2"), third, fourth));

  const struct {
    Json cursor;
    Subscription outcome;
    std::vector<std::string> frames;
  } cases[] = {
      {2, Subscription::made, {third, fourth}},
      {4, Subscription::made, {}},
      {"text", Subscription::made, {}},
      {0,
       Subscription::cursor_too_old,
       {R"({"op":"gap","channel":"c","from":1,"to":4,"reason":"cursor_too_old"})"}},
      // From an earlier channel of that name: what it has missed can't be told.
      {99, Subscription::made, {R"({"op":"ev","channel":"c","seq":5,"data":"now"})"}},
  };
  uint64_t connection = 2;
  for (const auto& [cursor, outcome, frames] : cases) {
    const auto outbox = std::make_shared<Outbox>();
    EXPECT_EQ(fixture.channel.subscribe(connection++, outbox, &cursor), outcome);
    EXPECT_EQ(sent(*outbox), frames) << write_json(cursor);
  }
}

TEST(StreamChannel, TellsOfEventsThatWentForWantOfRoom) {
  Fixture fixture(agent, 524'288);
  const auto first = std::make_shared<Outbox>(), second = std::make_shared<Outbox>();
  fixture.channel.subscribe(1, first, nullptr);
  const std::string large = '"' + std::string(200'000, 'x') + '"';
  for (int i = 0; i < 4; ++i) fixture.channel.publish(large);  // 2 to 5; two of them fit
  const Json lost = 2, kept = 3;
  EXPECT_EQ(fixture.channel.subscribe(2, second, &lost), Subscription::cursor_too_old);
  EXPECT_EQ(fixture.channel.subscribe(2, second, &kept), Subscription::made);
}

TEST(StreamChannel, NeverWaitsForAClient) {
  Fixture agents(agent), terminals(terminal);
  const auto sleeper = std::make_shared<Outbox>(), reader = std::make_shared<Outbox>();
  agents.channel.subscribe(1, sleeper, nullptr);
  for (int i = 0; i < 300; ++i) agents.channel.publish("0");
  EXPECT_THAT(sent(*sleeper), ElementsAre("1013 slow_consumer"));

  terminals.channel.subscribe(1, reader, nullptr);
  for (int i = 0; i < 300; ++i) terminals.channel.publish("0");  // 2 to 257 fit
  for (int i = 0; i < 2; ++i) reader->next();
  terminals.channel.publish("0");
  const auto frames = sent(*reader);
  EXPECT_THAT(frames.back(), HasSubstr(R"("to":301,"dropped":true)"));
}

}  // namespace
}  // namespace corvid::server
