/*
 * Converts between a line's JSON and a SessionEntry. Reading picks a reader by the line's type,
 * and keeps the object whole as a RawEntry where the type is unknown. Writing first sets the four
 * members that entries share, then lets the overload of write_content for the entry's kind add its
 * own or change them. What one direction does to a tool selection or a first kept id, the other
 * must understand.
 */
#include "harness/session/entry_line.h"

#include "base/time.h"
#include "harness/session/engine_message.h"
#include "harness/session/loose_message.h"

namespace corvid {
namespace {

// The members of an entry of one kind. Some may be missing or wrong, and count as absent then.
class Members {
 public:
  // Holds a reference to the JSON, which must outlive this object.
  Members(const Json& json, std::string_view kind) : json_(json), kind_(kind) {}

  template <class T>
  Result<T> required(std::string_view key) const {
    // Missing and ill-formed both fail here, and the reader passes that on.
    const Json* value = find_member(json_, key);
    if (!value) return fail(ErrorKind::invalid, "{} missing \"{}\"", kind_, key);
    return from_json<T>(*value);
  }
  template <class T>
  std::optional<T> optional(std::string_view key) const {
    const Json* value = find_member(json_, key);
    if (!value) return std::nullopt;
    // A value of the wrong type is dropped rather than costing the entry.
    auto read = from_json<T>(*value);
    return read ? std::optional<T>(*std::move(read)) : std::nullopt;
  }

