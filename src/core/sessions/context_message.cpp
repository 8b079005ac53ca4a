/*
 * Turns one stored session entry into the JSON that the console shows, or into a shortened copy
 * for lists. entry_context_message picks a builder by the entry's type and gives nothing for types
 * it doesn't know; entry_preview keeps the entry's shape and cuts its texts instead. Both take the
 * entry by value, so the helpers may move parts out of it or edit it in place. No state is kept
 * between calls.
 */
#include "core/sessions/context_message.h"

#include "base/text.h"
#include "base/time.h"

namespace corvid {
namespace {

constexpr size_t thinking_preview = 240;

JsonObject* object_member(JsonObject& object, std::string_view key) {
  Json* member = object.if_contains(key);
  return member ? member->if_object() : nullptr;
}

// A member that is there wins even when it is null; `otherwise` stands in for a missing key only.
Json copy_or(const JsonObject& object, std::string_view key, Json otherwise) {
  const Json* member = object.if_contains(key);
  return member ? *member : std::move(otherwise);
}

/// When the message was said, else when it was written down.
Json entry_time(const JsonObject& entry) {
  const Json* message = entry.if_contains("message");
  const Json* said = message ? find_member(*message, "timestamp") : nullptr;
  // The message's own time counts only as an integer and is passed on unchanged. Anything else
  // falls back to the entry's ISO time, and without that the result is null.
  if (said && said->is_int64()) return *said;
  const Json* written = entry.if_contains("timestamp");
  const auto time = written && written->is_string() ? parse_iso_time(written->get_string()) : std::nullopt;
  return time ? Json(*time) : Json();
}

/// Older programs name a call's parts otherwise.
void name_tool_call_parts(JsonObject& call) {
  // The right side is evaluated before `call[...]` adds the key, so a missing key is still seen as
  // missing. The new name wins over the old: {"id":"7","name":"ls"} gains toolCallId "7" and
  // toolName "ls", and keeps its old members.
  call["toolCallId"] = copy_or(call, "toolCallId", copy_or(call, "id", ""));
  call["toolName"] = copy_or(call, "toolName", copy_or(call, "name", ""));
  Json input = copy_or(call, "input", copy_or(call, "arguments", JsonObject()));
  // Input that is no object, such as a string of arguments, becomes an empty object, so a reader
  // can count on the kind.
  call["input"] = input.is_object() ? std::move(input) : JsonObject();
}

/// Its bytes and type stand in `source` or, as agents write them, in the block itself.
void defer_image(JsonObject& block, size_t index, const std::string& session_id, std::string_view entry_id) {
  // The block's own type counts only when there is no `source`. A source of another kind than
  // base64 leaves `type` empty, and the block stays as it is.
  const Json* source = block.if_contains("source");
  const Json* own_type = block.if_contains("mimeType");
  std::optional<std::string_view> type;
  if (source && string_member(*source, "type") == "base64")
    type = string_member(*source, find_member(*source, "media_type") ? "media_type" : "mimeType");
  else if (!source && block.contains("data") && own_type && own_type->is_string())
    type = own_type->get_string();
  // Images of other types keep their bytes in the message.
  constexpr std::string_view shown[] = {"image/jpeg", "image/webp", "image/png", "image/gif"};
  if (!type || std::ranges::find(shown, *type) == std::end(shown)) return;
  const std::string url = fmt::format("/api/sessions/{}/entries/{}/tool-result-image?blockIndex={}",
                                      percent_encode(session_id), percent_encode(entry_id), index);
  // `type` may point into the old source, so the address takes its copy before the assignment to
  // `source` destroys that.
  JsonObject address{{"type", "url"}, {"media_type", *type}, {"url", url}};
  block["source"] = std::move(address);
  if (block.contains("data")) block.stable_erase(block.find("data"));
}

// Trims the text and keeps its first 240 characters: 300 characters become 240 with `deferred`
// true, while 240 stay whole with `deferred` false. A missing text becomes an empty one.
void defer_thinking(JsonObject& block) {
  const Json* thinking = block.if_contains("thinking");
  const std::string_view text = thinking && thinking->is_string() ? trim(thinking->get_string()) : "";
  const std::string_view beginning = first_chars(text, thinking_preview);
  const bool is_cut = beginning.size() < text.size();
  block["thinking"] = std::string(trim_end(beginning));
  block["deferred"] = is_cut;
}

std::optional<Json> show_message(JsonObject& entry, const ContextMessageOptions& options) {
  Json* held = entry.if_contains("message");
  if (!held || !held->is_object()) return std::nullopt;
  // Only the message is moved out; the entry's `id` is still needed below for the addresses of
  // images.
  Json value = std::move(*held);
  JsonObject* message = &value.get_object();
  const std::string role(string_member(value, "role").value_or(""));
  if (role == "system") return std::nullopt;
  Json* content = message->if_contains("content");
  // An assistant's plain string becomes one text block. For other roles a string is returned as it
  // is by the next check.
  if (content && content->is_string() && role == "assistant")
    *content = JsonArray{JsonObject{{"type", "text"}, {"text", std::move(*content)}}};
  if (!content || !content->is_array()) return value;

  const Json* id = entry.if_contains("id");
  // `i` counts all elements, also those skipped for not being objects, so that blockIndex is the
  // place in the content as stored.
  for (size_t i = 0; i < content->get_array().size(); i++) {
    JsonObject* block = content->get_array()[i].if_object();
    if (!block) continue;
    // A copy, because the edits below may add members to the block and so move the string that a
    // view would point into.
    const std::string type(string_member(content->get_array()[i], "type").value_or(""));
    if (type == "toolCall" && role == "assistant") name_tool_call_parts(*block);
    // Without a string id no address can be made, and the image keeps its bytes.
    if (type == "image" && role == "toolResult" && options.defer_media && id && id->is_string())
      defer_image(*block, i, options.session_id, id->get_string());
    if (type == "thinking" && options.defer_thinking) defer_thinking(*block);
  }
  return value;
}

Json show_compaction(const JsonObject& entry) {
  return {{"role", "custom"},
          {"customType", "compaction"},
          {"content", copy_or(entry, "summary", "")},
          {"display", true},
          {"details",
           {{"tokensBefore", copy_or(entry, "tokensBefore", nullptr)},
            {"firstKeptEntryId", copy_or(entry, "firstKeptEntryId", nullptr)}}},
          {"timestamp", entry_time(entry)}};
}

std::optional<Json> show_branch_summary(const JsonObject& entry) {
  const Json* summary = entry.if_contains("summary");
  // An empty summary is treated like a missing one: the entry isn't shown.
  if (!summary || !summary->is_string() || summary->get_string().empty()) return std::nullopt;
  std::string text = "*The conversation briefly explored another branch and returned with this summary:*\n\n";
  text += summary->get_string();
  return Json{{"role", "user"}, {"content", text}, {"timestamp", entry_time(entry)}};
}

Json show_custom_message(const JsonObject& entry) {
  return {{"role", "custom"},
          {"customType", copy_or(entry, "customType", nullptr)},
          {"content", copy_or(entry, "content", nullptr)},
          {"display", copy_or(entry, "display", true)},
          {"details", copy_or(entry, "details", nullptr)},
          {"timestamp", entry_time(entry)}};
}

// Counts characters, not bytes, and adds marks only when it cuts: with a limit of 5, "abcdefgh"
// becomes "abcde" with `truncated` true and `fullLength` 8.
void shorten_text(JsonObject& object, std::string_view key, size_t limit) {
  Json* text = object.if_contains(key);
  if (!text || !text->is_string()) return;
  const size_t length = count_chars(text->get_string());
  if (length <= limit) return;
  *text = std::string(first_chars(text->get_string(), limit));
  // The marks come after the last use of `text`, since adding members may move the object's
  // storage and leave that pointer dangling.
  object["truncated"] = true;
  object["fullLength"] = length;
}

void shorten_block(JsonObject& block, size_t limit) {
  const Json* type = block.if_contains("type");
  if (!type || !type->is_string()) return;
  if (type->get_string() == "text") {
    shorten_text(block, "text", limit);
  } else if (type->get_string() == "image") {
    // Image bytes go whatever the limit is, from the source as well as from the block itself.
    if (JsonObject* source = object_member(block, "source"); source && source->contains("data"))
      source->stable_erase(source->find("data"));
    if (block.contains("data")) block.stable_erase(block.find("data"));
    block["deferred"] = true;
  } else if (type->get_string() == "thinking") {
    shorten_text(block, "thinking", limit);
    // Set even when the text was short enough, unlike in defer_thinking; `truncated` tells whether
    // it was cut.
    block["deferred"] = true;
  }
}

/// False when there is no content to shorten.
bool shorten_content(JsonObject& holder, size_t limit) {
  Json* content = holder.if_contains("content");
  if (!content || (!content->is_string() && !content->is_array())) return false;
  if (content->is_string()) {
    // A block is made on trial, to carry the marks. The string is replaced by an array only when
    // it was cut, so short content keeps its form.
    JsonObject block{{"type", "text"}, {"text", *content}};
    shorten_text(block, "text", limit);
    if (block.contains("truncated")) *content = JsonArray{std::move(block)};
    return true;
  }
  for (Json& block : content->get_array())
    if (block.is_object()) shorten_block(block.get_object(), limit);
  return true;
}

// `depth` bounds the recursion. Starting with 4 at `details`, a text at details.a.b.c is still
// cut, but one at details.a.b.c.d is left whole.
bool shorten_all_texts(Json& value, size_t limit, int depth) {
  if (depth == 0) return false;
  bool shortened = false;
  if (value.is_string() && count_chars(value.get_string()) > limit) {
    value = std::string(first_chars(value.get_string(), limit));
    return true;
  }
  // `|=` doesn't short-circuit, so the elements after the first shortened one are visited as well.
  if (value.is_array())
    for (Json& element : value.get_array()) shortened |= shorten_all_texts(element, limit, depth - 1);
  if (value.is_object())
    for (auto& member : value.get_object()) shortened |= shorten_all_texts(member.value(), limit, depth - 1);
  return shortened;
}

}  // namespace

std::optional<Json> entry_context_message(Json entry, const ContextMessageOptions& options) {
  if (!entry.is_object()) return std::nullopt;
  const auto type = string_member(entry, "type");
  if (type == "message") return show_message(entry.get_object(), options);
  if (type == "compaction") return show_compaction(entry.get_object());
  if (type == "branch_summary") return show_branch_summary(entry.get_object());
  if (type == "custom_message") return show_custom_message(entry.get_object());
  return std::nullopt;
}

Json entry_preview(Json entry, size_t limit) {
  if (!entry.is_object()) return entry;
  JsonObject* message = object_member(entry.get_object(), "message");
  // Entries without a message, or whose message has no usable content, may hold content
  // themselves, as custom messages do.
  if (!message || !shorten_content(*message, limit)) shorten_content(entry.get_object(), limit);
  Json* details = message ? message->if_contains("details") : nullptr;
  // Details that are a bare string or an array are cut too, but have no place for the mark.
  if (details && shorten_all_texts(*details, limit, 4) && details->is_object())
    details->get_object()["previewTruncated"] = true;
  return entry;
}

}  // namespace corvid
