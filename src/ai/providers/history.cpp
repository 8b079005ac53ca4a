/*
 * Turns a stored conversation into one that services accept. `pair_tool_results` walks it once,
 * renames calls through `CallCleaner`, and keeps a list of calls still open, so that each gets one
 * result before the next message that isn't a result. The other functions are small helpers
 * without state that inspect or adapt a single reply, id or list of content.
 */
#include "ai/providers/history.h"

#include <algorithm>
#include <unordered_set>

#include "base/text.h"

namespace corvid {
namespace {

std::string clean_tool_name(std::string_view name) {
  const std::string clean = sanitize_call_id(name);
  return clean.empty() ? "unknown" : clean;
}

// Remembers the ids used so far, so one cleaner must see all replies of a conversation in order.
// New ids depend only on earlier replies, so they stay the same when messages are added at the
// end.
class CallCleaner {
 public:
  /// The reply with calls that every service takes; itself when they do already.
  SharedMessage clean(const SharedMessage& message) {
    const auto& reply = std::get<AssistantMessage>(*message);
    std::shared_ptr<AgentMessage> changed;
    for (size_t i = 0; i < reply.content.size(); ++i) {
      const auto* call = std::get_if<ToolCall>(&reply.content[i]);
      if (!call) continue;
      std::string id = unique_id(call->id), name = clean_tool_name(call->name);
      if (id == call->id && name == call->name) continue;
      // Copied at the first call that needs a change; later ones in the same reply edit that copy.
      // The original is shared and stays untouched.
      if (!changed) changed = std::make_shared<AgentMessage>(*message);
      auto& block = std::get<ToolCall>(std::get<AssistantMessage>(*changed).content[i]);
      block.id = std::move(id);
      block.name = std::move(name);
    }
    return changed ? changed : message;
  }

 private:
  std::string unique_id(const std::string& id) {
    // One protocol joins two ids with "|", and all sanitise other models' ones.
    const std::string key = sanitize_call_id(std::string_view(id).substr(0, id.find('|')));
    // Compares sanitised ids but returns the original, with anything behind "|". A second "read"
    // becomes "read_2", and an empty id "call_2".
    if (!key.empty() && used_.insert(key).second) return id;
    for (size_t number = 2;; ++number) {
      // Cutting the key to 30 characters leaves room for the number within the 64 that
      // `sanitize_call_id` keeps.
      std::string next = fmt::format("{}_{}", key.empty() ? "call" : key.substr(0, 30), number);
      if (used_.insert(next).second) return next;
    }
  }