 private:
  const Json& json_;
  const std::string_view kind_;
};

Result<EntryContent> read_message(const Json& json) {
  const Members members(json, "message entry");
  const Json* message = find_member(json, "message");
  if (!message) return fail(ErrorKind::invalid, "message entry missing \"message\"");
  // The strict reader goes first; the loose one gets a chance where it fails. If neither can read
  // the message, the entry stays as raw JSON, so it keeps its place and its content.
  auto strict = message_from_engine_json(*message);
  auto read = strict ? std::optional(*std::move(strict)) : read_message_loosely(*message);
  if (!read) return RawEntry{json};
  return MessageEntry{std::make_shared<const AgentMessage>(*std::move(read)),
                      members.optional<bool>("terminate")};
}

Result<EntryContent> read_model_change(const Json& json) {
  const Members members(json, "model_change");
  // Both members are needed. Without one the reader fails, and any_entry_from_session_file_json
  // then keeps the line raw.
  auto provider = TRY(members.required<std::string>("provider"));
  auto model_id = TRY(members.required<std::string>("modelId"));
  return ModelChangeEntry{std::move(provider), std::move(model_id)};
}

Result<EntryContent> read_thinking_level(const Json& json) {
  return ThinkingLevelEntry{
      TRY(Members(json, "thinking_level_change").required<std::string>("thinkingLevel"))};
}

Result<EntryContent> read_active_tools(const Json& json) {
  auto names =
      TRY(Members(json, "active_tools_change").required<std::vector<std::string>>("activeToolNames"));
  return ActiveToolsEntry{std::move(names)};
}

Result<EntryContent> read_compaction(const Json& json) {
  const Members members(json, "compaction");
  CompactionEntry entry;
  entry.summary = TRY(members.required<SharedText>("summary"));
  entry.tokens_before = TRY(members.required<int64_t>("tokensBefore"));
  // Without a usable id this is empty, which means that nothing before the compaction is kept.
  entry.first_kept_entry_id = string_member(json, "firstKeptEntryId").value_or("");
  entry.details = members.optional<SharedJson>("details");
  entry.usage = members.optional<Usage>("usage");
  entry.from_hook = members.optional<bool>("fromHook");
  entry.system_message = members.optional<SharedJson>("systemMessage");
  return entry;
}

Result<EntryContent> read_branch_summary(const Json& json) {
  const Members members(json, "branch_summary");
  BranchSummaryEntry entry;
  entry.from_id = TRY(members.required<std::string>("fromId"));
  entry.summary = TRY(members.required<SharedText>("summary"));
  entry.details = members.optional<SharedJson>("details");
  entry.usage = members.optional<Usage>("usage");
  entry.from_hook = members.optional<bool>("fromHook");
  return entry;
}

// Nothing when a choice was taken back, or is written in a way that only its own reader may know.
std::optional<std::vector<std::string>> read_chosen_tools(const Json& data) {
  if (member_or_null(data, "version") != Json(1) || member_or_null(data, "cleared") == Json(true))
    return std::nullopt;
  auto names = from_json<std::vector<std::string>>(member_or_null(data, "tools"));
  if (!names) return std::nullopt;
  // The marker isn't a tool. A list that held nothing else becomes empty, which is still a choice,
  // unlike nullopt.
  std::erase(*names, no_tools_marker);
  return *std::move(names);
}

Result<EntryContent> read_custom(const Json& json) {
  const Members members(json, "custom");
  auto custom_type = TRY(members.required<std::string>("customType"));
  // A tool selection is stored as a custom entry and becomes an ActiveToolsEntry here. One that
  // read_chosen_tools declines goes on as a CustomEntry with its data, so it can be written back.
  if (custom_type == tool_selection_type)
    if (auto names = read_chosen_tools(member_or_null(json, "data")))
      return ActiveToolsEntry{*std::move(names)};
  return CustomEntry{std::move(custom_type), members.optional<SharedJson>("data")};
}

Result<EntryContent> read_content(const Json& json, std::string_view type) {
  static constexpr std::pair<EntryType, Result<EntryContent> (*)(const Json&)> readers[] = {
      {EntryType::message, read_message},
      {EntryType::model_change, read_model_change},
      {EntryType::thinking_level_change, read_thinking_level},
      {EntryType::active_tools_change, read_active_tools},
      {EntryType::compaction, read_compaction},
      {EntryType::branch_summary, read_branch_summary},
      {EntryType::custom, read_custom},
  };
  // The names come from EnumNames, the same that writing uses. "raw" isn't in the table, so an
  // entry with that type ends up raw like an unknown one.
  for (const auto& [known, read] : readers)
    if (type == enum_text(known)) return read(json);
  return RawEntry{json};
}

template <class T>
void add_optional(JsonObject& json, std::string_view key, const std::optional<T>& value) {
  // An absent value leaves no member behind, not even a null.
  if (value) json[key] = to_json(*value);
}

void write_content(JsonObject& json, const MessageEntry& entry) {
  json["message"] = message_to_engine_json(*entry.message);
  add_optional(json, "terminate", entry.terminate);
}
void write_content(JsonObject& json, const ModelChangeEntry& entry) {
  json["provider"] = entry.provider;
  json["modelId"] = entry.model_id;
}
void write_content(JsonObject& json, const ThinkingLevelEntry& entry) {
  json["thinkingLevel"] = entry.thinking_level;
}
void write_content(JsonObject& json, const ActiveToolsEntry& entry) {
  // A copy, as the entry itself is const and the marker must not reach the file.
  std::vector<std::string> names = entry.active_tool_names;
  std::erase(names, no_tools_marker);
  // Replaces the type "active_tools_change" set by the caller. For the tool "read" the data
  // becomes {"version":1,"tools":["read"]}, which read_chosen_tools accepts.
  json["type"] = "custom";
  json["customType"] = tool_selection_type;
  json["data"] = {{"version", 1}, {"tools", to_json(names)}};
}
void write_content(JsonObject& json, const CompactionEntry& entry) {
  json["summary"] = entry.summary.view();
  // An empty id is written as the entry's own, which means the same: compaction "new" gets
  // "firstKeptEntryId":"new". This needs "id" to be in the object already.
  json["firstKeptEntryId"] = entry.first_kept_entry_id.empty() ? json["id"] : Json(entry.first_kept_entry_id);
  json["tokensBefore"] = entry.tokens_before;
  add_optional(json, "details", entry.details);
  add_optional(json, "usage", entry.usage);
  add_optional(json, "fromHook", entry.from_hook);
  add_optional(json, "systemMessage", entry.system_message);
}
void write_content(JsonObject& json, const BranchSummaryEntry& entry) {
  json["fromId"] = entry.from_id;
  json["summary"] = entry.summary.view();
  add_optional(json, "details", entry.details);
  add_optional(json, "usage", entry.usage);
  add_optional(json, "fromHook", entry.from_hook);
}
void write_content(JsonObject& json, const CustomEntry& entry) {
  json["customType"] = entry.custom_type;
  add_optional(json, "data", entry.data);
}
// Its own keys in their order; only its place in the conversation is new.
void write_content(JsonObject& json, const RawEntry& entry) {
  // Works on a copy, as the entry shares its JSON. The value must be an object, which
  // session_entry_to_file_json checks beforehand.
  JsonObject whole = entry.value->get_object();
  whole.erase("seq");
  // The caller's values win over what the object says, so an entry that was given a new id or
  // parent is written with those.
  for (const char* key : {"timestamp", "type", "id", "parentId"}) whole[key] = json[key];
  json = std::move(whole);
}

SessionEntry make_entry(const Json& json, std::string_view id, EntryContent content) {
  // A parent that is null or no string makes the entry a root.
  const auto parent_id = string_member(json, "parentId");
  // Just text in ISO form counts as a time. A number, such as "timestamp":3, gives 0.
  const auto timestamp = string_member(json, "timestamp").and_then(parse_iso_time);
  return {.id = std::string(id),
          .content = std::move(content),
          .parent_id = parent_id ? std::optional(std::string(*parent_id)) : std::nullopt,
          .timestamp = timestamp.value_or(0)};
}

}  // namespace

Result<SessionEntry> entry_from_session_file_json(const Json& json) {
  if (!json.is_object()) return fail(ErrorKind::invalid, "session entry is not an object");
  const auto type = string_member(json, "type");
  if (!type) return fail(ErrorKind::invalid, "session entry missing type");
  const auto id = string_member(json, "id");
  if (!id) return fail(ErrorKind::invalid, "missing id");
  // Fails if a known type lacks a member that it needs, such as a compaction without a summary.
  return make_entry(json, *id, TRY(read_content(json, *type)));
}

Result<SessionEntry> any_entry_from_session_file_json(const Json& json) {
  auto entry = entry_from_session_file_json(json);
  const auto id = string_member(json, "id");
  // Without an id no other entry could name this one as its parent, so the error stands. With one,
  // even a line without a type is kept raw, and its followers keep their parent.
  if (entry || !id) return entry;
  return make_entry(json, *id, RawEntry{json});
}

Result<Json> session_entry_to_file_json(const SessionEntry& entry) {
  const auto* raw = entry.as<RawEntry>();
  // Checked before write_content, which takes the value as an object without asking.
  if (raw && !raw->value->is_object()) return fail(ErrorKind::invalid, "raw entry is not an object");
  // These come first because write_content relies on them: a raw entry copies all four, and a
  // compaction may need the id. A raw object without a type of its own is written with "raw".
  JsonObject json{{"type", raw ? raw->type() : enum_text(entry.type())},
                  {"id", entry.id},
                  {"parentId", entry.parent_id ? Json(*entry.parent_id) : Json(nullptr)},
                  {"timestamp", format_iso_time(entry.timestamp)}};
  std::visit([&](const auto& content) { write_content(json, content); }, entry.content);
  return json;
}

}  // namespace corvid
