#include "server/engine/transcript.h"

#include "core/settings/settings.h"
#include "harness/session/entry_json.h"
#include "harness/session/reader.h"
#include "os/file.h"

namespace corvid::server {
namespace {

// How long a question's entry is looked for: some times soon, and then in ever longer pauses.
constexpr std::chrono::seconds patience{5};
constexpr int early_looks = 8;
constexpr std::chrono::milliseconds early_pause{10};

bool same_member(const Json& one, const Json& other, std::string_view key) {
  const Json *left = find_member(one, key), *right = find_member(other, key);
  return left && right && *left == *right;
}

// The engine may give it another time, but one from long before is an older question in the same words.
bool may_be_entry_of(const Json& question, const Json& stored) {
  const auto asked = number_member(question, "timestamp"), noted = number_member(stored, "timestamp");
  const bool is_older = asked && noted && *noted + 10'000 < *asked;
  return !is_older && same_member(stored, question, "content");
}

uint64_t size_of(const std::string& file) {
  const auto info = file_info(file);
  return info ? info->size : 0;
}

}  // namespace

EngineTranscript::EngineTranscript(const std::string& file) : told_to_(size_of(file)) {}

void EngineTranscript::complete(const AgentPaths& paths, const SessionPlace& place, Json& event) {
  const Json* message = find_member(event, "message");
  if (!message || string_member(event, "type") != "message_end") return;
  const auto role = string_member(*message, "role");
  if (role == "user") {
    asked_in_ = place.file;
    next_look_ = Clock::now();
    looks_ = 0;
    searches_.push_back({.question = *message, .end = next_look_ + patience});
  } else if (role == "assistant") {
    JsonArray found = notices(paths, place, *message);
    if (!found.empty()) event.get_object()["transcriptNotices"] = std::move(found);
  }
}

std::optional<EngineTranscript::Question> EngineTranscript::next_question() {
  const auto now = Clock::now();
  if (searches_.empty() || now < next_look_) return std::nullopt;
  const uint64_t told_to = told_to_, size = size_of(asked_in_);
  for (auto search = searches_.begin(); search != searches_.end(); ++search)
    if (auto id = find_entry(search->question)) {
      if (search != searches_.begin() && size_of(asked_in_) != size) {
        told_to_ = told_to;  // the entry of one before it may have come meanwhile
        break;
      }
      Question found{*std::move(id), std::move(search->question)};
      searches_.erase(search);
      return found;
    }
  next_look_ = now + early_pause * (1 << std::max(0, ++looks_ - early_looks));
  std::erase_if(searches_, [&](const Search& search) { return search.end < now; });
  return std::nullopt;
}

// The engine may give the entry another time. Then the first one in the same words is it.
std::optional<std::string> EngineTranscript::find_entry(const Json& question) {
  std::optional<std::string> found;
  uint64_t end = told_to_;
  auto reader = SessionReader::open(asked_in_, told_to_);
  while (reader) {
    const auto entry = reader->next(R"("user")");
    if (!entry || !*entry) break;
    const Json* message = entry_message(**entry, "user");
    const auto id = string_member(**entry, "id");
    const bool has_its_time = message && same_member(*message, question, "timestamp");
    if (!message || !id || !(has_its_time || (!found && may_be_entry_of(question, *message)))) continue;
    found = *id;
    end = reader->offset() + reader->line().size() + 1;
    if (has_its_time) break;
  }
  told_to_ = end;
  if (found) return found;
  // It was written just before we began to listen.
  const auto last = find_last_session_entry(
      asked_in_, [](const Json& entry) { return entry_message(entry, "user") != nullptr; });
  const bool is_it = last && *last && same_member(*entry_message(**last), question, "timestamp");
  return is_it ? text_member(**last, "id") : std::nullopt;
}

std::chrono::nanoseconds EngineTranscript::until_next_look() const {
  return searches_.empty() ? std::chrono::hours(1) : next_look_ - Clock::now();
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
