/*
 * Feeds events as JSON to OngoingEvents and checks that each stays listed only until the message
 * that stores its outcome has ended.
 */
#include "core/agent/ongoing_events.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

// Whoever comes then has read it in the conversation, and would see it twice.
TEST(OngoingEvents, ForgetWhatIsStored) {
  OngoingEvents events;
  const auto take = [&](std::string_view event) {
    events.take(std::make_shared<const SessionEvent>(SharedJson(parse_json(event).value())));
    return events.list().size();
  };
  EXPECT_EQ(take(R"({"type":"message_start","message":{"role":"assistant"}})"), 1u);
  EXPECT_EQ(take(R"({"type":"message_end","message":{"role":"assistant"}})"), 0u);
  for (const char* id : {"a", "b"}) {
    take(fmt::format(R"({{"type":"tool_execution_start","toolCallId":"{}"}})", id));
    take(fmt::format(R"({{"type":"tool_execution_end","toolCallId":"{}"}})", id));
  }
  // Start and end of a call share one entry. It outlives the end of the tool run, since only the
  // toolResult message stores the result.
  EXPECT_EQ(events.list().size(), 2u);
  EXPECT_EQ(take(R"({"type":"message_end","message":{"role":"toolResult","toolCallId":"a"}})"), 1u);
  EXPECT_EQ(events.list()[0].at("toolCallId"), "b");
}

}  // namespace
}  // namespace corvid
