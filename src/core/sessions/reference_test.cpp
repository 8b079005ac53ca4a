/*
 * Writes small session files into a temporary folder and checks the text made from them: who is
 * quoted, which messages are dropped and how the limits cut.
 */
#include "core/sessions/reference.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "harness/session/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

// Gives the members of a message without the braces around them. The text goes in unescaped, so it
// mustn't contain quotes or backslashes.
std::string say(std::string_view role, std::string_view text, std::string_view reason = "stop") {
  return fmt::format(R"("role":"{}","stopReason":"{}","content":[{{"type":"text","text":"{}"}}])", role,
                     reason, text);
}

SessionReference refer(const std::vector<std::string>& messages, const ReferenceLimits& limits = {}) {
  const TemporaryFolder folder;
  std::string lines;
  // Ids count from 1 and each entry names the one before as its parent, so all are on one branch.
  for (size_t i = 0; i < messages.size(); i++)
    lines += fmt::format(R"({{"type":"message","id":"{}","parentId":"{}","message":{{{}}}}})", i + 1, i,
                         messages[i]) +
             "\n";
  const auto path = create_session_file(folder.path(), {.cwd = "/work", .lines = lines});
  return build_session_reference(path.value(), limits).value();
}

TEST(SessionReferenceTest, TellsWhatWasSaid) {
  const auto whole = refer({say("user", " fix it "), say("assistant", "let me see", "tooluse"),
                            say("toolResult", "x"), say("assistant", "done")});
  EXPECT_EQ(whole.text, "User: fix it\n\nAssistant: done");
  EXPECT_EQ(whole.message_count, 2);
  EXPECT_EQ(refer({}).text, "");
}

TEST(SessionReferenceTest, LosesTheMiddleOfLongConversations) {
  std::vector<std::string> messages;
  for (int i = 0; i < 8; i++) messages.push_back(say("user", std::to_string(i)));
  // A quarter of 4 messages lets one turn stay at the start; the end takes the other three.
  const auto cut = refer(messages, {.messages = 4, .characters = 1000});
  EXPECT_EQ(cut.text, "User: 0\n\n… 4 messages omitted …\n\nUser: 5\n\nUser: 6\n\nUser: 7");
  EXPECT_EQ(cut.omitted_count, 4);

  const std::string lengthy(30'000, 'x');
  const auto last = refer(
      {say("user", "short"), say("assistant", "short"), say("user", lengthy), say("assistant", lengthy)});
  // The two long lines share 40,000 - 2 - 24 = 39,974 characters, 19,987 each; the 24 are the
  // marker and its separator.
  EXPECT_EQ(count_chars(last.text), 40'000);
  EXPECT_EQ(last.omitted_count, 2);
}

}  // namespace
}  // namespace corvid
