/*
 * Checks the length measure against several alphabets, and estimate_prompt_tokens against
 * conversations in which a reply's usage can or can't be relied on.
 */
#include "ai/context_size.h"

#include <gtest/gtest.h>

#include "ai/providers/output_room.h"

namespace corvid {
namespace {

TEST(ContextSize, ATextIsAsLongInEveryAlphabet) {
  // "привет, мир" has 20 bytes, of which 9 continue a letter, so 11 remain. "你好" keeps its 6
  // bytes, as it lies above U+2000.
  const std::pair<std::string_view, uint64_t> cases[] = {
      {"hello, world", 12}, {"привет, мир", 11}, {"สวัสดี", 6}, {"Tiếng Việt", 10}, {"你好", 6}, {"😀", 4}};
  for (const auto& [text, length] : cases) {
    EXPECT_EQ(length_for_model(text), length) << text;
    std::string long_text;
    // Long enough to fill several blocks, whose borders can split a character: with the 14 bytes
    // of "Tiếng Việt", the border at byte 480 falls inside ế.
    for (int i = 0; i < 100; ++i) long_text += text;
    EXPECT_EQ(length_for_model(long_text), 100 * length) << text;
  }
  EXPECT_EQ(length_for_model("\xE0\xE0"), 0u);
}

TEST(ContextSize, WhatAServiceHasCountedIsntEstimated) {
  const auto said = [](int64_t timestamp) {
    return std::make_shared<const AgentMessage>(
        UserMessage{.content = SharedText(std::string(400, 'x')), .timestamp = timestamp});
  };
  const auto reply = [](Usage usage, StopReason end = StopReason::stop) {
    return std::make_shared<const AgentMessage>(
        AssistantMessage{.content = {TextContent{.text = std::string(40, 'x')}},
                         .usage = usage,
                         .stop_reason = end,
                         .timestamp = 5});
  };
  // The system prompt and each said() make 100 tokens, a reply 10. A usable count covers all up to
  // its reply, so 31 + 100 = 131, and a failed reply adds its 10. Where the count is refused, 100
  // + 100 + 10 = 210.
  const Usage counted{.input = 20, .output = 10, .cache_read = 1, .total_tokens = 31};
  const struct {
    const char* description;
    std::vector<SharedMessage> messages;
    uint64_t tokens;
  } cases[] = {
      {"nothing was counted", {said(1)}, 200},
      {"all but the newest was", {said(1), reply(counted), said(6)}, 131},
      {"a failed reply", {said(1), reply(counted), said(6), reply(counted, StopReason::error)}, 141},
      {"a service that forgets the prompt", {said(1), reply({.output = 9, .total_tokens = 9})}, 210},
      {"a service that counts nonsense",
       {said(1), reply({.input = int64_t{1} << 62, .output = int64_t{1} << 62, .total_tokens = -1})},
       210},
      {"a summary in place of what was counted", {said(5), reply(counted)}, 210},
  };
  for (const auto& [description, messages, tokens] : cases)
    EXPECT_EQ(estimate_prompt_tokens({.system_prompt = std::string(400, 'x'), .messages = messages}), tokens)
        << description;
}

}  // namespace
}  // namespace corvid
