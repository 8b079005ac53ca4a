// What is new in a growing reply from one event to the next, for watchers who keep what they have.
#pragma once

#include <vector>

#include "core/agent/session_event.h"

namespace corvid {

/// Each event of a growing reply shows all of it. Told by this it costs what was added, however long the
/// reply is.
class ReplyGrowth {
 public:
  /// Takes the events in the order in which watchers get them. Answers the list of changes, or nothing where
  /// an event has to be told as it is. There may be many a second, so nothing is said around it.
  ///
  /// A change is [place, value] for what stands at a place in the message now, or [place, length, text] for a
  /// text that goes on behind its first `length` UTF-16 units, as browsers count them. So it does no harm to
  /// get one twice.
  std::optional<JsonArray> take(const SharedSessionEvent& event);

 private:
  struct Reply {
    SharedSessionEvent event;
    const AssistantMessage* message = nullptr;  // of our own agent, inside the event
    Json json;                                  // what else there is of it; null when this is no reply

    bool continues(const Reply& before) const;
  };
  /// How much of a text has been counted: all that stays when it grows.
  struct Length {
    size_t bytes = 0;
    size_t units = 0;
  };

  static Reply read(const SharedSessionEvent& event);
  void compare_blocks(const std::vector<Content>& before, const std::vector<Content>& now,
                      JsonArray& changes);
  static void compare_text(const SharedText& before, const SharedText& now, JsonArray place, Length& counted,
                           JsonArray& changes);

  Reply reply_;
  std::vector<Length> lengths_;  // by block
};

}  // namespace corvid
