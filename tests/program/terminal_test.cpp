// Terminals that go on whoever watches them, and of which nothing is left in the end.
#include <gmock/gmock.h>

#include <deque>
#include <map>

#include "base/task.h"
#include "base/text.h"
#include "os/file.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using testing::HasSubstr;

// Drives bash terminals through a running program: plain requests open and delete them, while
// pages subscribe to a terminal's channel over a stream, type into it and gather its output. A
// page keeps the offset of the last output it took and hands it over when it connects again, so
// that it goes on where it stopped. The terminals share one id, and each test starts a program of
// its own, so an id opened twice within a test stands for the successor of a deleted terminal.
const std::string id = "0123456789abcdef0123456789abcdef";
const std::string channel = "terminal:" + id;

ProgramOptions with_bash() {
  return {.environment = {{"CORVID_TERMINAL_SHELL", "bash"}, {"PS1", "$ "}}};
}

void open_terminal(const Program& program) {
  program.post("/api/cwd/validate", {{"cwd", program.home()}});
  const Answer answer = program.post("/api/terminal", {{"id", id}, {"cwd", program.home()}});
  if (answer.status != 200) throw std::runtime_error(answer.body);
}

/// A page that shows the terminal, and asks for what it has missed.
class TerminalPage {
 public:
  explicit TerminalPage(const Program& program) : program_(program) { connect(nullptr); }

  void reconnect() { connect(offset_); }
  void type(std::string_view text) {
    stream_->send({{"op", "cmd"}, {"channel", channel}, {"payload", {{"type", "input"}, {"data", text}}}});
  }
  /// Reads on until this is shown.
  void read_until(std::string_view end) {
    // What has already come counts too, so a marker should be text that was not shown before.
    while (!shown.contains(end)) {
      const Json frame = stream_->next();
      if (frame.is_null() || frame.at("op") == "sub_err") throw std::runtime_error(write_json(frame));
      // A gap with a reason starts over with a null cursor; one without goes on from the offset
      // reached.
      if (frame.at("op") == "gap") connect(find_member(frame, "reason") ? Json(nullptr) : Json(offset_));
      if (frame.at("op") == "ev") show(frame.at("data"));
    }
  }

  std::string shown;

 private:
  void connect(const Json& cursor) {
    stream_.emplace(program_);
    stream_->send({{"op", "sub"}, {"id", 1}, {"channel", channel}, {"cursor", cursor}});
  }
  void show(const Json& event) {
    if (event.at("type") == "exit") shown += "exit " + write_json(event.at("exitCode"));
    if (event.at("type") != "output") return;
    // A reset brings the output anew; without clearing, the part already shown would stand there
    // twice.
    if (find_member(event, "reset")) shown.clear();
    shown += event.at("data").get_string();
    offset_ = event.at("offset").to_number<uint64_t>();
  }

  const Program& program_;
  std::optional<StreamClient> stream_;
  uint64_t offset_ = 0;
};

std::string lines_up_to(int count) {
  std::string lines;
  for (int i = 1; i <= count; ++i) lines += fmt::format("line {}\r\n", i);
  return lines;
}

