// Disks that answer no more cost only what lies on them.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fuse.h>
#include <sys/mount.h>

#include "base/queue.h"
#include "base/task.h"
#include "http/raw_client.h"
#include "os/descriptor.h"
#include "os/file.h"
#include "os/path.h"
#include "program/workshop.h"
#include "support/program.h"

namespace corvid::test {
namespace {

/// A disk that says it is there, and then answers nothing, like a network disk whose server has gone.
class SilentDisk {
 public:
  // The descriptor is opened before this body runs, because its number goes into the options of
  // the mount. Without the right to mount, the object still exists, but starts no thread and says
  // that it isn't mounted.
  explicit SilentDisk(std::string path) : path_(std::move(path)) {
    const std::string options =
        fmt::format("fd={},rootmode=40000,user_id={},group_id={}", requests_.get(), getuid(), getgid());
    create_folder(path_).value();
    mounted_ = mount("silent", path_.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) == 0;
    if (mounted_) (void)answers_.start("silent disk", [this] { answer(); });
  }
  // Forcing the unmount breaks the connection, which fails the requests still waiting and makes
  // the thread's read return an error. The thread can then end, and the task group, destroyed
  // after this body, has something to wait for that does finish.
  ~SilentDisk() {
    if (mounted_) umount2(path_.c_str(), MNT_FORCE | MNT_DETACH);
  }

  bool mounted() const { return mounted_; }
  /// Until somebody waits for it.
  void wait_for_question() const { asked_.wait(); }

