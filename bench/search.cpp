// Searching a large source tree, as the agent does.
#include <fstream>
#include <random>

#include "base/text.h"
#include "bench/measurement.h"
#include "tools/tool_fixture.h"

namespace corvid::bench {
namespace {

constexpr int folders = 4'000, files = 60'000;

// Folders within folders, with files of some 6 KB; few hold what is looked for.
class SourceTree : public ToolFixture {
 public:
  SourceTree() {
    std::vector<std::string> paths{folder.path()};
    for (int i = 1; i < folders; ++i) {
      // When folder i is made, paths holds exactly i entries, so the remainder always picks a
      // folder that exists: i = 1 can only pick the root. From 500 on, parents come from the first
      // 500 alone, which keeps the tree from growing ever deeper. Every fiftieth name begins with
      // a dot and is hidden.
      paths.push_back(fmt::format("{}/{}module_{}", paths[random_() % std::min<size_t>(i, 500)],
                                  i % 50 == 0 ? "." : "", i));
      create_folder(paths.back()).value();
    }
    // Every 700th file gets the line that is looked for, which makes 86 of them, from part_0 to
    // part_59500.
    for (int i = 0; i < files; ++i)
      std::ofstream(
          fmt::format("{}/part_{}.{}", paths[random_() % paths.size()], i, i % 9 == 0 ? "h" : "cpp"))
          << source(i % 700 == 0);
    std::ofstream(folder / ".gitignore") << "*.h\n";
  }

 private:
  std::string source(bool with_match) {
    static constexpr std::string_view words[] = {"return ", "const ",   "value", "(",   ") {\n  ",
                                                 "}\n\n",   "needle_",  "auto ", " = ", ";\n",
                                                 "handle",  "_request", "size"};
    std::string text;
    // The size is drawn once, between 1,000 and 10,999, and the last word may go a little beyond
    // it. No sequence of these words gives "_in_", so the text can't match the expression by
    // chance.
    for (size_t size = 1'000 + random_() % 10'000; text.size() < size;)
      text += words[random_() % std::size(words)];
    return with_match ? text + "\nneedle_in_hay(stack);\n" : text;
  }

  // The fixed seed gives the same tree on each run, so that figures can be compared.
  std::mt19937 random_{1};
};

// Throws when they don't find the same number of lines.
Figures compare(const BuiltinTool& tool, const std::string& arguments, const std::string& peer,
                std::vector<std::string> peer_arguments) {
  // Built at the first call and kept for the later ones, outside of what is timed.
  static SourceTree tree;
  peer_arguments.push_back(tree.folder.path());
  std::string found, peer_found;
  const auto timed = [](std::string& output, const std::function<std::string()>& search) {
    const Stopwatch watch;
    output = search();
    return watch.milliseconds();
  };
  const Figures figures = medians(
      15, [&] { return timed(found, [&] { return tree.call(tool, arguments); }); },
      [&] { return timed(peer_found, [&] { return output_of(peer, peer_arguments); }); });
  // The tool's last line has no line break, while the peer ends each of its lines with one: 86
  // hits are 85 breaks here and 86 there. A peer that prints nothing always fails this check.
  if (std::ranges::count(found, '\n') + 1 != std::ranges::count(peer_found, '\n'))
    throw std::runtime_error("The searches don't find the same:\n" + found + "\n\n" + peer_found);
  return figures;
}

const Registration grep({
    .name = "grep",
    .work = "searching 60,000 files for an expression",
    .unit = "ms",
    .peer = "ripgrep",
    .aim = {Aim::Kind::at_most_times_peer, 0.7},
    .measure =
        [] {
          // The limit lies far above the number of hits, so that the tool doesn't stop early. The
          // peer has to be told to look into hidden folders, as some of the tree's are.
          return compare(grep_tool, R"({"pattern": "\\w+_in_\\w+\\(", "limit": 1000000})", "rg",
                         {"-n", "--hidden", "--no-ignore", "-g!.git", R"(\w+_in_\w+\()"});
        },
});

const Registration find({
    .name = "find",
    .work = "finding files by name among 60,000",
    .unit = "ms",
    .peer = "fd",
    .aim = {Aim::Kind::at_most_times_peer, 0.5},
    .measure =
        [] {
          // A glob here and a regular expression there must pick the same names, such as
          // part_477.h: 477 is divisible by 9, which makes it a header.
          return compare(find_tool, R"({"pattern": "*77.h", "limit": 1000000})", "fdfind",
                         {"--hidden", "--no-ignore", "--exclude=.git", R"(77\.h$)"});
        },
});

}  // namespace
}  // namespace corvid::bench
