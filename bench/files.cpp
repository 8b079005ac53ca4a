// Looking through a project's files, as the console does.
#include <filesystem>
#include <fstream>

#include "base/text.h"
#include "bench/measurement.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

/// The real program over a folder that it may show.
class Project {
 public:
  // With no folders, all files lie directly in the project, and the modulo by `folders` is never
  // reached.
  explicit Project(int files, int folders) {
    for (int i = 0; i < files; ++i) {
      // 4,000 is a multiple of 20, so a module keeps to one part: files 7 and 4,007 both go to
      // part_7/module_7. That's why the first `folders` files meet every folder once, and only
      // they need to create one.
      const std::string place = folders ? fmt::format("part_{}/module_{}", i % 20, i % folders) : "";
      if (i < folders) create_folders(folder_ / place).value();
      // The stream is a temporary: it creates an empty file and closes it at the end of the
      // statement.
      std::ofstream(join_path(folder_ / place, fmt::format("source_{}.cpp", i)));
    }
    program_.post("/api/cwd/validate", {{"cwd", folder_.path()}});
  }
  // Times the whole request, as a client sees it. An answer other than 200 throws, so that a quick
  // refusal can't pass for a good figure.
  double ask(const std::string& path) const {
    const Stopwatch watch;
    const test::Answer answer = program_.get(path);
    if (answer.status != 200) throw std::runtime_error(answer.body);
    return watch.milliseconds();
  }
  const std::string& folder() const { return folder_.path(); }

 private:
  // Declared before the program, so it exists first and is removed last, after the program is
  // gone.
  const TemporaryFolder folder_;
  const test::Program program_;
};

// Includes starting the program and collecting all that it prints.
double time_of(const std::string& program, const std::vector<std::string>& arguments) {
  const Stopwatch watch;
  output_of(program, arguments);
  return watch.milliseconds();
}

constexpr int project_files = 60'000, project_folders = 4'000;

Figures find_with_git() {
  const Project project(project_files, project_folders);
  output_of("git", {"-C", project.folder(), "init", "-q"});
  // Being in the index is enough for ls-files --cached, so there's no commit.
  output_of("git", {"-C", project.folder(), "add", "."});
  return medians(
      15, [&] { return project.ask("/api/file-index?q=m7s12&cwd=" + project.folder()); },
      [&] {
        return time_of("git",
                       {"-C", project.folder(), "ls-files", "--cached", "--others", "--exclude-standard"});
      });
}

Figures find_without_git() {
  const Project project(project_files, project_folders);
  // The initializers run in order: all nine runs of ours come first, then those of the peer. The
  // project is the same as with git, but no repository is made in it.
  return {.ours = median(9, [&] { return project.ask("/api/file-index?q=m7s12&cwd=" + project.folder()); }),
          .peer = median(9, [&] { return time_of("fdfind", {"--type", "f", "", project.folder()}); })};
}

Figures list_folder_of_many() {
  const Project project(20'000, 0);
  // The folder's path is absolute, so it follows /api/files without another slash.
  return {.ours = median(9, [&] { return project.ask("/api/files" + project.folder()); }),
          .peer = median(9, [&] { return time_of("ls", {"-lL", project.folder()}); })};
}

/// The most that the program ever held, beside the size of what it was sent.
Figures measure_upload() {
  constexpr size_t size = 99 << 20;  // with the rest of the form, nearly as much as is taken
  const TemporaryFolder folder;
  const std::string file = folder / "large", target = folder / "target";
  write_file(file, std::string(size, 'x')).value();
  create_folder(target).value();
  const test::Program program;
  program.post("/api/cwd/validate", {{"cwd", target}});
  // curl succeeds even when the server answers with an error, as it isn't told to fail on one.
  // Whether the upload worked is therefore seen from the file in the target folder, and the answer
  // only serves the message.
  const std::string answer =
      output_of("curl", {"-sS", "-F", "paths=large", "-F", "files=@" + file,
                         program.url(fmt::format("/api/files{}?type=upload", target))});
  if (!exists(target + "/large")) throw std::runtime_error("no upload: " + answer);
  // VmHWM is the peak of resident memory, so it can be read after the upload is over. The peer's
  // figure is the file's 99 MiB, which puts the limit at 1.3 times 99, or 128.7 MiB.
  return {.ours = memory_of(program.id(), "VmHWM"), .peer = size >> 20};
}

// Nobody reads these constants: constructing them adds the row to the list that main() goes
// through.
const Registration upload({
    .name = "upload-memory",
    .work = "memory at most during an upload of 99 MiB",
    .unit = "MiB",
    .peer = "the file itself",
    .aim = {Aim::Kind::at_most_times_peer, 1.3},
    .measure = measure_upload,
});

const Registration with_git({
    .name = "quick-open",
    .work = "finding a file among 60,000",
    .unit = "ms",
    .peer = "git ls-files",
    .aim = {Aim::Kind::at_most_times_peer, 1.2},
    .measure = find_with_git,
});
const Registration without_git({
    .name = "quick-open-walk",
    .work = "the same without git",
    .unit = "ms",
    .peer = "fd",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = find_without_git,
});
// A factor below 1 asks for more than keeping up: the program has to be faster than ls.
const Registration listing({
    .name = "list-files",
    .work = "listing a folder of 20,000 files",
    .unit = "ms",
    .peer = "ls -lL",
    .aim = {Aim::Kind::at_most_times_peer, 0.9},
    .measure = list_folder_of_many,
});

}  // namespace
}  // namespace corvid::bench
