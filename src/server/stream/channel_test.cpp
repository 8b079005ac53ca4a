#include "server/stream/channel.h"

#include <gmock/gmock.h>

namespace corvid::server {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Subscription = StreamChannel::Subscription;

struct SilentSource final : EventSource {
  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = R"("now")"});
    return items;
  }
  void run(EventSink&, const CancelToken&) override {}
};

constexpr ChannelKind agent{.name = "agent", .resume = ResumeMode::seq, .first_ring = 524'288};
constexpr ChannelKind terminal{
    .name = "terminal", .resume = ResumeMode::offset, .first_ring = 1'048'576, .tells_gaps = true};
constexpr ChannelKind login{.name = "auth", .resume = ResumeMode::all, .first_ring = 65'536};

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
    const Outbox::Message message = outbox.next();
    if (message.kind == Outbox::Message::Kind::close) {
      if (message.close_code) texts.push_back(std::to_string(message.close_code) + ' ' + *message.data);
      return texts;
    }
    texts.push_back(*message.data);
  }
}

TEST(StreamChannel, ResumesBehindTheCursor) {
  Fixture fixture(agent);
  const auto stays = std::make_shared<Outbox>();
  ASSERT_EQ(fixture.channel.subscribe(1, stays, {}), Subscription::made);
  EXPECT_EQ(fixture.channel.subscribe(1, stays, {}), Subscription::already_made);
  for (const char* payload : {"2", "3", "4"}) fixture.channel.publish(payload);
  const std::string first = R"({"op":"ev","channel":"c","seq":1,"data":"now"})";
  const std::string third = R"({"op":"ev","channel":"c","seq":3,"data":3})";
  const std::string fourth = R"({"op":"ev","channel":"c","seq":4,"data":4})";
  EXPECT_THAT(sent(*stays), ElementsAre(first, HasSubstr("2"), third, fourth));

  const struct {
    StreamCursor cursor;
    Subscription outcome;
    std::vector<std::string> frames;
  } cases[] = {
      {{2u}, Subscription::made, {third, fourth}},
      {{4u}, Subscription::made, {}},
      {{"text"}, Subscription::made, {}},
      {{0u},
       Subscription::cursor_too_old,
       {R"({"op":"gap","channel":"c","from":1,"to":4,"reason":"cursor_too_old"})"}},
      // From an earlier channel of that name: what it has missed can't be told.
      {{99u}, Subscription::made, {R"({"op":"ev","channel":"c","seq":5,"data":"now"})"}},
  };
  uint64_t connection = 2;
  for (const auto& [cursor, outcome, frames] : cases) {
    const auto outbox = std::make_shared<Outbox>();
    EXPECT_EQ(fixture.channel.subscribe(connection++, outbox, cursor), outcome);
    EXPECT_EQ(sent(*outbox), frames) << connection;
  }
}

