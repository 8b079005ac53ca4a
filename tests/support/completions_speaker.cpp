/*
 * Speaks the server's side of streamed chat completions, with the differences of three services
 * chosen by the request's target. begin_block sets key_, which decides whether piece writes into a
 * member of the delta or into the arguments of the current call. What the service sends along with
 * a call, such as a signature, is what find_fault expects back in the next request. find_fault
 * reads only the request and the target's flags, and returns an empty string when it has nothing
 * to object to.
 */
#include <algorithm>
#include <set>

#include "support/model_protocol.h"

namespace corvid::test {
namespace {

class CompletionsSpeaker final : public Speaker {
 public:
  // The prefixes exclude one another, so at most one flag is set; a target that matches none gets
  // the plain protocol.
  CompletionsSpeaker(const Json& request, std::string_view target)
      : request_(request),
        is_mistral_(target.starts_with("http://api.mistral.ai/")),
        is_google_(target.starts_with("http://generativelanguage.googleapis.com/")),
        is_openrouter_(target.starts_with("http://openrouter.ai/")) {}

  std::string begin() override { return delta({{"role", "assistant"}, {"content", ""}}); }
  std::string begin_block(const Say&) override {
    // Nothing is sent yet: the stream has no event for the start of a text block, and the key in
    // the next delta shows what it is.
    key_ = "content";
    return "";
  }
  std::string begin_block(const Think&) override {
    key_ = "reasoning_content";
    return "";
  }
  std::string begin_block(const Call& block) override {
    // An empty key sends the pieces that follow to call_delta.
    key_ = "";
    ++call_;
    // For Mistral only the last nine characters of the id are used, the length that find_fault
    // demands: "call_abc123456" becomes "abc123456". The id must have at least nine, or substr
    // throws.
    Json call{{"index", call_},
              {"id", is_mistral_ ? block.id.substr(block.id.size() - 9) : block.id},
              {"type", "function"},
              {"function", {{"name", block.name}, {"arguments", ""}}}};
    if (is_google_) call.get_object()["extra_content"] = signature;
    std::string details;
    // The details go out in chunks of their own, ahead of the call that they belong to.
    if (is_openrouter_)
      for (const Json& detail : sent_details) details += delta({{"reasoning_details", JsonArray{detail}}});
    return details + call_delta(call);
  }
  std::string piece(std::string_view text) override {
    if (!key_.empty()) return delta({{key_, text}});
    // Later pieces name the call by its index alone; id and name were sent once, in begin_block.
    return call_delta({{"index", call_}, {"function", {{"arguments", text}}}});
  }
  std::string end_block() override { return ""; }
  std::string end(std::string_view ending, const TokenCounts& tokens) override {
    const std::string_view reason = ending == "tool_use" ? "tool_calls" : ending;
    // The prompt count includes the cached tokens: an input of 100 with 20 cached is sent as 100
    // and 20.
    const Json usage{{"prompt_tokens", tokens.input},
                     {"completion_tokens", tokens.output},
                     {"prompt_tokens_details", {{"cached_tokens", tokens.cached}}}};
    std::string bytes = chunk(JsonArray{choice(JsonObject(), Json(reason))}, nullptr);
    // Only the presence of stream_options counts, not what it holds. The usage comes in a chunk
    // without choices, after the one with the finish reason.
    if (find_member(request_, "stream_options")) bytes += chunk(JsonArray(), usage);
    return bytes + "data: [DONE]\n\n";
  }

  std::string find_fault() const override {
    for (const char* unknown : {"stream_options", "max_completion_tokens"})
      if (is_mistral_ && find_member(request_, unknown)) return "Extra inputs are not permitted";
    std::set<std::string> open;
    std::string_view last_role;
    bool faulty_turn = false;  // only the one that goes on counts
    for (const Json& message : request_.at("messages").as_array()) {
      const std::string_view role = message.at("role").as_string();
      if (is_mistral_ && role == "user" && last_role == "tool")
        return "Unexpected role 'user' after role 'tool'";
      last_role = role;
      // A user message starts a new turn, so signatures missing from earlier turns are forgiven.
      if (role == "user") faulty_turn = false;
      if (role == "tool") {
        if (open.erase(std::string(message.at("tool_call_id").as_string())) == 0)
          return "messages with role 'tool' must be a response to a preceeding message with 'tool_calls'";
        continue;
      }
      // Another message came while calls were still unanswered. Leaving the loop keeps them in
      // open, and the checks after it report them, though a faulty turn is named first.
      if (!open.empty()) break;
      const Json* calls = find_member(message, "tool_calls");
      if (!calls) continue;
      // The details must come back in joined form, not as the chunks in which they were sent.
      faulty_turn |= is_openrouter_ && member_or_null(message, "reasoning_details") != joined_details;
      for (const Json& call : calls->as_array()) {
        const std::string id(call.at("id").as_string());
        // Each call of the message has to bring the signature back, not just the first.
        faulty_turn |= is_google_ && member_or_null(call, "extra_content") != signature;
        if (is_mistral_ && (id.size() != 9 || !std::ranges::all_of(id, isalnum)))
          return "Tool call id must be a-z, A-Z, 0-9, with a length of 9.";
        // An id of 40 characters passes and one of 41 does not.
        if (id.size() > 40) return "tool_calls.id: string too long. Expected a string with maximum length 40";
        open.insert(id);
      }
    }
    if (faulty_turn) return "Function call is missing a thought_signature or its reasoning details";
    return open.empty() ? "" : "An assistant message with 'tool_calls' must be followed by tool messages";
  }

 private:
  // What these services want back with a model's own calls.
  static inline const Json signature{{"google", {{"thought_signature", "c2ln"}}}};
  static inline const JsonArray sent_details{
      Json{{"type", "reasoning.text"}, {"text", "Let me "}, {"index", 0}},
      Json{{"type", "reasoning.text"}, {"text", "look"}, {"index", 0}, {"signature", "s"}},
      Json{{"type", "reasoning.encrypted"}, {"data", "d"}, {"index", 0}, {"format", nullptr}}};
  // The texts "Let me " and "look" become one entry, which takes over the signature; the encrypted
  // entry stays as it was. It copies from sent_details and so must be defined after it.
  static inline const JsonArray joined_details{
      Json{{"type", "reasoning.text"}, {"text", "Let me look"}, {"index", 0}, {"signature", "s"}},
      sent_details[2]};

  // The usage is null in each chunk but the one that end may add.
  std::string chunk(const JsonArray& choices, const Json& usage) const {
    return sse_event("", {{"id", "chatcmpl-1"},
                          {"object", "chat.completion.chunk"},
                          {"model", request_.at("model")},
                          {"choices", choices},
                          {"usage", usage}});
  }
  static Json choice(const Json& delta, const Json& finish_reason) {
    return {{"index", 0}, {"delta", delta}, {"finish_reason", finish_reason}};
  }
  std::string delta(const Json& delta) const { return chunk(JsonArray{choice(delta, nullptr)}, nullptr); }
  std::string call_delta(const Json& call) const {
    return delta(JsonObject{{"tool_calls", JsonArray{call}}});
  }

  const Json request_;
  const bool is_mistral_, is_google_, is_openrouter_;
  std::string key_;  // of the delta that the block's text goes to; empty for a call
  int call_ = -1;
};

}  // namespace

std::unique_ptr<Speaker> new_completions_speaker(const Json& request, std::string_view target) {
  return std::make_unique<CompletionsSpeaker>(request, target);
}

}  // namespace corvid::test
