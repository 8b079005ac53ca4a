/*
 * Checks that copies of a SharedText keep their text while another object appends, first on one
 * thread, then with a writer task that hands snapshots to a reader through a queue.
 */
#include "base/shared_text.h"

#include <gmock/gmock.h>

#include "base/queue.h"
#include "base/task.h"

namespace corvid {
namespace {

TEST(SharedText, CopiesKeepWhatTheyHeldWhoeverAppends) {
  SharedText text = "one";
  text += " two";
  SharedText copy = text;
  text += " three";
  copy += " 3";
  SharedText again = text;
  again += std::string(100, '.');
  EXPECT_EQ(text, "one two three");
  EXPECT_EQ(copy, "one two 3");
  EXPECT_EQ(again.size(), 113u);
  // The piece lies in the text's own buffer: append has to copy it before it lets the old buffer
  // go.
  text += text;
  EXPECT_EQ(text, "one two threeone two three");
}

TEST(SharedText, SnapshotsAreReadWhileTheWriterAppends) {
  constexpr int pieces = 20'000;
  Queue<SharedText> snapshots(16);
  TaskGroup group;
  (void)group.start("write", [&] {
    SharedText text;
    for (int i = 0; i < pieces; ++i) {
      text += std::string(3, static_cast<char>('a' + i % 26));
      snapshots.push(text);
    }
  });
  size_t copied = 0;
  const char* last = nullptr;
  for (int i = 0; i < pieces; ++i) {
    const SharedText text = *snapshots.pop();
    ASSERT_EQ(text.size(), 3u * (i + 1));
    ASSERT_EQ(text.view().back(), 'a' + i % 26);
    ASSERT_EQ(text.view().front(), 'a');
    // A new address means that growing moved the text, so its size bounds what was copied then.
    if (text.view().data() != last) copied += text.size();
    last = text.view().data();
  }
  // All the copying that growing took, however many snapshots there were.
  EXPECT_LT(copied, 2u * 3 * pieces);
}

}  // namespace
}  // namespace corvid
