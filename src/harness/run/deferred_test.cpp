/*
 * Takes parked runs through the whole harness: a prompt parks on a deferred reply, a poll result
 * is laid ready, and resume_deferred fetches it. The cases cover a handle that is replaced,
 * messages that arrive during a fetch, a provider that delivers nothing, and a fetch for an older
 * run while a later one is parked.
 */
#include "harness/run/deferred.h"

#include "harness/harness_fixture.h"

namespace corvid {
namespace {

TEST(Deferred, ARunWaitsForItsReplyAndGoesOn) {
  HarnessFixture test;
  const auto handle = [](const char* id) { return DeferredHandle{.provider = "faux", .id = id}; };
  test.script({{.stop_reason = StopReason::deferred, .deferred = handle("one")}, say("done")});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::deferred);
  EXPECT_EQ(test.harness.resume_deferred("two").error().message, "no suspended operation matches 'two'");

  test.provider->add_deferred_poll(handle("two"));
  // The service answers with a new handle, so the run stays parked and its operation open. From
  // here on "one" is a replaced handle and no longer matches.
  EXPECT_EQ(test.harness.resume_deferred("one").value().end, RunEnd::deferred);
  EXPECT_NE(test.session->open_operation(), nullptr);
  EXPECT_EQ(test.harness.resume_deferred("one").error().message, "no suspended operation matches 'one'");

  test.provider->add_deferred_poll(call_tool("1"));
  bool sent = false;
  test.on_event = [&](const AgentEvent& event) {
    // Only the first message_end sends the aside; otherwise the announcement of the aside itself
    // would send another.
    if (event.type() != "message_end" || std::exchange(sent, true)) return;
    EXPECT_TRUE(test.harness.append_message(user("aside")));
  };
  EXPECT_EQ(test.harness.resume_deferred("two").value().end, RunEnd::completed);
  // The aside came while the operation was active, so it was queued and joins after the tool
  // result, before the next reply.
  EXPECT_EQ(test.conversation(), "hi !1 =1 aside done");
  EXPECT_EQ(test.session->open_operation(), nullptr);

  // It isn't fetched twice, or its tools would run again.
  test.provider->add_deferred_poll(call_tool("1"));
  // A poll result is ready, so the refusal comes from the lookup: the stored reply kept handle
  // "two" and marks it as fetched.
  EXPECT_EQ(test.harness.resume_deferred("two").error().message, "no suspended operation matches 'two'");
}

// While it is asked for a reply, someone says something; then it hangs up.
class BrokenService final : public ModelProvider, public DeferredPoller {
 public:
  explicit BrokenService(std::function<void()> meanwhile) : meanwhile_(std::move(meanwhile)) {}
  const std::string& name() const override { return name_; }
  const std::vector<Model>& models() const override { return models_; }
  AssistantEventStream stream(const Model&, const ProviderContext&, const StreamOptions& options) override {
    // Only one half of the pair is kept and nothing is written to the other, so the stream ends
    // without a final message.
    return new_assistant_event_stream(options.cancel).second;
  }
  DeferredPoller* deferred_poller() override { return this; }
  AssistantEventStream poll_deferred(const DeferredHandle&, const StreamOptions& options) override {
    // Runs inside the operation of resume_deferred, so a message sent from here is queued rather
    // than stored at once.
    meanwhile_();
    return new_assistant_event_stream(options.cancel).second;
  }

 private:
  // Must equal the provider named in the handle, by which the poll looks it up.
  const std::string name_ = "faux";
  const std::vector<Model> models_;
  const std::function<void()> meanwhile_;
};

TEST(Deferred, WhatIsSaidWhileItFailsIsKept) {
  HarnessFixture test;
  test.script(
      {{.stop_reason = StopReason::deferred, .deferred = DeferredHandle{"faux", "m", "faux", "one"}}});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::deferred);
  // The swap comes after the run has parked: the fetch reads the settings anew and so finds the
  // broken provider.
  ASSERT_TRUE(test.harness.change_settings([&](HarnessSettings& settings) {
    settings.providers = {
        std::make_shared<BrokenService>([&] { EXPECT_TRUE(test.harness.append_message(user("aside"))); })};
  }));
  EXPECT_FALSE(test.harness.resume_deferred("one"));
  // The failed fetch still drains the queue before it returns its error.
  EXPECT_EQ(test.conversation(), "hi aside");
}

TEST(Deferred, AnOlderReplyCanBeFetchedWhileALaterRunIsParked) {
  HarnessFixture test;
  const auto parked = [](const char* id) {
    return AssistantMessage{.stop_reason = StopReason::deferred,
                            .deferred = DeferredHandle{.provider = "faux", .id = id}};
  };
  test.script({parked("one"), parked("two"), say("done")});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::deferred);
  EXPECT_EQ(test.harness.prompt("more").value().end, RunEnd::deferred);
  test.provider->add_deferred_poll(call_tool("1"));
  // The open operation belongs to the later run and is newer than the entry for "one", so it is
  // closed before the fetched reply goes on.
  EXPECT_EQ(test.harness.resume_deferred("one").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi more !1 =1 done");
  EXPECT_EQ(test.session->open_operation(), nullptr);
}

}  // namespace
}  // namespace corvid