 private:
  void answer() {
    // Aligned because the header is read in place. The kernel refuses reads into a buffer smaller
    // than this minimum.
    alignas(fuse_in_header) char request[FUSE_MIN_READ_BUFFER];
    while (TEMP_FAILURE_RETRY(read(requests_.get(), request, sizeof request)) > 0) {
      const auto* about = reinterpret_cast<const fuse_in_header*>(request);
      // The kernel holds back other requests until the first greeting is answered, so that one
      // gets a reply. Whatever comes later is noted and left without one, and whoever asked keeps
      // waiting.
      if (about->opcode != FUSE_INIT) {
        asked_.set(true);
        continue;
      }
      struct {
        // The kernel matches a reply to its request by the unique number, and takes it only if the
        // length given is exactly what is written, header included.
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
  // Declared after the descriptor, so the thread that reads from it has ended before it is closed.
  TaskGroup answers_;
};

class SilentDiskTest : public testing::Test {
 protected:
  void SetUp() override {
    // Skipping here keeps the body of the test from running at all.
    if (!disk.mounted()) GTEST_SKIP() << "Only root may mount such a disk.";
    program.post("/api/cwd/validate", {{"cwd", program.home()}});
  }
  // The home is an absolute path and brings its own slash, so "/disk/file" and "read" become
  // "/api/files", the home, and "/disk/file?type=read".
  std::string request(std::string_view path, std::string_view type) const {
    return fmt::format("/api/files{}{}?type={}", program.home(), path, type);
  }

  Program program;
  // Lies in the program's home, so the program must exist first. It is also unmounted first, which
  // frees whatever in the program still waits for it.
  const SilentDisk disk{program.home() + "/disk"};
};

TEST_F(SilentDiskTest, HoldsUpNobodyWhoLooksElsewhere) {
  write_file(program.home() + "/here.txt", "").value();
  // The folder listed here contains the silent disk itself, so a listing that waited for each
  // entry would be held up.
  const Answer listing = program.get(request("", "list"));
  EXPECT_THAT(listing.body, testing::HasSubstr("here.txt"));
  EXPECT_EQ(program.get("/api/file-index?cwd=" + program.home()).json().at("files"),
            Json(JsonArray{"here.txt"}));
  // A question about the disk itself does get an answer, though a failure: the time runs out
  // instead of the request.
  EXPECT_EQ(program.get(request("/disk/file", "read")).status, 504);
}

// In each request some path lies on the silent disk, be it the target, the project or the source.
// Moving a file is the mixed case, with the source on a disk that works.
TEST_F(SilentDiskTest, TellsWhoeverChangesSomethingThere) {
  const std::string here = program.home(), there = here + "/disk/project";
  const std::pair<std::string, Json> changes[] = {
      {request("/disk/file", "edit"), {{"text", ""}, {"base", ""}}},
      {request("/file", "move"), {{"destination", there}}},
      {"/api/cwd/browse", {{"path", there}, {"name", "new"}}},
      {"/api/mcp",
       {{"action", "add"}, {"scope", "project"}, {"cwd", there}, {"name", "a"}, {"command", "a"}}},
      {"/api/plugins", {{"action", "install"}, {"scope", "global"}, {"source", there}}},
      {"/api/skills/install", {{"package", there}, {"scope", "global"}}},
      {"/api/worktrees", {{"cwd", there}, {"branch", "new"}}},
  };
  for (const auto& [path, body] : changes) EXPECT_EQ(program.post(path, body).status, 504) << path;
  // Here the project can be reached and just the path within it can't.
  EXPECT_EQ(program.get(fmt::format("/api/git/diff?cwd={}&path={}", here, there)).status, 504);
}

// Its project can't be worked on, but what was said there is kept elsewhere.
TEST_F(SilentDiskTest, KeepsNoConversationFromBeingRead) {
  const std::string project = program.home() + "/disk", id = "11111111-1111-4111-8111-111111111111";
  // The conversation lies in the agent folder, on a disk that answers, while its "cwd" names the
  // silent one. Double braces are single ones once formatted.
  write_file(fmt::format("{}/sessions/project/2026_{}.jsonl", program.agent_directory(), id),
             fmt::format(R"({{"type":"session","version":3,"timestamp":"","id":"{}","cwd":"{}"}})"
                         "\n"
                         R"({{"type":"message","id":"1","message":{{"role":"user","content":"Hello"}}}})"
                         "\n",
                         id, project))
      .value();
  EXPECT_THAT(program.get("/api/sessions/" + id).body, testing::HasSubstr("Hello"));
  EXPECT_EQ(program.get("/api/git/status?cwd=" + project).status, 504);
  // Going on needs the project, so the prompt is refused with a reason that people can read.
  EXPECT_THAT(program.post("/api/agent/" + id, {{"type", "prompt"}, {"message", "Go on"}}).body,
              testing::HasSubstr("The disk doesn't answer"));
}

// People share skills and packages over such disks.
TEST_F(SilentDiskTest, CostsAgentsNoMoreThanTheSkillsOnIt) {
  const Workshop workshop;
  // Making a link doesn't look at its target, so this is not held up by the disk. The parent
  // folder has to exist first, though.
  const auto link = [&](const std::string& place) {
    create_folders(parent_path(place)).value();
    ASSERT_EQ(symlink((program.home() + "/disk/skills").c_str(), place.c_str()), 0);
  };
  const std::string agent = program.agent_directory();
  link(agent + "/skills/shared");
  // Here the whole skills folder is a link, while above it is one entry beside a skill that can be
  // read.
  link(program.home() + "/.agents/skills");
  write_file(agent + "/skills/here/SKILL.md", "---\ndescription: Still here\n---\n").value();
  // The program under test isn't the workshop's, so it needs the workshop's list of models to find
  // the scripted one.
  write_file(agent + "/models.json", read_file(workshop.folder / "agent/models.json").value()).value();
  const Json places{program.home() + "/disk/more"};
  // Settings lead to the disk as well, for skills and for packages, so links aren't the sole way
  // there.
  write_file(agent + "/settings.json", write_json({{"skills", places}, {"packages", places}})).value();

  const std::string project = program.home() + "/project";
  create_folders(project).value();
  EXPECT_THAT(program.get("/api/skills?cwd=" + project).body, testing::HasSubstr("Still here"));
  EXPECT_EQ(program.get("/api/plugins?cwd=" + project).status, 200);
  workshop.script.add(ModelReply{{Say{"Hello"}}});
  const Answer started = program.post("/api/agent/new", {{"cwd", project},
                                                         {"type", "prompt"},
                                                         {"message", "Hi"},
                                                         {"backend", "quick"},
                                                         {"provider", "scripted"},
                                                         {"modelId", "a-model"}});
  ASSERT_EQ(started.status, 200) << started.body;
  // Starting isn't enough: the description of the skill that can be read must have reached the
  // model.
  EXPECT_THAT(workshop.model.request(0)->body, testing::HasSubstr("Still here"));
}

// Whoever waits for it can't be ended, not even by the system.
TEST_F(SilentDiskTest, HoldsUpNoEnd) {
  const std::string url = program.url();
  http::RawClient client(std::stoi(url.substr(url.rfind(':') + 1)));
  // Sent without reading a reply, since none may come before the program is told to end.
  client.send(fmt::format("GET {} HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n", request("/disk/file", "read")));
  // Without this wait the signal could arrive before anything in the program is stuck on the disk,
  // and the test would prove nothing.
  disk.wait_for_question();
  EXPECT_EQ(program.end(SIGINT), 0) << program.output();
}

}  // namespace
}  // namespace corvid::test