  std::unordered_set<std::string> used_;
};

SharedMessage missing_result(const ToolCall& call) {
  return std::make_shared<const AgentMessage>(
      ToolResultMessage{.tool_call_id = call.id,
                        .tool_name = call.name,
                        .content = {TextContent{"No result provided"}},
                        .is_error = true});
}

// The result, under the id and name that its call is sent with.
SharedMessage answer(const SharedMessage& message, const ToolCall& call) {
  const auto& result = std::get<ToolResultMessage>(*message);
  // A missing name stays empty here and doesn't become "unknown".
  const std::string name = result.tool_name.empty() ? "" : clean_tool_name(result.tool_name);
  if (result.tool_call_id == call.id && result.tool_name == name) return message;
  ToolResultMessage changed = result;
  changed.tool_call_id = call.id;
  changed.tool_name = name;
  return std::make_shared<const AgentMessage>(std::move(changed));
}

}  // namespace

// If a reply calls a and b, and only b is answered before the user speaks, the order becomes
// reply, result of b, made-up result of a, user.
std::vector<SharedMessage> pair_tool_results(const std::vector<SharedMessage>& messages) {
  std::vector<SharedMessage> paired;
  paired.reserve(messages.size() + 1);
  struct OpenCall {
    std::string_view id;   // as its result names it
    // Points into a message that `paired` shares, so it stays valid when the vector grows.
    const ToolCall* sent;  // as the service gets it
  };
  std::vector<OpenCall> open;  // of the latest reply, without a result yet
  const auto close = [&] {
    for (const OpenCall& call : open) paired.push_back(missing_result(*call.sent));
    open.clear();
  };
  CallCleaner cleaner;
  for (const SharedMessage& message : messages) {
    if (const auto* result = std::get_if<ToolResultMessage>(&*message)) {
      // Takes the first open call with this id and then removes it. If one reply uses an id twice,
      // the second result thus goes to the second call, under its new id.
      const auto call = std::ranges::find(open, std::string_view(result->tool_call_id), &OpenCall::id);
      if (call == open.end()) continue;
      paired.push_back(answer(message, *call->sent));
      open.erase(call);
      continue;
    }
    close();
    const auto* reply = std::get_if<AssistantMessage>(&*message);
    // A failed reply stays in the list but opens no calls, so results that follow it match nothing
    // and are dropped.
    const bool calls = reply && !reply_failed(*reply);
    paired.push_back(calls ? cleaner.clean(message) : message);
    if (!calls) continue;
    const auto& sent = std::get<AssistantMessage>(*paired.back()).content;
    // Cleaning keeps the number and order of blocks, so index i is the same call in both. Results
    // name the original id, hence the lookup key comes from `reply`.
    for (size_t i = 0; i < sent.size(); ++i)
      if (const auto* call = std::get_if<ToolCall>(&sent[i]))
        open.push_back({std::get<ToolCall>(reply->content[i]).id, call});
  }
  close();
  return paired;
}

bool reply_failed(const AssistantMessage& reply) {
  return reply.stop_reason == StopReason::error || reply.stop_reason == StopReason::aborted;
}

bool is_own_reply(const AssistantMessage& reply, const Model& model) {
  return reply.provider == model.provider && reply.api == model.api && reply.model == model.id;
}

std::string sanitize_call_id(std::string_view id) {
  std::string sanitized;
  for (const char c : first_chars(id, 64)) {
    const bool keep = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    // Bytes that continue a UTF-8 character are skipped, so "é" gives one "_" and not two.
    const bool continues_character = (c & 0xC0) == 0x80;
    if (!continues_character) sanitized += keep ? c : '_';
  }
  return sanitized;
}

const Json& object_arguments(const ToolCall& call) {
  // Static because the function returns a reference, which must outlive the call.
  static const Json nothing = JsonObject();
  const Json& arguments = call.arguments;
  return arguments.is_object() ? arguments : nothing;
}

size_t size_with_answer(const std::vector<Content>& reply) {
  const auto answers = [](const Content& block) {
    const auto* text = std::get_if<TextContent>(&block);
    return text ? !is_blank(text->text) : std::holds_alternative<ToolCall>(block);
  };
  // Searches from the end: text, call, thinking gives 2. Without any answer the search ends at
  // `rend()` and the size is 0.
  return reply.rend() - std::find_if(reply.rbegin(), reply.rend(), answers);
}

bool reads_images(const Model& model) {
  return std::ranges::find(model.input, InputModality::image) != model.input.end();
}

// The result refers to `content` or to `replaced`, so both must outlive it. They must be different
// vectors, since `replaced` is cleared before `content` is read.
const std::vector<Content>& readable_content(const Model& model, const std::vector<Content>& content,
                                             std::string_view note, std::vector<Content>& replaced) {
  if (reads_images(model) || !has_images(content)) return content;
  replaced.clear();
  for (const Content& block : content) {
    if (!std::holds_alternative<ImageContent>(block)) {
      replaced.push_back(block);
      continue;
    }
    const auto* last = replaced.empty() ? nullptr : std::get_if<TextContent>(&replaced.back());
    if (!last || last->text != note) replaced.push_back(TextContent{note});
  }
  return replaced;
}

bool is_needless(const Content& block, const std::vector<Content>& content) {
  const auto says_nothing = [](const Content& block) {
    const auto* text = std::get_if<TextContent>(&block);
    return text && text->text.empty();
  };
  // If all blocks are empty texts, none is needless; otherwise dropping them would leave no
  // content.
  return says_nothing(block) && !std::ranges::all_of(content, says_nothing);
}

// A single text is returned as a view into `content` and leaves `joined` alone; with none or
// several the view points into `joined`.
std::string_view text_of(const std::vector<Content>& content, std::string& joined) {
  const auto parts = collect_text_parts(content);
  if (parts.size() == 1) return parts[0];
  return joined = join_text_parts(content, "\n");
}

bool is_blank(std::string_view text) {
  return trim(text).empty();
}

}  // namespace corvid
