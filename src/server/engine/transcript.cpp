#include "server/engine/transcript.h"

#include "core/settings/settings.h"
#include "harness/session/entry_json.h"
#include "harness/session/reader.h"

namespace corvid::server {
namespace {

// How long a question's entry is looked for, in ever longer pauses.
constexpr std::chrono::seconds longest_pause{3};

bool same_member(const Json& one, const Json& other, std::string_view key) {
  const Json *left = find_member(one, key), *right = find_member(other, key);
  return left && right && *left == *right;
}

}  // namespace

void EngineTranscript::complete(const AgentPaths& paths, const SessionPlace& place, Json& event) {
  const Json* message = find_member(event, "message");
  if (!message || string_member(event, "type") != "message_end") return;
  const auto role = string_member(*message, "role");
  if (role == "user") {
    search_ = {.question = *message, .file = place.file};
  } else if (role == "assistant") {
    JsonArray found = notices(paths, place, *message);
    if (!found.empty()) event.get_object()["transcriptNotices"] = std::move(found);
  }
}

std::optional<EngineTranscript::Question> EngineTranscript::next_question() {
  if (!search_ || Clock::now() < search_->next_look) return std::nullopt;
  const auto entry = find_last_session_entry(
      search_->file, [](const Json& entry) { return entry_message(entry, "user") != nullptr; });
  const Json* stored = entry && *entry ? entry_message(**entry) : nullptr;
  const auto id = stored ? string_member(**entry, "id") : std::nullopt;
  const auto agrees_in = [&](const char* key) { return same_member(*stored, search_->question, key); };
  // One of another time may be an older question in the same words.
  const bool is_last_look = search_->pause > longest_pause;
  if (id && (agrees_in("timestamp") || (is_last_look && agrees_in("content"))))
    return Question{std::string(*id), std::exchange(search_, std::nullopt)->question};
  search_->next_look = Clock::now() + search_->pause;
  search_->pause *= 2;
  if (is_last_look) search_.reset();
  return std::nullopt;
}

std::chrono::nanoseconds EngineTranscript::until_next_look() const {
  return search_ ? search_->next_look - Clock::now() : std::chrono::hours(1);
}

JsonArray EngineTranscript::notices(const AgentPaths& paths, const SessionPlace& place, const Json& reply) {
  const NoticeSwitches switches = load_settings(paths, place.cwd).notices;
  if (!switches.any()) return {};
  if (std::exchange(file_, place.file) != place.file || !earlier_) {
    earlier_.emplace();
    read_to_ = 0;
  }
  auto reader = SessionReader::open(file_, read_to_);
  while (reader) {
    const auto entry = reader->next();
    if (!entry || !*entry) break;
    const Json* message = find_member(**entry, "message");
    if (message && same_member(*message, reply, "timestamp") && entry_message(**entry, "assistant")) break;
    if (message) earlier_->add(*message);
    read_to_ = reader->offset() + reader->line().size() + 1;
  }
  return earlier_->notices_of(reply, switches);
}

}  // namespace corvid::server
