/*
 * Makes the notices of a reply from the replies stored before it. These are gathered in earlier_,
 * and last_seq_ tells how far the entries were read, so a call reads only what came since; another
 * agent starts both afresh.
 */
#include "core/agent/reply_notices.h"

#include "core/settings/settings.h"
#include "harness/session/engine_message.h"

namespace corvid {

JsonArray ReplyNotices::make(const std::shared_ptr<NativeBackend>& backend, const AgentMessage& reply,
                             const Json& json) {
  const NoticeSwitches switches = load_settings(backend->paths(), backend->place().cwd).notices;
  if (!switches.any()) return {};
  if (backend_.lock() != backend) {
    backend_ = backend;
    last_seq_ = 0;
    earlier_.emplace();
  }
  const auto entries = backend->harness().session().list_entries({.forward = true, .cursor = last_seq_});
  for (const SharedEntry& entry : entries.value_or(std::vector<SharedEntry>())) {
    const auto* stored = entry->as<MessageEntry>();
    // Compared by address. Since last_seq_ stays before this entry, the next call counts it among
    // the earlier ones.
    if (stored && stored->message.get() == &reply) break;
    if (entry->message<AssistantMessage>()) earlier_->add(message_to_engine_json(*stored->message));
    last_seq_ = entry->seq;
  }
  return earlier_->notices_of(json, switches);
}

}  // namespace corvid
