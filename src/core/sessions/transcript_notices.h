// Notes beside a transcript: what a cache miss, a kept cache or a summary cost, and which thinking a
// service left unread. They are worked out from the session's entries when someone looks.
#pragma once

#include <memory>
#include <span>
#include <unordered_map>

#include "core/settings/notice_switches.h"

namespace corvid {

/// By the id of the entry that they stand beside.
using TranscriptNotices = std::unordered_map<std::string, JsonArray>;

/// What a session's entries say for them, so that none has to be read again. Entries go by their numbers in
/// the file.
class NoticeSource {
 public:
  static constexpr size_t no_entry = SIZE_MAX;
  using Notice = std::pair<size_t, JsonObject>;  // beside that entry

  NoticeSource();
  NoticeSource(NoticeSource&&) noexcept;
  NoticeSource& operator=(NoticeSource&&) noexcept;
  ~NoticeSource();

  /// Takes in the next entry.
  void add(const Json& entry);
  /// `parents` tells for each entry which one it follows. With a leaf, requests that only kept the cache are
  /// noted on its branch alone.
  std::vector<Notice> notices(std::span<const size_t> parents, const std::optional<size_t>& leaf,
                              const NoticeSwitches& wanted) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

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
