// What has changed in a large repository.
#include <fstream>

#include "bench/measurement.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

/// 50,000 files, 300 of them changed and 100 new.
class LargeRepository {
 public:
  LargeRepository() {
    // The folders come first, because a file stream doesn't create them and write() wouldn't
    // report the failure.
    for (int folder = 0; folder < 500; folder++) create_folder(fmt::format("{}/{}", path(), folder)).value();
    for (int i = 0; i < 50'000; i++) write(i, "one\ntwo\nthree\n");
    git({"init", "-q"});
    git({"add", "-A"});
    // The name and address are given here so that the commit also works where git has no user
    // configured.
    git({"-c", "user.name=a", "-c", "user.email=a@b", "commit", "-q", "-m", "first"});
    // The numbers go from 0 to 44,850 in steps of 150, so these are 300 different files that are
    // already committed. The new text has 17 bytes instead of 14, so the size alone shows the
    // change.
    for (int i = 0; i < 300; i++) write(i * 150, "one\n2\nthree\nfour\n");
    // Numbers from 50,000 on are unused so far, which makes these files untracked. They go to
    // folders 0 to 99, one each.
    for (int i = 0; i < 100; i++) write(50'000 + i, "new\n");
    // As after any work with git: it needn't read files whose times it knows.
    git({"status"});
  }
  const std::string& path() const { return folder_.path(); }
  void git(std::vector<std::string> arguments) const {
    // -C has to stand before git's subcommand, hence the insertion at the front.
    arguments.insert(arguments.begin(), {"-C", path()});
    output_of("git", arguments);
  }

 private:
  void write(int number, const char* text) const {
    // Spreads the files evenly, 100 to a folder: number 501 becomes 1/501.
    std::ofstream(fmt::format("{}/{}/{}", path(), number % 500, number)) << text;
  }

  const TemporaryFolder folder_;
};

// `more` goes to the end of the query as it is, so it's either empty or starts with "&". The
// peer's command is the same in both cases, so counting lines has to fit into the wider factor of
// its aim.
Figures measure_status(const char* more) {
  const LargeRepository repository;
  const test::Program program;
  program.post("/api/cwd/validate", {{"cwd", repository.path()}});
  const std::string question = "/api/git/status?cwd=" + repository.path() + more;
  const auto ask = [&] {
    const Stopwatch watch;
    const test::Answer answer = program.get(question);
    if (answer.status != 200) throw std::runtime_error("no status: " + answer.body);
    return watch.milliseconds();
  };
  const auto ask_git = [&] {
    const Stopwatch watch;
    // Lists untracked files one by one, not just their folders.
    repository.git({"status", "--porcelain=v2", "--untracked-files=all", "-z"});
    return watch.milliseconds();
  };
  return {.ours = median(21, ask), .peer = median(21, ask_git)};
}

const Registration status({
    .name = "git-status",
    .work = "the changes in a repository of 50,000 files",
    .unit = "ms",
    .peer = "git status",
    .aim = {Aim::Kind::at_most_times_peer, 1},
    .measure = [] { return measure_status(""); },
});

const Registration status_with_lines({
    .name = "git-status-lines",
    .work = "the same with the number of lines",
    .unit = "ms",
    .peer = "git status",
    .aim = {Aim::Kind::at_most_times_peer, 1.3},
    .measure = [] { return measure_status("&stats=1"); },
});

}  // namespace
}  // namespace corvid::bench
