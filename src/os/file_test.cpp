/*
 * Checks reading, writing and appending on a real file system: what a write preserves, what is
 * refused, and what remains after a failed write or a kill. Each test works in a temporary folder
 * of its own, and direct system calls set up or inspect what the tested functions don't offer,
 * such as modes, owners and second names. Parts that need root or extended attributes are skipped
 * where these are missing.
 */
#include "os/file.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "os/full_disk.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

mode_t mode_of(const std::string& path) {
  struct stat info{};
  EXPECT_EQ(::lstat(path.c_str(), &info), 0);
  // The mask drops the file type, which st_mode holds as well.
  return info.st_mode & 07777;
}

std::vector<std::string> names_in(const std::string& folder) {
  std::vector<std::string> names;
  // Kept in a variable, because a temporary result in the loop's head could end before the loop
  // does.
  const auto entries = list_folder(folder).value();
  for (const auto& entry : entries) names.push_back(entry.name);
  return names;
}

TEST(File, WritingKeepsLinksAndPermissions) {
  const TemporaryFolder folder;
  const std::string link = folder / "link", target = folder / "made/target";
  folder.link("made/target", "link");
  ASSERT_TRUE(write_file(link, "new", secret_mode));
  EXPECT_EQ(mode_of(target), 0600u);
  // A new file can't get this mode from usual_mode, which has no execute bits, so finding it later
  // shows that it was kept.
  ASSERT_EQ(::chmod(target.c_str(), 0751), 0);
  ASSERT_TRUE(write_file(link, "replaced"));
  EXPECT_EQ(mode_of(target), 0751u);
  EXPECT_EQ(read_file(target), "replaced");
  EXPECT_EQ(link_info(link)->kind, FileKind::link);
  EXPECT_THAT(names_in(folder / "made"), testing::ElementsAre("target"));
}

TEST(File, WritingKeepsOtherNamesAndAttributes) {
  const TemporaryFolder folder;
  const std::string path = folder / "a", other = folder / "b";
  ASSERT_TRUE(write_file(path, "old"));
  if (::setxattr(path.c_str(), "user.origin", "x", 1, 0) == 0) {  // not every file system has them
    ASSERT_TRUE(write_file(path, "new"));
    char value = 0;
    EXPECT_EQ(::getxattr(path.c_str(), "user.origin", &value, 1), 1);
  }
  ASSERT_EQ(::link(path.c_str(), other.c_str()), 0);
  // With a second name the file must be overwritten in place; a new file under `a` would leave `b`
  // with the old content.
  ASSERT_TRUE(write_file(path, "for both"));
  EXPECT_EQ(read_file(other), "for both");
  {
    const FullDisk full(10);
    EXPECT_FALSE(write_file(path, "too long for the disk"));
  }
  EXPECT_EQ(read_file(other), "for both");
  // Shorter than the 8 bytes before: without cutting off the rest, the file would read "shortoth".
  ASSERT_TRUE(write_file(path, "short"));
  EXPECT_EQ(read_file(other), "short");
}

TEST(File, WritingLeavesTheFilesOfOthersTheirs) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make such files";
  const TemporaryFolder folder;
  const std::string path = folder / "a";
  ASSERT_TRUE(write_file(path, "old"));
  ASSERT_EQ(::chown(path.c_str(), 1234, 1234) | ::chmod(path.c_str(), 0666), 0);
  ASSERT_EQ(::chmod(folder.path().c_str(), 0777), 0);
  // Only the effective user changes. -1 keeps the real and the saved one, and with them the way
  // back to root.
  const auto become = [](uid_t user) { return ::syscall(SYS_setresuid, -1, user, -1); };  // this thread alone
  ASSERT_EQ(become(1000), 0);
  // Only kept here and checked later, since an assertion that failed now would leave the thread
  // running as user 1000.
  const auto written = write_file(path, "new");
  ASSERT_EQ(become(0), 0);
  struct stat info;
  ASSERT_EQ(::stat(path.c_str(), &info), 0);
  EXPECT_TRUE(written);
  // User 1000 may make files in this folder, but they would be its own. The old owner shows that
  // the file itself was overwritten.
  EXPECT_EQ(info.st_uid, 1234u);
  EXPECT_EQ(read_file(path), "new");
}