TEST(StreamChannel, TellsOfEventsThatWentForWantOfRoom) {
  Fixture fixture(agent, 524'288);
  const auto first = std::make_shared<Outbox>(), second = std::make_shared<Outbox>();
  fixture.channel.subscribe(1, first, {});
  const std::string large = '"' + std::string(200'000, 'x') + '"';
  for (int i = 0; i < 4; ++i) fixture.channel.publish(large);  // 2 to 5; two of them fit
  EXPECT_EQ(fixture.channel.subscribe(2, second, {3u}), Subscription::cursor_too_old);
  EXPECT_EQ(fixture.channel.subscribe(2, second, {4u}), Subscription::made);
  EXPECT_THAT(sent(*second),
              ElementsAre(R"({"op":"gap","channel":"c","from":4,"to":5,"reason":"cursor_too_old"})",
                          HasSubstr(R"("seq":5)")));
}

TEST(StreamChannel, NeverWaitsForAClient) {
  Fixture agents(agent), terminals(terminal);
  const auto sleeper = std::make_shared<Outbox>(), reader = std::make_shared<Outbox>();
  agents.channel.subscribe(1, sleeper, {});
  for (int i = 0; i < 300; ++i) agents.channel.publish("0");
  EXPECT_THAT(sent(*sleeper), ElementsAre("1013 slow_consumer"));

  terminals.channel.subscribe(1, reader, {});
  for (int i = 0; i < 300; ++i) terminals.channel.publish("0");  // 2 to 257 fit
  for (int i = 0; i < 200; ++i) reader->next();
  terminals.channel.publish("0");
  const auto frames = sent(*reader);
  ASSERT_GE(frames.size(), 2);
  // What was missed is told as soon as there is room, not with the next event.
  EXPECT_EQ(frames.end()[-2], R"({"op":"gap","channel":"c","from":258,"to":301,"dropped":true})");
  EXPECT_THAT(frames.back(), HasSubstr(R"("seq":302)"));
}

TEST(StreamChannel, LimitsWhatWaitsInBytes) {
  Fixture fixture(agent);
  const auto sleeper = std::make_shared<Outbox>();
  fixture.channel.subscribe(1, sleeper, {});
  const std::string large = '"' + std::string(4 << 20, 'x') + '"';
  for (int i = 0; i < 4; ++i) fixture.channel.publish(large);
  EXPECT_FALSE(sleeper->ending());
  fixture.channel.publish(large);
  EXPECT_THAT(sent(*sleeper), ElementsAre("1013 slow_consumer"));
}

TEST(StreamChannel, TakesNothingFromOthersWhenSomeoneBeginsAnew) {
  Fixture fixture(terminal);
  const auto first = std::make_shared<Outbox>(), second = std::make_shared<Outbox>(),
             back = std::make_shared<Outbox>();
  fixture.channel.subscribe(1, first, {});
  for (const uint64_t offset : {10, 20, 30, 30}) fixture.channel.publish("0", offset);
  fixture.channel.subscribe(2, second, {});
  EXPECT_EQ(sent(*second).size(), 1);
  EXPECT_EQ(fixture.channel.subscribe(3, back, {10u}), Subscription::made);
  EXPECT_THAT(sent(*back),
              ElementsAre(HasSubstr(R"("seq":3)"), HasSubstr(R"("seq":4)"), HasSubstr(R"("seq":5)")));
  // An end has the offset of the output before it.
  const auto last = std::make_shared<Outbox>();
  fixture.channel.subscribe(4, last, {30u});
  EXPECT_THAT(sent(*last), ElementsAre(HasSubstr(R"("seq":5)")));
}

TEST(StreamChannel, TellsOnlyWhatIsNewToWhoWantsThat) {
  Fixture fixture(agent);
  int written = 0;
  const auto grow = [&] {
    fixture.channel.publish_growth({"1", [&] { return std::to_string(++written); }, 1});
  };
  const auto follow = [&](uint64_t connection, const StreamCursor& cursor) {
    auto outbox = std::make_shared<Outbox>();
    fixture.channel.subscribe(connection, outbox, cursor);
    return outbox;
  };
  const auto keeps = follow(1, {.brief = true});
  grow();
  EXPECT_EQ(written, 0) << "for nobody";
  const auto other = follow(2, {1u});
  grow();
  const auto returns = follow(3, {.position = 1u, .brief = true});
  const std::string second = R"({"op":"ev","channel":"c","seq":2,"data":1})";
  const std::string third = R"({"op":"ev","channel":"c","seq":3,"data":1})";
  EXPECT_THAT(sent(*keeps), ElementsAre(HasSubstr("now"), second, third));
  EXPECT_THAT(sent(*returns), ElementsAre(second, third));
  EXPECT_THAT(sent(*other), ElementsAre(second, R"({"op":"ev","channel":"c","seq":3,"data":2})"));
}

TEST(StreamChannel, HoldsNobodyUpWithOldNewsWhoWantsItBrief) {
  ChannelKind kind = terminal;
  kind.largest_backlog = 1000;
  Fixture fixture(kind);
  const auto brief = std::make_shared<Outbox>(), other = std::make_shared<Outbox>();
  fixture.channel.subscribe(1, brief, {.brief = true});
  fixture.channel.subscribe(2, other, {});
  for (uint64_t offset = 1; offset <= 5; ++offset)
    fixture.channel.publish('"' + std::string(300, 'x') + '"', offset);
  EXPECT_EQ(sent(*other).size(), 6);
  const auto frames = sent(*brief);
  ASSERT_EQ(frames.size(), 3);
  EXPECT_THAT(frames.back(), HasSubstr(R"("seq":4,)"));

  const auto back = std::make_shared<Outbox>();
  EXPECT_EQ(fixture.channel.subscribe(3, back, {.position = 1u, .brief = true}),
            Subscription::cursor_too_old);
  EXPECT_EQ(fixture.channel.subscribe(3, back, {.position = 3u, .brief = true}), Subscription::made);
  EXPECT_EQ(fixture.channel.subscribe(4, back, {1u}), Subscription::made);
}

TEST(StreamChannel, TellsAllEventsOfALoginToEveryone) {
  Fixture fixture(login);
  for (const char* payload : {"1", "2"}) fixture.channel.publish(payload);
  for (const StreamCursor& cursor : {StreamCursor{}, StreamCursor{2u}}) {
    const auto outbox = std::make_shared<Outbox>();
    fixture.channel.subscribe(cursor.given(), outbox, cursor);
    EXPECT_EQ(sent(*outbox).size(), 2);
  }
}

}  // namespace
}  // namespace corvid::server
