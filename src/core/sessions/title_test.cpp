/*
 * Checks both ends of naming a session without asking a model: how replies are cleaned, and what
 * transcript is made from entries. Replies run through a table of pairs. Transcripts are compared
 * whole when short, and by size, beginning, gap and end when long.
 */
#include "core/sessions/title.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace corvid {
namespace {

TEST(SessionTitle, IsFreedOfWhatModelsPutAroundIt) {
  // A null title means that the reply must be refused.
  const struct {
    const char *reply, *title;
  } cases[] = {
      {" Fix  login\tbug. ", "Fix login bug"},
      {"```text\nFix login bug\n```", "Fix login bug"},
      {"```json {\"title\": \" Fix it \"}```", "Fix it"},
      {"{\"title\": \"Fix\"", "{\"title\": \"Fix\""},
      {"Title: \"Fix login bug.\"", "Fix login bug"},
      {"Session Title - 'Fix'\r\nBecause", "Fix"},
      {"标题：「修复登录」。", "「修复登录」"},
      {"标题：「修复登录」", "修复登录"},
      {"Why?!..", "Why?"},
      {"<think>\nThey want a title.\n</think>\n\nFix it", "Fix it"},
      {"<think>\nThey want", nullptr},
      {"\"\"", nullptr},
      {"…", nullptr},
      {"", nullptr},
  };
  for (const auto& [reply, title] : cases) {
    const auto cleaned = clean_session_title(reply);
    // A failure is compared as "none", so one line serves both outcomes.
    EXPECT_EQ(cleaned.value_or("none"), title ? title : "none") << reply;
  }
  EXPECT_EQ(clean_session_title(std::string(120, 'a')).value(), std::string(80, 'a'));
}

TEST(SessionTitle, IsMadeFromAShortTranscript) {
  // The session entry and the tool's output give no line, and the message "a" disappears through
  // the edit that follows it. The two images are counted behind the text, though one stands before
  // it.
  const Json entries = parse_json(R"([
      {"type": "session"}, {"summary": " Before "},
      {"message": {"role": "user", "content": [{"type": "image"}, {"type": "text", "text": "Look"}, {"type": "image"}]}},
      {"message": {"role": "toolResult", "content": "output"}},
      {"id": "a", "message": {"role": "user", "content": "my password"}},
      {"type": "context_edit", "targetId": "a", "replacement": null},
      {"message": {"role": "bashExecution", "command": "ls"}},
      {"message": {"role": "assistant", "content": "Done"}}])")
                           .value();
  EXPECT_EQ(build_title_transcript(entries.get_array()),
            "[Earlier summary] Before\n\nUser: Look\n[image] ×2\n\nUser: Ran `ls`\n\nAssistant: Done");

  JsonArray long_talk;
  // Cut to 300 characters each, and 600 for the last, these answers still come to over 12,000, so
  // the middle has to go.
  for (int i = 0; i < 40; ++i) {
    const std::string text = std::to_string(i) + std::string(900, 'x');
    long_talk.push_back(JsonObject{{"message", {{"role", "assistant"}, {"content", text}}}});
  }
  const std::string transcript = build_title_transcript(long_talk);
  EXPECT_LE(count_chars(transcript), 6000);
  EXPECT_THAT(transcript, testing::StartsWith("Assistant: 0xx"));
  // The line before the gap is a shortened answer, and a whole line follows it.
  EXPECT_THAT(transcript, testing::HasSubstr("x…\n\n[…]\n\nAssistant: "));
  // The digits of "39" and 598 letters make up the 600 characters of the last answer.
  EXPECT_THAT(transcript, testing::EndsWith("\n\nAssistant: 39" + std::string(598, 'x') + "…"));
}

}  // namespace
}  // namespace corvid
