#include "server/engine/transcript.h"

#include "core/settings/settings.h"
#include "core/transcript_notices.h"
#include "harness/session_reader.h"

namespace corvid::server {
namespace {

bool is_message_of(const Json& entry, std::string_view role) {
  const Json* message = find_member(entry, "message");
  return string_member(entry, "type") == "message" && message && string_member(*message, "role") == role;
}

bool same_member(const Json& one, const Json& other, std::string_view key) {
  const Json *left = find_member(one, key), *right = find_member(other, key);
  return left && right && *left == *right;
}

}  // namespace

std::optional<std::string> find_question_entry(const std::string& file, const Json& message) {
  const auto entry =
      find_last_session_entry(file, [](const Json& entry) { return is_message_of(entry, "user"); });
  if (!entry || !*entry) return std::nullopt;
  const Json& stored = (*entry)->at("message");
  if (!same_member(stored, message, "timestamp") && !same_member(stored, message, "content"))
    return std::nullopt;
  return string_member(**entry, "id").transform([](std::string_view id) { return std::string(id); });
}

JsonArray EngineTranscript::notices(const AgentPaths& paths, const SessionPlace& place, const Json& reply) {
  const NoticeSwitches switches = load_settings(paths, place.cwd).notices;
  if (!switches.any()) return {};
  read_on(place.file);
  std::span<const Json> before = replies_;
  if (!before.empty() && same_member(before.back().at("message"), reply, "timestamp"))
    before = before.first(before.size() - 1);
  return compute_live_transcript_notices(before, reply, switches);
}

void EngineTranscript::read_on(const std::string& file) {
  if (std::exchange(file_, file) != file) {
    read_to_ = 0;
    replies_.clear();
  }
  auto reader = SessionReader::open(file, read_to_);
  while (reader) {
    const auto entry = reader->next();
    if (!entry || !*entry) return;
    read_to_ = reader->offset() + reader->line().size() + 1;
    if (!is_message_of(**entry, "assistant")) continue;
    Json kept(**entry, boost::json::storage_ptr());
    kept.at("message").get_object().erase("content");
    replies_.push_back(std::move(kept));
  }
}

}  // namespace corvid::server
