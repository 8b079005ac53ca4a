// How soon the program answers, and what it takes of the machine's memory.
#include <cstdio>

#include "bench/measurement.h"
#include "os/file.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

Figures measure_start() {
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
  program.get("/");
  program.get("/api/health");
  return {.ours = memory_of(program.id(), "VmRSS") + memory_of(program.front_id(), "RssAnon")};
}

const Registration memory({
    .name = "memory",
    .work = "resident memory when idle",
    .unit = "MiB",
    .peer = "",
    .aim = {Aim::Kind::at_most, 25},
    .measure = measure_memory,
});

}  // namespace
}  // namespace corvid::bench
