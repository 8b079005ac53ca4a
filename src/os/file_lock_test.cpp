/*
 * Tests the lock folders with forked processes, threads and imitated locks of other programs. Such
 * a lock is a `.lock` folder made by hand with its time set as needed, since that time decides
 * both whether a lock is old and whether it is still the holder's own. Calls that must fail get a
 * time-out of at most 5 ms or a token that fires.
 */
#include "os/file_lock.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <barrier>

#include "base/task.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr FileLockOptions patient{.timeout = 10min};

// A lock as a program left it behind `age` ago.
void leave_lock(const std::string& path, std::chrono::seconds age) {
  ASSERT_TRUE(create_folders(path + ".lock"));
  // A negative age gives a time in the future.
  const timespec then{::time(nullptr) - age.count(), 0};
  const timespec times[] = {then, then};
  ASSERT_EQ(::utimensat(AT_FDCWD, (path + ".lock").c_str(), times, 0), 0);
}

TEST(FileLock, TwoProcessesLoseNoChange) {
  const TemporaryFolder folder;
  const std::string path = folder / "counter";
  ASSERT_TRUE(write_file(path, "0"));
  const auto count = [&] {
    for (int i = 0; i < 100; ++i) {
      const auto lock = acquire_file_lock(path, patient);
      if (!lock || !write_file(path, std::to_string(std::stoi(read_file(path).value()) + 1))) return 1;
    }
    return 0;
  };
  const pid_t other = ::fork();
  // The child must end here, or it would run the rest of the test as well.
  if (other == 0) ::_exit(count());
  EXPECT_EQ(count(), 0);
  int status = -1;
  ::waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(read_file(path), "200");
  EXPECT_FALSE(exists(path + ".lock"));
}

TEST(FileLock, OneOfSeveralTakesAnOldLockOver) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  for (int round = 0; round < 500; ++round) {
    leave_lock(path, 11s);
    std::barrier together(4);
    std::atomic<int> holders = 0;
    {
      TaskGroup group;
      for (int i = 0; i < 4; ++i)
        (void)group.start("waiter", [&] {
          together.arrive_and_wait();
          const auto lock = acquire_file_lock(path, {.timeout = 0ms});
          holders += lock.has_value();
          // The winner holds on until all four have tried. Otherwise a later one could rightly get
          // the freed lock, and `holders` would be 2.
          together.arrive_and_wait();
        });
    }
    ASSERT_EQ(holders, 1);
  }
}

TEST(FileLock, AHolderThatWasTakenOverLeavesTheNewLock) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  {
    const auto slow = acquire_file_lock(path).value();
    // The folder is there already, so only its time changes. The destructor of `slow` compares
    // that with the time it noted, and leaves the folder.
    leave_lock(path, 3s);  // another's, by its time
  }
  EXPECT_TRUE(exists(path + ".lock"));
}

TEST(FileLock, WaitsForAYoungLockUntilTheTimeOutOrTheToken) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  // Its age starts at -60'000 ms and passes the limit of 10'000 only after 70 seconds, long after
  // the waits below should end.
  leave_lock(path, -60s);  // one from the future isn't old
  EXPECT_EQ(
      acquire_file_lock(path, {.timeout = 5ms}).error(),
      (Error{path + " is locked by another process (nimbo is writing it); try again", ErrorKind::busy}));
  const CancelToken cancel;
  TaskGroup group;
  (void)group.start("cancel", [&] { cancel.cancel(); });
  EXPECT_EQ(acquire_file_lock(path, patient, cancel).error().kind, ErrorKind::cancelled);
}

TEST(FileLock, AThreadMayTakeItsLockAgain) {
  const TemporaryFolder folder;
  const std::string path = folder / "made/file", link = folder / "link";
  folder.link("made/file", "link");
  {
    const auto outer = acquire_file_lock(path).value();
    {
      // Of the two locks needed here the thread holds `made/file.lock` already, so `inner` makes
      // and removes only `link.lock`.
      const auto inner = acquire_file_lock(link).value();
    }
    EXPECT_TRUE(exists(path + ".lock"));
  }
  EXPECT_FALSE(exists(path + ".lock"));
}

TEST(FileLock, OfALinkWaitsForThoseWhoLockTheLinkOrItsFile) {
  const TemporaryFolder folder;
  const std::string path = folder / "made/file", link = folder / "link";
  folder.link("made/file", "link");
  for (const std::string& locked : {path, link}) {
    leave_lock(locked, 0s);
    // When only the file's lock is taken, the link's is made first and given back on failure.
    EXPECT_EQ(acquire_file_lock(link, {.timeout = 5ms}).error().kind, ErrorKind::busy) << locked;
    ASSERT_TRUE(remove_folder(locked + ".lock"));
    EXPECT_TRUE(acquire_file_lock(link, {.timeout = 5ms})) << locked;
  }
}

}  // namespace
}  // namespace corvid
