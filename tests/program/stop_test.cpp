// The program ends in time, and well, whatever its clients are doing.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fuse.h>
#include <sys/mount.h>

#include "base/queue.h"
#include "base/task.h"
#include "http/raw_client.h"
#include "os/descriptor.h"
#include "os/file.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

/// A disk that says it is there, and then answers nothing, like a network disk whose server has gone.
class SilentDisk {
 public:
  explicit SilentDisk(std::string path) : path_(std::move(path)) {
    const std::string options =
        fmt::format("fd={},rootmode=40000,user_id={},group_id={}", requests_.get(), getuid(), getgid());
    create_folder(path_).value();
    mounted_ = mount("silent", path_.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) == 0;
    if (mounted_) answers_.start("silent disk", [this] { answer(); });
  }
  ~SilentDisk() {
    if (mounted_) umount2(path_.c_str(), MNT_FORCE | MNT_DETACH);
  }

  bool mounted() const { return mounted_; }
  /// Until somebody waits for it.
  void wait_for_question() const { asked_.wait(); }

 private:
  void answer() {
    alignas(fuse_in_header) char request[FUSE_MIN_READ_BUFFER];
    while (TEMP_FAILURE_RETRY(read(requests_.get(), request, sizeof request)) > 0) {
      const auto* about = reinterpret_cast<const fuse_in_header*>(request);
      if (about->opcode != FUSE_INIT) {
        asked_.set(true);
        continue;
      }
      struct {
        fuse_out_header header;
        fuse_init_out init;
      } reply{.header = {.len = sizeof reply, .error = 0, .unique = about->unique}, .init = {}};
      reply.init.major = FUSE_KERNEL_VERSION;
      reply.init.minor = FUSE_KERNEL_MINOR_VERSION;
      reply.init.max_write = 4096;
      write_all(requests_, {reinterpret_cast<const char*>(&reply), sizeof reply}).value();
    }
  }

  const std::string path_;
  const Descriptor requests_{open("/dev/fuse", O_RDWR | O_CLOEXEC)};
  const OneShot<bool> asked_;
  bool mounted_ = false;
  TaskGroup answers_;
};

TEST(Stop, DoesNotWaitForAClientThatIsStillSending) {
  Program program;
  const std::string url = program.url();
  http::RawClient client(std::stoi(url.substr(url.rfind(':') + 1)));
  // Once the server asks for the body, its request is under way.
  client.send("POST /api/sessions/fork HTTP/1.1\r\nContent-Length: 9\r\nExpect: 100-continue\r\n\r\n");
  client.read_until("100 Continue\r\n\r\n");
  EXPECT_EQ(program.end(SIGINT), 0) << program.output();
}

// Whoever waits for such a disk can't be ended, not even by the system.
TEST(Stop, DoesNotWaitForADiskThatAnswersNoMore) {
  Program program;
  const SilentDisk disk(program.home() + "/disk");
  if (!disk.mounted()) GTEST_SKIP() << "Only root may mount such a disk.";
  program.post("/api/cwd/validate", {{"cwd", program.home()}});
  const std::string url = program.url();
  http::RawClient client(std::stoi(url.substr(url.rfind(':') + 1)));
  client.send(fmt::format("GET /api/files{}/disk/file?type=read HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n",
                          program.home()));
  disk.wait_for_question();
  EXPECT_EQ(program.end(SIGINT), 0) << program.output();
}

TEST(Stop, SaysGoodbyeToPagesAndIsGone) {
  Program program;
  auto page = std::make_unique<StreamClient>(program);
  page->next("ready");
  TaskGroup browser;
  browser.start("page", [&] {
    EXPECT_EQ(write_json(page->next()), R"({"op":"bye","reason":"shutdown"})");
    EXPECT_TRUE(page->next().is_null());
    page.reset();
  });
  EXPECT_EQ(program.end(), 0);
  EXPECT_THAT(program.output(), testing::Not(testing::HasSubstr("timed out")));
}

}  // namespace
}  // namespace corvid::test
