/*
 * Holds what a conversation's file says in an Open, which is built by feeding the file's entries
 * one by one to Open::take(). New entries go through the same function after they are written, so
 * memory and file tell the same story. New conversations and copies are written to a file first
 * and then opened like any other. Access to the Open goes through its guard.
 */
#include "support/engine/session.h"

#include "ai/content.h"
#include "base/line_splitter.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid::test {
namespace {

struct Line {
  std::string text;
  Json entry;
};

// What stands behind the header.
std::vector<Line> read_entries(const std::string& file) {
  std::vector<Line> entries;
  LineSplitter lines([&](std::string_view line) {
    // A line that isn't JSON is passed over, as is the header.
    auto entry = parse_json(line);
    if (entry && string_member(*entry, "type") != "session")
      entries.push_back({std::string(line) + "\n", *std::move(entry)});
  });
  lines.add(read_file(file).value());
  lines.finish();
  return entries;
}

Json member(const Json& json, std::string_view key) {
  const Json* found = find_member(json, key);
  return found ? *found : Json(nullptr);
}

}  // namespace

void EngineSession::Open::take(const Json& entry) {
  const auto type = string_member(entry, "type");
  // The newest id is kept because the next entry names it as its parent.
  if (const auto id = string_member(entry, "id")) last_entry = *id;
  if (type == "session_info") name = member(entry, "name");
  if (type == "model_change")
    model = {{"provider", member(entry, "provider")}, {"id", member(entry, "modelId")}};
  if (type == "thinking_level_change") thinking_level = entry.at("thinkingLevel").as_string();
  if (type != "message") return;
  const Json content = member(entry.at("message"), "content");
  last_text = content.is_array() ? join_json_text_parts(content.get_array())
                                 : std::string(content.is_string() ? content.get_string() : "");
}

void EngineSession::open(const std::string& file) {
  Open open{.file = file, .header = read_session_header(file).value()};
  for (const Line& line : read_entries(file)) open.take(line.entry);
  // The new Open is complete before it replaces the old one, so a file that can't be read leaves
  // the old conversation in place.
  open_.with([&](Open& held) { held = std::move(open); });
}

void EngineSession::open_new() {
  create_and_open({});
}

void EngineSession::open_copy(std::string_view last_entry) {
  const std::string source(state().at("sessionFile").as_string());
  std::string lines;
  for (const Line& line : read_entries(source)) {
    // The line is added before its id is compared, so the copy includes the named entry. When no
    // id matches, the whole conversation is copied.
    lines += line.text;
    if (string_member(line.entry, "id") == last_entry) break;
  }
  create_and_open({.parent_session = source, .lines = lines});
}

void EngineSession::create_and_open(NewSessionFile session) {
  // Works on a copy of the state, since open() enters the guard itself further down.
  const Open old = open_.with([](const Open& open) { return open; });
  session.cwd = old.header.cwd;
  // Goes up two levels from the file: for "/s/project/a.jsonl" the new file is made under "/s".
  open(create_session_file(parent_path(parent_path(old.file)), session).value());
}

void EngineSession::add_entry(std::string_view type, JsonObject members) {
  open_.with([&](Open& open) {
    JsonObject entry{{"type", type},
                     {"id", random_hex(8)},
                     {"parentId", open.last_entry ? Json(*open.last_entry) : Json(nullptr)},
                     {"timestamp", format_iso_time(now_ms())}};
    // Given members are put in last, so one named like a standard member replaces it.
    for (auto& member : members) entry[member.key()] = std::move(member.value());
    // Writing comes before taking: when it fails, the state stays as it was. Both happen under the
    // guard, so entries of two threads form a chain instead of sharing a parent.
    append_json_lines(open.file, {entry}).value();
    open.take(entry);
  });
}

void EngineSession::go_back_to(const std::string& entry_id) {
  // Moves just the parent of the next entry. The file keeps what came after, and the conversation
  // branches there.
  open_.with([&](Open& open) { open.last_entry = entry_id; });
}

JsonObject EngineSession::state() const {
  return open_.with([&](const Open& open) -> JsonObject {
    return {
        {"sessionId", open.header.id}, {"sessionFile", open.file}, {"isStreaming", streaming.load()},
        {"sessionName", open.name},    {"model", open.model},      {"thinkingLevel", open.thinking_level}};
  });
}

std::string EngineSession::id() const {
  return open_.with([](const Open& open) { return open.header.id; });
}
Json EngineSession::model() const {
  return open_.with([](const Open& open) { return open.model; });
}
std::string EngineSession::last_text() const {
  return open_.with([](const Open& open) { return open.last_text; });
}

}  // namespace corvid::test
