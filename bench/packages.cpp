// Skills and packages where many are installed.
#include <fstream>

#include "bench/measurement.h"
#include "core/resources/npm_registry_fixture.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

double time_of(const std::function<void()>& work) {
  const Stopwatch watch;
  work();
  return watch.milliseconds();
}

/// Without waiting for the disk.
void write(const std::string& path, std::string_view text) {
  // The stream creates only the file, so its folders have to be there before.
  create_folders(parent_path(path)).value();
  std::ofstream(path) << text;
}

Figures list_skills() {
  const test::Program program;
  const TemporaryFolder project;
  const std::string skills = program.home() + "/.agents/skills";
  JsonObject entries;
  // Each skill has a short head and 80 lines of 59 bytes below it, so its file is nearly 5 KB
  // while the list needs little of it. Every skill gets its entry in the lock file too.
  for (int i = 0; i < 1000; ++i) {
    const std::string name = fmt::format("skill-{}", i);
    std::string text = fmt::format("---\nname: {}\ndescription: Does what skill {} is for.\n---\n", name, i);
    for (int line = 0; line < 80; ++line)
      text += "Then look at what has come of it, and go on with the next.\n";
    write(skills + '/' + name + "/SKILL.md", text);
    entries[name] = {{"source", "ann/skills"}, {"skillPath", name}, {"skillFolderHash", "0123"}};
  }
  write(program.home() + "/.agents/.skill-lock.json", write_json({{"version", 1}, {"skills", entries}}));
  program.post("/api/cwd/validate", {{"cwd", project.path()}});
  const auto ask = [&] {
    // skill-999 is the last one written. If the answer lacks it, the list is incomplete and its
    // time is worthless.
    if (!program.get("/api/skills?cwd=" + project.path()).body.contains("skill-999"))
      throw std::runtime_error("skills are missing");
  };
  // rg passes over hidden folders that it comes upon, but here it's given a path that already lies
  // inside .agents, so it searches all the skills.
  return {.ours = median(21, [&] { return time_of(ask); }),
          .peer = median(21, [&] { return time_of([&] { output_of("rg", {"^name:", skills}); }); })};
}

const Registration skills({
    .name = "skills",
    .work = "the list of 1,000 installed skills",
    .unit = "ms",
    .peer = "rg",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = list_skills,
});

/// A folder as npm leaves it, with 100 MB in it.
void fill_npm_folder(const std::string& folder) {
  // An empty object is enough to make this folder a project of its own for npm.
  write(folder + "/package.json", "{}");
  // The package is installed first, and the bulk is then put into its folder: 5,000 files of
  // 20,000 bytes, 50 in each of 100 folders.
  output_of("npm", {"--prefix", folder, "install", "--no-audit", "--no-fund", "large"});
  const std::string content(20'000, 'x');
  for (int i = 0; i < 5'000; ++i)
    write(fmt::format("{}/node_modules/large/{}/{}.js", folder, i % 100, i), content);
}

Figures add_package() {
  NpmRegistry registry;
  const test::Program program;
  registry.serve(program.home());
  ::setenv("HOME", program.home().c_str(), 1);
  // "large" must be published before the folders are filled, as both installations ask for it.
  registry.publish("large", "1.0.0");
  const TemporaryFolder peer;
  // The program and npm each get a folder of their own with the same content, so that neither sees
  // what the other has installed.
  fill_npm_folder(program.agent_directory() + "/npm");
  fill_npm_folder(peer / "npm");
  int number = 0;
  // Every run needs a name that isn't installed yet, or there would be nothing to do. The counter
  // is shared: ours gets package-1 to package-5, npm the next five. Publishing happens before the
  // watch starts.
  const auto next = [&] {
    const std::string name = fmt::format("package-{}", ++number);
    registry.publish(name, "1.0.0");
    return name;
  };
  const auto ours = [&] {
    const std::string name = next();
    return time_of([&] {
      const auto answer = program.post("/api/plugins", {{"action", "install"}, {"source", name}});
      // An installation that was refused must not count as a quick one.
      if (answer.status != 200) throw std::runtime_error(answer.body);
    });
  };
  const auto npm_alone = [&] {
    const std::string name = next();
    return time_of(
        [&] { output_of("npm", {"--prefix", peer / "npm", "install", "--no-audit", "--no-fund", name}); });
  };
  return {.ours = median(5, ours), .peer = median(5, npm_alone)};
}

const Registration packages({
    .name = "add-package",
    .work = "adding a package to 100 MB of them",
    .unit = "ms",
    .peer = "npm",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = add_package,
});

}  // namespace
}  // namespace corvid::bench
