// What it costs to hand out work: one agent gives 100 tasks in one reply, ten run at a time, and each is
// answered in one line.
#include "base/text.h"
#include "bench/measurement.h"
#include "core/settings/settings.h"
#include "program/workshop.h"

namespace corvid::bench {
namespace {

constexpr size_t tasks = 100;

class HandedOut {
 public:
  HandedOut() {
    set_subagents_enabled(resolve_agent_paths(workshop_.folder / "agent", {}).value(), true).value();
    test::ModelReply reply;
    for (size_t i = 0; i < tasks; ++i)
      reply.parts.emplace_back(test::Call{
          .name = "subagent",
          .arguments = write_json({{"prompt", fmt::format("Look at {}", i)}, {"description", "a look"}})});
    workshop_.script.add(reply);
    workshop_.script.set_last_answer(test::ModelReply{{test::Say{"Nothing there."}}});
  }

  /// Until the model gets all answers, in milliseconds; and the memory that it took, in megabytes.
  std::pair<double, double> run() const {
    const test::Program program(workshop_.program());
    const std::string session = new_session(program, workshop_);
    const double before = memory_of(program.id(), "VmRSS");
    const Stopwatch watch;
    program.post("/api/agent/" + session, test::prompt("Have somebody look"));
    if (!workshop_.model.request(tasks + 1)) throw std::runtime_error("the answers don't arrive");
    const double time = watch.milliseconds();
    return {time, memory_of(program.id(), "VmHWM") - before};
  }

  double fetch_with_curl() const {
    const Stopwatch watch;
    output_of("sh", {"-c", fmt::format(
                               "seq {} | xargs -P 10 -I% curl -sfo /dev/null -d "
                               R"('{{"model":"m","messages":[{{"role":"user","content":"Look at %"}}]}}' {})",
                               tasks, workshop_.model.url("/v1/messages"))});
    return watch.milliseconds();
  }

 private:
  const test::Workshop workshop_;
};

const Registration handing_out({
    .name = "sub-agents",
    .work = "100 tasks for sub-agents, ten at a time, answered in one line each",
    .unit = "ms",
    .peer = "xargs -P 10 curl for the same replies",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure =
        [] {
          return Figures{.ours = median(5, [] { return HandedOut().run().first; }),
                         .peer = median(5, [] {
                           const HandedOut work;
                           work.fetch_with_curl();  // the first gets the reply with the tasks
                           return work.fetch_with_curl();
                         })};
        },
});

const Registration memory_of_each({
    .name = "sub-agent-memory",
    .work = "memory for each of these sub-agents",
    .unit = "MB",
    .peer = "",
    .aim = {Aim::Kind::at_most, 0.5},
    .measure = [] { return Figures{.ours = median(3, [] { return HandedOut().run().second / tasks; })}; },
});

}  // namespace
}  // namespace corvid::bench