TEST(File, RefusesWhatIsNoRegularFile) {
  const TemporaryFolder folder;
  const std::string pipe = folder / "pipe", loop = folder / "loop";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  folder.link("loop", "loop");
  // The last path has a null byte inside. Passed on as a C string it would end there and name `a`,
  // which the list of names at the end would reveal.
  for (const auto& path : {pipe, loop, folder.path(), std::string(folder / "a") + '\0' + "b"}) {
    EXPECT_FALSE(read_file(path)) << path;
    EXPECT_FALSE(write_file(path, "x")) << path;
  }
  EXPECT_EQ(read_file(folder.path()).error().kind, ErrorKind::is_directory);
  EXPECT_EQ(read_file(folder / "missing").error(),
            (Error{"No such file or directory", ErrorKind::not_found}));
  EXPECT_THAT(names_in(folder.path()), testing::UnorderedElementsAre("pipe", "loop"));
}

TEST(File, ReadsUpToTheLimit) {
  const TemporaryFolder folder;
  const std::string content(100'000, 'x');
  ASSERT_TRUE(write_file(folder / "file", content));
  EXPECT_EQ(read_file(folder / "file", content.size()), content);
  EXPECT_EQ(read_file(folder / "file", content.size() - 1).error().kind, ErrorKind::too_large);
  // Files that don't tell their size
  EXPECT_THAT(read_file("/proc/self/status").value(), testing::HasSubstr("VmSize"));
  // The system reports size 0 for this file, so the limit must apply to the bytes actually read.
  EXPECT_EQ(read_file("/proc/self/status", 10).error().kind, ErrorKind::too_large);
}

TEST(File, AppendsWholeLinesOrNothing) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  EXPECT_EQ(open_file_to_append(path).error().kind, ErrorKind::not_found);
  ASSERT_TRUE(write_file(path, "one\ncut o"));
  {
    // The file has 9 bytes and would grow to 20: a line end for the cut line, then 4 and 6 bytes.
    // 15 lies between, so the write can begin but not finish.
    const FullDisk disk(15);
    EXPECT_FALSE(append_lines(open_file_to_append(path).value(), "two\nthree\n"));
  }
  EXPECT_EQ(read_file(path), "one\ncut o");
  ASSERT_TRUE(append_lines(open_file_to_append(path).value(), "two\nthree\n"));
  ASSERT_TRUE(append_lines(open_file_to_append(path).value(), "four\n"));
  EXPECT_EQ(read_file(path), "one\ncut o\ntwo\nthree\nfour\n");
}

TEST(File, AKilledWriterLeavesOldOrNewContent) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  const size_t size = 1 << 20;
  ASSERT_TRUE(write_file(path, std::string(size, 'a')));
  const auto read_whole = [&] {
    const std::string content = read_file(path).value();
    EXPECT_EQ(content.size(), size);
    // One letter throughout means that no two writes are mixed.
    EXPECT_EQ(content.find_first_not_of(content[0]), std::string::npos);
    return content[0];
  };
  for (int round = 0; round < 10; ++round) {
    const pid_t writer = ::fork();
    if (writer == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);
      for (char letter = 'a';; letter = letter == 'z' ? 'a' : letter + 1)
        if (!write_file(path, std::string(size, letter))) ::_exit(1);
    }
    // A changed letter shows that the writer is at work, so the kill falls somewhere in its
    // endless series of writes.
    for (const char first = read_whole(); read_whole() == first;) {
    }
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);
    read_whole();
  }
}

}  // namespace
}  // namespace corvid
