// Small services of the console's own: news of releases, and folders on the desktop.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/file.h"
#include "os/temporary_folder.h"
#include "support/model_server.h"
#include "support/program.h"

namespace corvid::test {
namespace {

using testing::HasSubstr;

// The feed answers by the number of the request: the first fails, the second breaks off in the
// middle, and from the third on the answer is whole. A fourth request would succeed too, so the
// replies alone can't show that news is kept. The count at the end does that.
TEST(ReleaseNews, AreKeptWhateverBecomesOfTheFeed) {
  std::atomic<int> asked = 0;
  const ModelServer feed([&](const RecordedRequest&) -> Reply {
    switch (asked++) {
      case 0:
        return {.status = 500};
      case 1:
        return {.steps = {R"({"tag_name": )", Silence{}}};
      default:
        return {.steps = {R"({"tag_name": "v99.0", "html_url": "http://page"})"}};
    }
  });
  const Program program({.environment = {{"CORVID_UPDATE_URL", feed.url("/latest")}}});
  EXPECT_EQ(program.get("/api/app-update").status, 502);
  {
    const CancelToken leaving;
    // The thread is declared after the token it uses, so it is joined at the end of the block,
    // before the token goes.
    const std::jthread page([&] { (void)http::send({.url = program.url("/api/app-update")}, leaving); });
    // Requests count from zero, so this is the one that falls silent. Waiting for its first bytes
    // makes sure that the page leaves in the middle of an answer.
    const auto request = feed.request(1);
    while (request->bytes_sent() == 0) ::usleep(1000);
    leaving.cancel();
    EXPECT_TRUE(request->hung_up());
  }
  for (int i = 0; i < 2; ++i)
    EXPECT_THAT(program.get("/api/app-update").body,
                HasSubstr(R"("latestVersion":"99.0","updateAvailable":true,"releaseUrl":"http://page"})"));
  // One failure, one broken off and one whole answer make three, so the second round of the loop
  // asked nothing.
  EXPECT_EQ(asked, 3);
  EXPECT_THAT(Program().get("/api/app-update").body, HasSubstr(R"("updateAvailable":false)"))
      << "without a feed";
}

TEST(Desktop, ShowsTheFolderOfAnEntryAndNeverOpensTheEntry) {
  const TemporaryFolder folder;
  write_file(folder / "project/run.sh", "").value();
  // Stands in for the desktop's own opener and writes down what it was given.
  write_file(folder / "bin/xdg-open", "#!/bin/sh\necho \"$@\" > " + (folder / "opened") + "\n").value();
  ::chmod((folder / "bin/xdg-open").c_str(), 0700);
  const std::string path = (folder / "bin") + ":" + std::string(::getenv("PATH"));
  const Program program({.environment = {{"PATH", path}, {"DISPLAY", ":0"}}});
  const auto show = [&](const Json& body) { return program.post("/api/open-in-explorer", body).body; };
  const Json entry{{"path", folder / "project/run.sh"}};
  EXPECT_EQ(show(entry), R"({"error":"access-denied"})");
  program.post("/api/cwd/validate", {{"cwd", folder / "project"}});
  EXPECT_EQ(show(entry), R"({"opened":true})");
  while (read_file(folder / "opened").value_or("").empty()) ::usleep(1000);
  // The shell creates the file before echo fills it, hence the wait for text above. The newline is
  // echo's.
  EXPECT_EQ(read_file(folder / "opened").value(), (folder / "project") + "\n");
  EXPECT_EQ(show({{"path", folder / "project/none"}}), R"({"error":"not-found"})");
}

}  // namespace
}  // namespace corvid::test
