#include "os/sole_instance.h"

#include <gmock/gmock.h>

#include "base/queue.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(SoleInstance, LaterStartsEndOrTakeTheFirstOnesPlace) {
  // Longer than a socket's address may be.
  const TemporaryFolder folder;
  const std::string path = folder / std::string(150, 'x');
  ASSERT_TRUE(create_folders(path));
  auto first = *SoleInstance::claim(path, "");
  ASSERT_TRUE(first);

  auto listener = std::make_unique<TaskGroup>();
  Queue<std::string> heard;
  (void)first->listen(*listener, [&](const LaterStart& later) {
    heard.push(later.message);
    if (later.message != "too late") later.accept();
  });
  EXPECT_EQ(*SoleInstance::claim(path, "token"), nullptr);
  EXPECT_EQ(*SoleInstance::claim(path, ""), nullptr);
  EXPECT_EQ(heard.pop(), "token");
  EXPECT_EQ(heard.pop(), "");

  std::unique_ptr<SoleInstance> next;
  TaskGroup later_start;
  (void)later_start.start("later start", [&] { next = *SoleInstance::claim(path, "too late"); });
  EXPECT_EQ(heard.pop(), "too late");
  listener.reset();
  EXPECT_EQ(later_start.running(), 1);
  first.reset();
  later_start.wait();
  EXPECT_TRUE(next);
}

}  // namespace
}  // namespace corvid
