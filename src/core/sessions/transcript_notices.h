// Notes beside a transcript: what a cache miss, a kept cache or a summary cost, and which thinking a
// service left unread. They are worked out from the session's entries when someone looks.
#pragma once

#include <span>
#include <unordered_map>

#include "core/settings/settings.h"

namespace corvid {

/// By the id of the entry that they stand beside.
using TranscriptNotices = std::unordered_map<std::string, JsonArray>;

/// `entries` are all those of a session file, in its order. With a leaf, requests that only kept the
/// cache are noted on its branch alone. Takes time in proportion to the entries.
TranscriptNotices compute_transcript_notices(std::span<const Json> entries,
                                             const std::optional<std::string>& leaf_id,
                                             const NoticeSwitches& switches);

/// What replies of a live session are compared with. Each costs the same, however many came before it.
class EarlierReplies {
 public:
  EarlierReplies();
  ~EarlierReplies();

  /// Takes the conversation's messages in their order; others than replies don't count.
  void add(const Json& message);
  /// The notices of a reply that has just ended.
  JsonArray notices_of(const Json& message, const NoticeSwitches& switches) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

/// Gives the entries of a page their notices. `ids` are theirs, in the same order.
void add_transcript_notices_json(std::span<Json> page, std::span<const std::string> ids,
                                 const TranscriptNotices& notices);

}  // namespace corvid
