/*
 * Works out what has changed in a growing reply from one event to the next. take() keeps the
 * latest reply and checks whether the new one continues it. If so, compare() walks the JSON of
 * both, which for our own agent's messages leaves out the content; compare_blocks() then goes
 * through their blocks and compares long texts directly instead of by way of JSON. The units
 * counted so far stay in lengths_, one entry per block, so they hold only while events of the same
 * reply follow each other.
 */
#include "core/agent/reply_growth.h"

#include <algorithm>

#include "base/text.h"

namespace corvid {
namespace {

// Of the text as JSON holds it, with a sign in place of what isn't UTF-8.
size_t count_utf16_units(std::string_view text) {
  // Counted after the conversion, as watchers count in the text that has the signs in it, not in
  // the raw bytes.
  if (!is_utf8(text)) return count_utf16_units(to_utf8(text));
  size_t units = 0;
  for (const char character : text) {
    const auto byte = static_cast<unsigned char>(character);
    // Each byte that doesn't continue a character begins one and counts as one unit. From 0xF0 on
    // it begins a character of four bytes, which takes two units in UTF-16: "a" and U+1F600 are 5
    // bytes and 1 + 2 = 3 units.
    units += (byte & 0xC0) != 0x80;
    units += byte >= 0xF0;
  }
  return units;
}

// How many bytes both begin with, without the start of a character whose rest differs or is still to come.
size_t common_length(std::string_view before, std::string_view now) {
  size_t length = std::min(before.size(), now.size());
  // Texts that grow mostly share their memory.
  if (before.data() != now.data() && before.substr(0, length) != now.substr(0, length))
    length = static_cast<size_t>(std::ranges::mismatch(before, now).in1 - before.begin());
  // With "ab" and two of the four bytes of a character in both, 4 bytes agree but 2 is the answer.
  // So the character is sent again from its start when the rest is there.
  return length - unfinished_char_size(now.substr(0, length));
}

bool has_all_keys(const Json& value, const Json& keys) {
  // A change can set a value but not take a key away, so an object that has lost one can't be told
  // key by key.
  return value.is_object() && keys.is_object() &&
         std::ranges::all_of(keys.get_object(),
                             [&](const auto& member) { return value.get_object().contains(member.key()); });
}

JsonArray longer(JsonArray path, Json step) {
  path.push_back(std::move(step));
  return path;
}

void compare(const Json& before, const Json& now, const JsonArray& path, JsonArray& changes) {
  const auto compare_part = [&](const Json* known, const Json& part, Json step) {
    JsonArray place = longer(path, std::move(step));
    // A null pointer means that this key or index is new: its value is told whole.
    if (known)
      compare(*known, part, place, changes);
    else
      changes.push_back(JsonArray{std::move(place), part});
  };
  if (before == now) return;
  if (before.is_string() && now.is_string()) {
    const std::string_view text = now.get_string();
    const size_t length = common_length(before.get_string(), text);
    // From "abx" to "aby" this gives [path, 2, "y"]: the watcher keeps two units and drops
    // whatever stood behind them, so a text may also change at its end or get shorter.
    changes.push_back(JsonArray{path, count_utf16_units(text.substr(0, length)), text.substr(length)});
  } else if (has_all_keys(now, before)) {
    for (const auto& [key, part] : now.get_object()) compare_part(find_member(before, key), part, key);
  } else if (before.is_array() && now.is_array() && before.get_array().size() <= now.get_array().size()) {
    for (size_t i = 0; i < now.get_array().size(); ++i)
      compare_part(before.get_array().if_contains(i), now.get_array()[i], i);
  } else {
    // Another type, a lost key, a shorter list or a plain value: the new value replaces the old
    // one whole.
    changes.push_back(JsonArray{path, now});
  }
}

// Null for blocks without a long one.
const SharedText* text_of(const Content& block) {
  if (const auto* text = std::get_if<TextContent>(&block)) return &text->text;
  const auto* thinking = std::get_if<ThinkingContent>(&block);
  return thinking ? &thinking->thinking : nullptr;
}

Json without_text(Content block) {
  if (auto* text = std::get_if<TextContent>(&block)) text->text = {};
  if (auto* thinking = std::get_if<ThinkingContent>(&block)) thinking->thinking = {};
  return to_json(block);
}

Json without_content(AssistantMessage message) {
  message.content.clear();
  return to_json(message);
}

const AssistantMessage* reply_in(const AgentEvent& event) {
  if (const auto* update = std::get_if<MessageUpdateEvent>(&event)) return update->event.message.get();
  const auto* start = std::get_if<MessageStartEvent>(&event);
  return start ? std::get_if<AssistantMessage>(start->message.get()) : nullptr;
}

}  // namespace

ReplyGrowth::Reply ReplyGrowth::read(const SharedSessionEvent& event) {
  // The message pointer leads into the event, which the Reply holds as well and so keeps alive.
  // Any other event is read as JSON, and its reply, content included, then goes through compare()
  // alone.
  if (const auto* agent_event = std::get_if<AgentEvent>(event.get())) {
    const AssistantMessage* message = reply_in(*agent_event);
    return {event, message, message ? without_content(*message) : Json()};
  }
  const Json json = event->to_json();
  const Json& message = member_or_null(json, "message");
  return {event, nullptr, string_member(message, "role") == "assistant" ? message : Json()};
}

bool ReplyGrowth::Reply::continues(const Reply& before) const {
  const Json* timestamp = find_member(json, "timestamp");
  // The timestamp tells whether it is the same reply. Both must also be of the same form, since
  // compare_blocks() needs both messages, and no block may have gone.
  return timestamp && *timestamp == member_or_null(before.json, "timestamp") &&
         has_all_keys(json, before.json) && !message == !before.message &&
         (!message || message->content.size() >= before.message->content.size());
}

std::optional<JsonArray> ReplyGrowth::take(const SharedSessionEvent& event) {
  const std::string_view type = event->type();
  if (!type.starts_with("message_")) return std::nullopt;
  // The old reply moves into `before` and with it the event that owns its message, so both
  // messages live until they are compared. A message_end leaves an empty reply, which nothing
  // continues.
  const Reply before = std::exchange(reply_, type == "message_end" ? Reply() : read(event));
  if (type != "message_update" || !reply_.continues(before)) {
    // The counts belong to the texts of the reply before and would give wrong lengths for this
    // one.
    lengths_.clear();
    return std::nullopt;
  }
  JsonArray changes;
  compare(before.json, reply_.json, {}, changes);
  if (reply_.message) compare_blocks(before.message->content, reply_.message->content, changes);
  return changes;
}

void ReplyGrowth::compare_blocks(const std::vector<Content>& before, const std::vector<Content>& now,
                                 JsonArray& changes) {
  lengths_.resize(now.size());
  for (size_t i = 0; i < now.size(); ++i) {
    const JsonArray place{"content", i};
    const SharedText* text = text_of(now[i]);
    if (i >= before.size() || before[i].index() != now[i].index()) {
      changes.push_back(JsonArray{place, to_json(now[i])});
    } else if (before[i] == now[i]) {
      continue;
    } else if (!text) {
      compare(to_json(before[i]), to_json(now[i]), place, changes);
    } else {
      // Finds changes in the block's other members, such as a signature, without turning the long
      // text into JSON.
      compare(without_text(before[i]), without_text(now[i]), place, changes);
      // The text's key is called like its block.
      compare_text(*text_of(before[i]), *text, longer(place, Json(now[i].type())), lengths_[i], changes);
    }
  }
}

// Counts only what has been added.
void ReplyGrowth::compare_text(const SharedText& before, const SharedText& now, JsonArray place,
                               Length& counted, JsonArray& changes) {
  if (before == now) return;
  const size_t length = common_length(before, now);
  // The texts now part before the point up to which was counted, so the count starts again from
  // the beginning.
  if (length < counted.bytes) counted = {};
  // If 100,004 bytes were counted and both texts now share 100,008, only the 4 between are looked
  // at.
  counted.units += count_utf16_units(now.view().substr(counted.bytes, length - counted.bytes));
  counted.bytes = length;
  changes.push_back(JsonArray{std::move(place), counted.units, now.view().substr(length)});
}

}  // namespace corvid
