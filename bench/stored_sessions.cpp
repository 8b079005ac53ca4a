// What the console asks of stored sessions: the list, a conversation, words remembered from one.
#include "base/text.h"
#include "bench/conversation.h"
#include "bench/measurement.h"
#include "harness/session/file.h"
#include "os/process.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

/// An agent directory with sessions in it.
class Sessions {
 public:
  void add(const std::string& cwd, std::string_view lines) const {
    create_session_file(folder(), {.cwd = cwd, .lines = lines}).value();
  }
  // This must stay the folder below the agent directory that options() hands to the program, or
  // the program starts without these sessions.
  std::string folder() const { return agent_ / "sessions"; }
  test::ProgramOptions options() const { return {.agent_directory = agent_.path()}; }

 private:
  // The files live here, so a Sessions object has to be declared before the program that reads it
  // and so outlive it.
  const TemporaryFolder agent_;
};

double time_request(const test::Program& program, const std::string& path) {
  const Stopwatch watch;
  const test::Answer answer = program.get(path);
  // A failed request may well be quicker than a good one, so it ends the measurement instead of
  // giving a flattering figure.
  if (answer.status != 200) throw std::runtime_error(path + " fails: " + answer.body);
  return watch.milliseconds();
}

/// 2,000 sessions in 200 repositories.
class ManySessions : public Sessions {
 public:
  // Ten sessions in each of 200 projects, all with the same text of about 20 KB, come to some 40
  // MB.
  ManySessions() {
    const std::string lines = conversation(20'000);
    for (int i = 0; i < 200; i++) {
      const std::string project = projects_ / std::to_string(i);
      // Each project is made a real git repository before sessions name it as their working
      // directory.
      output_of("git", {"init", "-q", project});
      for (int n = 0; n < 10; n++) add(project, lines);
    }
  }

 private:
  const TemporaryFolder projects_;
};

Figures measure_listing() {
  const ManySessions sessions;
  const test::Program program(sessions.options());
  const std::string path = "/api/sessions?details=1";
  // The first listing isn't counted, because the figure is for listing again with the same running
  // program.
  time_request(program, path);
  return {.ours = median(21, [&] { return time_request(program, path); })};
}

const Registration listing({
    .name = "list-sessions",
    .work = "listing 2,000 sessions in 200 folders again",
    .unit = "ms",
    .peer = "",
    .aim = {Aim::Kind::at_most, 50},
    .measure = measure_listing,
});

double time_start(const test::ProgramOptions& options) {
  // The watch starts before the program does and is read before the program is destroyed: starting
  // counts, stopping doesn't.
  const Stopwatch watch;
  const test::Program program(options);
  program.get("/api/health");
  return watch.milliseconds();
}

Figures measure_start() {
  const ManySessions sessions;
  const Sessions none;
  // This program lives only until the end of the statement. Whatever a first listing leaves in the
  // agent directory is there for all the timed starts, and no other program is running by then.
  time_request(test::Program(sessions.options()), "/api/sessions?details=1");
  // Both sides start the same program and differ only in the directory, so the difference is the
  // cost of the stored sessions.
  return {.ours = median(11, [&] { return time_start(sessions.options()); }),
          .peer = median(11, [&] { return time_start(none.options()); })};
}

const Registration start({
    .name = "start-with-sessions",
    .work = "start until /api/health answers, with 2,000 stored sessions",
    .unit = "ms",
    .peer = "without any",
    .aim = {Aim::Kind::at_most_above_peer, 100},
    .measure = measure_start,
});

/// A conversation of 100 MB.
class LongSession : public Sessions {
 public:
  // It must stay above path, whose initializer reads it: members are initialized in the order of
  // their declaration. The folder belongs to the base class and exists before both.
  const std::string lines = conversation(100 << 20);
  const std::string path = create_session_file(folder(), {.cwd = "/w", .id = "long", .lines = lines}).value();
};

Figures measure_showing() {
  const LongSession session;
  const test::Program program(session.options());
  // Each is new to the program, which has been at work for a while.
  std::vector<std::string> pages;
  for (const char* id : {"a", "b", "c", "d", "e", "f"}) {
    // Written after the program has started, with the same text under six different ids, so that
    // no page has been asked for before its turn.
    create_session_file(session.folder(), {.cwd = "/w", .id = id, .lines = session.lines}).value();
    pages.push_back(fmt::format("/api/sessions/{}", id));
  }
  // These two requests warm the program up, with a session that was there at its start and with
  // "f", which came later as the timed ones did.
  time_request(program, "/api/sessions/long");
  time_request(program, pages.back());
  // The five runs take the pages "a" to "e", each once. With a sixth run "f" would come up, which
  // is no longer new, and a seventh would read past the end, so more runs need more ids above.
  return {.ours = median(5, [&, next = size_t(0)]() mutable { return time_request(program, pages[next++]); }),
          .peer = median(7, [&] { return parse_lines(session.lines); })};
}

const Registration showing({
    .name = "show-session",
    .work = "the end of a conversation of 100 MB for the console, at the first look",
    .unit = "ms",
    .peer = "the JSON library alone parsing its lines",
    .aim = {Aim::Kind::at_most_times_peer, 0.6},
    .measure = measure_showing,
});

Figures measure_paging() {
  const LongSession session;
  const test::Program program(session.options());
  // This holds the address of the next request. Each turn replaces it, so the turns depend on each
  // other and must run in order.
  std::string page = "/api/sessions/long";
  const auto turn_page = [&] {
    const Stopwatch watch;
    const Json answer = parse_json(program.get(page).body).value();
    // Fetching and parsing the answer are timed; working out the next address isn't.
    const double time = watch.milliseconds();
    // The next page ends before the oldest entry of this one. An answer without that member
    // throws, so the conversation has to be long enough for all 22 turns.
    const auto oldest = string_member(answer.at("context"), "oldestEntryId").value();
    page = fmt::format("/api/sessions/long/context?before={}", oldest);
    return time;
  };
  // The first turn fetches the end of the conversation and isn't counted; the 21 timed ones go up
  // from there.
  turn_page();
  return {.ours = median(21, turn_page)};
}

const Registration paging({
    .name = "page-session",
    .work = "one page further up in a conversation of 100 MB",
    .unit = "ms",
    .peer = "",
    .aim = {Aim::Kind::at_most, 5},
    .measure = measure_paging,
});

Figures measure_growing() {
  const LongSession session;
  // This session gets no lines, so it holds only what is appended below.
  const std::string small = create_session_file(session.folder(), {.cwd = "/w", .id = "short"}).value();
  const test::Program program(session.options());
  const std::string line = R"({"type":"message","message":{"role":"user","content":"go on"}})"
                           "\n";
  std::string more;
  // A line has 63 bytes with its break, so each append adds 63,000 bytes.
  for (int i = 0; i < 1'000; i++) more += line;
  const auto look_again = [&](const std::string& file, const std::string& page) {
    // The program must have seen the file once, so that the timed looks meet a conversation it
    // knows and that has grown since.
    time_request(program, page);
    return median(11, [&] {
      // The append happens outside of the time, because time_request() starts its own watch. After
      // 11 rounds each file has got 11,000 lines more, the short one as well as the long one.
      append_session_lines(file, more).value();
      return time_request(program, page);
    });
  };
  return {.ours = look_again(session.path, "/api/sessions/long/context?tail=1"),
          .peer = look_again(small, "/api/sessions/short/context?tail=1")};
}

const Registration growing({
    .name = "grown-session",
    .work = "a look at a conversation of 100 MB that has got 1,000 lines more",
    .unit = "ms",
    .peer = "at a short one",
    .aim = {Aim::Kind::at_most_times_peer, 2},
    .measure = measure_growing,
});

Figures measure_search() {
  const Sessions sessions;
  // 500 texts of 422,000 bytes make 211 MB, spread over 50 working directories with ten sessions
  // each.
  for (int i = 0; i < 500; i++) sessions.add(fmt::format("/w/{}", i % 50), conversation(211'000'000 / 500));
  // One more session holds the word, so there is something to find whatever the long texts
  // contain.
  sessions.add("/w", R"({"type":"message","message":{"role":"user","content":"Where is the needle?"}})"
                     "\n");
  const auto search_first = [&] {
    // A new program for each run makes every search the first one. The listing before it isn't
    // counted, so the figure is that of the search alone.
    const test::Program program(sessions.options());
    time_request(program, "/api/sessions?details=1");
    return time_request(program, "/api/sessions/search?q=needle");
  };
  return {.ours = median(7, search_first), .peer = median(7, [&] {
                                             const Stopwatch watch;
                                             // With -l ripgrep only names the files and leaves
                                             // each at its first hit; -i makes it ignore case.
                                             output_of("rg", {"-il", "needle", sessions.folder()});
                                             return watch.milliseconds();
                                           })};
}

const Registration search({
    .name = "search-sessions",
    .work = "the first search in 500 sessions of 211 MB",
    .unit = "ms",
    .peer = "ripgrep over the same files",
    .aim = {Aim::Kind::at_most_times_peer, 1},
    .measure = measure_search,
});

}  // namespace
}  // namespace corvid::bench