TEST(Terminals, PagesThatComeAndGoShowTheSame) {
  const Program program(with_bash());
  open_terminal(program);
  TerminalPage first(program);
  // Without echo and prompt only output is shown, so the 20,000 lines can be matched as one piece.
  // The quotes in `rea''dy` vanish in the shell: the typed text, if echoed before stty acts, does
  // not match `ready`.
  first.type("stty -echo; PS1=; echo rea''dy\n");
  first.read_until("ready\r\n");
  TaskGroup pages;
  const std::string expected = lines_up_to(20'000) + "end\r\n";
  for (int page = 0; page < 4; ++page)
    (void)pages.start("page", [&] {
      TerminalPage one(program);
      for (int line = 4000; line < 20'000; line += 4000) {
        one.read_until(fmt::format("line {}\r\n", line));
        one.reconnect();
      }
      one.read_until("end\r\n");
      EXPECT_TRUE(one.shown.contains(expected));
    });
  first.type("for i in {1..20000}; do echo line $i; done; echo e''nd\n");
  first.read_until("end\r\n");
  EXPECT_TRUE(first.shown.contains(expected));
  pages.wait();
  // Somebody closes it, and opens another in its place.
  program.ask({.method = "DELETE", .url = "/api/terminal/" + id});
  first.read_until("exit -1");
  open_terminal(program);
  TerminalPage next(program);
  next.type("echo $((6 * 7))\n");
  next.read_until("42");
  EXPECT_FALSE(next.shown.contains("line"));
}

TEST(Terminals, TypeEachLetterOnceWhereverTheLineBreaks) {
  const Program program(with_bash());
  program.post("/api/cwd/validate", {{"cwd", program.home()}});
  const auto open = [&] {
    const Answer answer = program.post("/api/terminal?shell", {{"id", id}, {"cwd", program.home()}});
    return channel + ":" + std::string(answer.json().at("shell").get_string());
  };
  const std::string shell = open();
  TerminalPage reader(program);
  reader.type("stty -echo; echo rea''dy; cat > all\n");
  reader.read_until("ready\r\n");
  const auto type = [&](StreamClient& line, const std::string& page, uint64_t number) {
    const std::string text = fmt::format("{} {}\n", page, number);
    line.send({{"op", "cmd"},
               {"channel", shell},
               {"payload", {{"type", "input"}, {"data", text}, {"page", page}, {"number", number}}}});
  };
  constexpr uint64_t count = 500;
  std::map<std::string, std::string> expected, typed;
  TaskGroup pages;
  for (const std::string page : {"one", "two"}) {
    for (uint64_t number = 0; number < count; ++number)
      expected[page] += fmt::format("{} {}\n", page, number);
    (void)pages.start("page", [&, page] {
      std::deque<StreamClient> lines;  // those that the page has given up may still bring something
      for (uint64_t taken = 0; taken < count;) {
        StreamClient& line = lines.emplace_back(program);
        const uint64_t end = std::min(count, taken + 2 * lines.size());
        for (uint64_t number = taken; number < end; ++number) type(line, page, number);
        for (uint64_t answers = (end - taken + 1) / 2; answers > 0; --answers)
          taken = line.next("cmd_result").at("body").at("taken").to_number<uint64_t>();
      }
    });
  }
  pages.wait();
  // Ctrl-D ends cat, and only once the pages are done: lines coming later would go to the shell as
  // commands.
  reader.type("\x04");
  reader.type("echo e''nd\n");
  reader.read_until("end\r\n");
  const std::string all = read_file(program.home() + "/all").value();
  // Lines of the two pages may mix in the file, so they are sorted by their first three letters,
  // the page's name. The order within a page must hold.
  for (const std::string_view line : split(all, '\n'))
    if (!line.empty()) typed[std::string(line.substr(0, 3))] += fmt::format("{}\n", line);
  EXPECT_EQ(typed, expected);

  // What was meant for a shell reaches none that comes after it.
  program.ask({.method = "DELETE", .url = "/api/terminal/" + id});
  EXPECT_NE(open(), shell);
  StreamClient line(program);
  // Number 500 is the next in turn for this page, so the 404 comes from the deleted shell and not
  // from a repeated number.
  type(line, "one", count);
  EXPECT_EQ(line.next("cmd_result").at("status"), 404);
}

// The program fails the test when anything is left of it.
TEST(Terminals, NothingIsLeftOfThemButTheirHistory) {
  for (const int signal : {SIGTERM, SIGKILL}) {
    Program program(with_bash());
    open_terminal(program);
    TerminalPage page(program);
    // A signal ignored by the shell stays ignored in its children, so neither sleep goes away by a
    // TERM alone, be it in the background or under sh.
    page.type("trap '' TERM; sleep 1000 & sh -c 'echo rea''dy; sleep 1000'\n");
    page.read_until("ready");
    program.end(signal);
    // After SIGKILL the program has no chance to let bash write its history.
    if (signal != SIGTERM) continue;
    EXPECT_THAT(read_file(program.home() + "/.bash_history").value(), HasSubstr("sleep 1000"));
  }
}

}  // namespace
}  // namespace corvid::test
