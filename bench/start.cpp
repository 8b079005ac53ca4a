// How soon the program answers, and what it takes of the machine's memory.
#include <cstdio>

#include "base/parallel.h"
#include "bench/measurement.h"
#include "os/file.h"
#include "program/workshop.h"

namespace corvid::bench {
namespace {

Figures measure_start() {
  // Our time ends with the answer: it is read before the program is destroyed, so stopping isn't
  // counted. The peer serves nothing, so its time covers the whole run.
  return {.ours = median(21,
                         [] {
                           const Stopwatch watch;
                           const test::Program program;
                           program.get("/api/health");
                           return watch.milliseconds();
                         }),
          .peer = median(21, [] {
            const Stopwatch watch;
            output_of(built_program("empty"));
            return watch.milliseconds();
          })};
}

const Registration start({
    .name = "start",
    .work = "start until /api/health answers, with an empty agent directory",
    .unit = "ms",
    .peer = "an empty C++ program",
    .aim = {Aim::Kind::at_most_above_peer, 30},
    .measure = measure_start,
});

Figures measure_memory() {
  const test::Program program;
  // Both requests come before the measurement, so that the memory includes what serving them has
  // brought in.
  program.get("/");
  program.get("/api/health");
  // The front process counts only with its anonymous memory, which leaves out pages that are
  // backed by files, such as program code. The main process counts with all of its resident pages.
  return {.ours = memory_of(program.id(), "VmRSS") + memory_of(program.front_id(), "RssAnon")};
}

const Registration memory({
    .name = "memory",
    .work = "resident memory when idle",
    .unit = "MiB",
    .peer = "",
    .aim = {Aim::Kind::at_most, 12},
    .measure = measure_memory,
});

Figures measure_memory_after_work() {
  const test::Workshop workshop;
  // Each of the 200 agents gets this reply of 50,000 letters, 10 MB of text in all.
  workshop.script.set_last_answer(test::ModelReply{{test::Say{std::string(50'000, 'x')}}});
  const test::Program program(workshop.program());
  std::vector<std::string> sessions;
  // The sessions are made one after another beforehand, so that the prompts can then go out close
  // together.
  for (int i = 0; i < 200; ++i) sessions.push_back(new_session(program, workshop));
  for_each_in_parallel(sessions.size(), [&](size_t i) {
    program.post("/api/agent/" + sessions[i], test::prompt("Tell me much"));
  });
  // Requests are numbered from zero, so 199 is the last of 200. Without this step sessions could
  // be deleted before their agents have asked the model.
  workshop.model.request(sessions.size() - 1);  // all have been asked
  for (const std::string& session : sessions)
    program.ask({.method = "DELETE", .url = "/api/sessions/" + session});
  // The minute begins after the last deletion and gives the program time to let go of memory.
  std::this_thread::sleep_for(std::chrono::minutes(1));
  return {.ours = memory_of(program.id(), "VmRSS")};
}

const Registration memory_after_work({
    .name = "memory-after-work",
    .work = "resident memory a minute after 200 agents worked at once and were closed",
    .unit = "MiB",
    .peer = "",
    .aim = {Aim::Kind::at_most, 60},
    .measure = measure_memory_after_work,
});

}  // namespace
}  // namespace corvid::bench
