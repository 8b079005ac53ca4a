// What a conversation's length costs.
#include "bench/conversation.h"
#include "bench/measurement.h"
#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "os/temporary_folder.h"

namespace corvid::bench {
namespace {

Figures measure_opening() {
  const TemporaryFolder folder;
  // The shift gives 104,857,600. The same text is stored for our side and parsed directly by the
  // peer, so both work on equal input.
  const std::string lines = conversation(100 << 20);
  create_session_file(folder.path(), {.cwd = "/w", .id = "long", .lines = lines}).value();
  return {.ours = median(7,
                         [&] {
                           const Stopwatch watch;
                           const auto session = open_durable_session_store(folder.path(), "long").value();
                           // The time is read before the session is destroyed, so closing it isn't
                           // counted.
                           return watch.milliseconds();
                         }),
          .peer = median(7, [&] { return parse_lines(lines); })};
}

const Registration opening({
    .name = "open-session",
    .work = "opening a session file of 100 MB",
    .unit = "ms",
    .peer = "the JSON library alone parsing its lines",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = measure_opening,
});

// The middle of many appends, each timed alone, to a conversation that has so many entries.
double time_appends(size_t entries) {
  const TemporaryFolder folder;
  std::string lines;
  // From the second on, each entry names the one before it as its parent, which makes a single
  // chain: i = 3 gives the id "3" and the parent "2".
  for (size_t i = 0; i < entries; ++i)
    lines += fmt::format("{{\"type\":\"x\",\"id\":\"{}\",\"parentId\":\"{}\"}}\n", i, i - 1);
  create_session_file(folder.path(), {.cwd = "/w", .id = "any", .lines = lines}).value();
  // Opened once, outside of the watch, so that only the appends are timed.
  const auto session = open_durable_session_store(folder.path(), "any").value();
  // The appends stay in the conversation, so the short one grows from 10 entries to 2,011 during
  // the measurement, and the long one from 100,000 to 102,001.
  return median(2'001, [&] {
    const Stopwatch watch;
    session->append_entry(message_entry(session->next_id(), UserMessage{"go on", 1})).value();
    // From milliseconds to microseconds: 0.05 becomes 50. Making the id and the entry is part of
    // the time.
    return 1000 * watch.milliseconds();
  });
}

const Registration appending({
    .name = "append",
    .work = "appending to a conversation of 100,000 entries",
    .unit = "µs",
    .peer = "the same with ten entries",
    .aim = {Aim::Kind::at_most_times_peer, 1.2},
    .measure = [] { return Figures{.ours = time_appends(100'000), .peer = time_appends(10)}; },
});

}  // namespace
}  // namespace corvid::bench
