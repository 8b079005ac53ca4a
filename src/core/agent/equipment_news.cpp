/*
 * Compares the equipment of all live sessions with what they would get now, in a background task,
 * and hands the result to each session's events, which tell their readers if it is news. Standing
 * lets only one such task run: a call to look() during a round asks for one more, however many
 * calls there are.
 */
#include "core/agent/equipment_news.h"

#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds longest_pause{5};

}  // namespace

void EquipmentNews::look() {
  const bool is_idle = standing_.with([](Standing& standing) {
    const Standing before = standing;
    standing = before == Standing::idle ? Standing::looking : Standing::asked_again;
    return before == Standing::idle;
  });
  if (!is_idle) return;
  const auto started = looks_.start("equipment news", [this] {
    bool goes_on = true;
    while (goes_on) {
      // A round of 200 ms is followed by a pause of 1.8 s, and one of 2 s by 5 s, since 18 s is
      // over the limit.
      const auto begin = Clock::now();
      compare_all();
      // Some people have a thousand skills: however much changes, looking takes a tenth of the time at most.
      looks_.token().sleep_for(std::min<Clock::duration>(9 * (Clock::now() - begin), longest_pause));
      // Decided under the lock that look() takes. A request either comes before and brings another
      // round, or finds idle and starts a new task, so none gets lost in between.
      goes_on = standing_.with([&](Standing& standing) {
        const bool is_wanted = standing == Standing::asked_again && !looks_.token().cancelled();
        standing = is_wanted ? Standing::looking : Standing::idle;
        return is_wanted;
      });
    }
  });
  // Without a task nobody else would set this back, and later calls would wait for a round that
  // never comes.
  if (!started) standing_.with([](Standing& standing) { standing = Standing::idle; });
}

void EquipmentNews::look_at(std::string_view file) {
  // Agents are equipped by notes and settings.
  const std::string name = to_lower_ascii(file);
  if (name.ends_with(".md") || name.ends_with(".json")) look();
}

void EquipmentNews::compare_all() const {
  const CancelToken& cancel = looks_.token();
  for (const auto& worker : sessions_.all()) {
    const SessionPlace place = worker->place();
    // A session whose disk is not expected to answer is passed over, and what it was last offered
    // stands.
    if (!expect_disk_to_answer(place.cwd, cancel)) continue;
    auto newer = worker->newer_equipment(cancel);
    // A cancelled comparison returns nothing, which offer_equipment would take to mean that the
    // agent is up to date.
    if (cancel.cancelled()) return;
    const auto events = sessions_.events(place.id);
    if (events->offer_equipment(std::move(newer))) events->tell_change();
  }
}

}  // namespace corvid
