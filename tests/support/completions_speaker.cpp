#include <set>

#include "support/model_protocol.h"

namespace corvid::test {
namespace {

class CompletionsSpeaker final : public Speaker {
 public:
  explicit CompletionsSpeaker(const Json& request) : request_(request) {}

  std::string begin() override { return delta({{"role", "assistant"}, {"content", ""}}); }
  std::string begin_block(const Say&) override {
    key_ = "content";
    return "";
  }
  std::string begin_block(const Think&) override {
    key_ = "reasoning_content";
    return "";
  }
  std::string begin_block(const Call& block) override {
    key_ = "";
    ++call_;
    return call_delta({{"index", call_},
                       {"id", block.id},
                       {"type", "function"},
                       {"function", {{"name", block.name}, {"arguments", ""}}}});
  }
  std::string piece(std::string_view text) override {
    if (!key_.empty()) return delta({{key_, text}});
    return call_delta({{"index", call_}, {"function", {{"arguments", text}}}});
  }
  std::string end_block() override { return ""; }
  std::string end(std::string_view ending, const TokenCounts& tokens) override {
    const std::string_view reason = ending == "tool_use" ? "tool_calls" : ending;
    const Json usage{{"prompt_tokens", tokens.input},
                     {"completion_tokens", tokens.output},
                     {"prompt_tokens_details", {{"cached_tokens", tokens.cached}}}};
    std::string bytes = chunk(JsonArray{choice(JsonObject(), Json(reason))}, nullptr);
    if (find_member(request_, "stream_options")) bytes += chunk(JsonArray(), usage);
    return bytes + "data: [DONE]\n\n";
  }

  std::string find_fault() const override {
    std::set<std::string> open;
    for (const Json& message : request_.at("messages").as_array()) {
      const std::string_view role = message.at("role").as_string();
      if (role == "tool") {
        if (open.erase(std::string(message.at("tool_call_id").as_string())) == 0)
          return "messages with role 'tool' must be a response to a preceeding message with 'tool_calls'";
        continue;
      }
      if (!open.empty()) break;
      const Json* calls = find_member(message, "tool_calls");
      if (!calls) continue;
      for (const Json& call : calls->as_array()) {
        const std::string id(call.at("id").as_string());
        if (id.size() > 40) return "tool_calls.id: string too long. Expected a string with maximum length 40";
        open.insert(id);
      }
    }
    return open.empty() ? "" : "An assistant message with 'tool_calls' must be followed by tool messages";
  }

 private:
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
  std::string key_;  // of the delta that the block's text goes to; empty for a call
  int call_ = -1;
};

}  // namespace

std::unique_ptr<Speaker> new_completions_speaker(const Json& request) {
  return std::make_unique<CompletionsSpeaker>(request);
}

}  // namespace corvid::test
