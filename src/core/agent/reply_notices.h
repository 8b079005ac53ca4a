// What each reply of a live session has cost beside its tokens, if the user wants to know.
#pragma once

#include "core/agent/native_backend.h"
#include "core/sessions/transcript_notices.h"

namespace corvid {

class ReplyNotices {
 public:
  /// The notices of a reply that has just ended, `json` being what watchers get of it. Looks at each entry
  /// of the conversation once.
  JsonArray make(const std::shared_ptr<NativeBackend>& backend, const AgentMessage& reply, const Json& json);

 private:
  std::weak_ptr<NativeBackend> backend_;  // whose entries were looked at
  uint64_t last_seq_ = 0;
  std::optional<EarlierReplies> earlier_;
};

}  // namespace corvid
