/*
 * Speaks the server's side of Anthropic's streamed messages, as strings of events. A reply is made
 * by calling begin, then begin_block, piece and end_block for each block, then end. The private
 * begin_block leaves the index, delta type and key that piece and end_block read, so only one
 * block can be open at a time. find_fault stands apart from that path: it reads the request alone
 * and returns the first fault that it meets, or an empty string.
 */
#include <set>

#include "support/model_protocol.h"

namespace corvid::test {
namespace {

class AnthropicSpeaker final : public Speaker {
 public:
  explicit AnthropicSpeaker(const Json& request) : request_(request) {}

  std::string begin() override {
    return sse_event("message_start", {{"type", "message_start"},
                                       {"message",
                                        {{"id", "msg_1"},
                                         {"type", "message"},
                                         {"role", "assistant"},
                                         {"model", request_.at("model")},
                                         {"content", JsonArray()},
                                         {"stop_reason", nullptr},
                                         {"usage", {{"input_tokens", 1}, {"output_tokens", 1}}}}}}) +
           sse_event("ping", {{"type", "ping"}});
  }
  std::string begin_block(const Say&) override {
    return begin_block({{"type", "text"}, {"text", ""}}, "text_delta", "text");
  }
  std::string begin_block(const Think& block) override {
    // Kept until end_block, because the signature goes out as a delta of its own after the
    // thinking text.
    signature_ = block.signature;
    return begin_block({{"type", "thinking"}, {"thinking", ""}, {"signature", ""}}, "thinking_delta",
                       "thinking");
  }
  std::string begin_block(const Call& block) override {
    return begin_block(
        {{"type", "tool_use"}, {"id", block.id}, {"name", block.name}, {"input", JsonObject()}},
        "input_json_delta", "partial_json");
  }
  std::string piece(std::string_view text) override {
    // For a call this gives {"type": "input_json_delta", "partial_json": text}, so the arguments
    // travel as pieces of JSON text.
    return delta({{"type", delta_type_}, {delta_key_, text}});
  }
  std::string end_block() override {
    std::string bytes;
    if (!signature_.empty()) bytes = delta({{"type", "signature_delta"}, {"signature", signature_}});
    // Cleared so that a text or call block that follows a signed one does not send the signature
    // again.
    signature_.clear();
    return bytes + sse_event("content_block_stop", {{"type", "content_block_stop"}, {"index", index_}});
  }
  std::string end(std::string_view ending, const TokenCounts& tokens) override {
    // "stop" and "length" are renamed; any other ending, such as "tool_use", goes out as it is.
    const std::string_view reason = ending == "stop"     ? "end_turn"
                                    : ending == "length" ? "max_tokens"
                                                         : ending;
    // Here the input count leaves out what came from the cache: an input of 100 with 20 cached is
    // sent as 80 and 20.
    return sse_event("message_delta", {{"type", "message_delta"},
                                       {"delta", {{"stop_reason", reason}, {"stop_sequence", nullptr}}},
                                       {"usage",
                                        {{"input_tokens", tokens.input - tokens.cached},
                                         {"cache_read_input_tokens", tokens.cached},
                                         {"output_tokens", tokens.output}}}}) +
           sse_event("message_stop", {{"type", "message_stop"}});
  }

  std::string find_fault() const override {
    const Json* thinking = find_member(request_, "thinking");
    const Json* budget = thinking ? find_member(*thinking, "budget_tokens") : nullptr;
    // A request without thinking or without a budget passes; 1023 is refused and 1024 accepted.
    if (budget && budget->as_int64() < 1024)
      return "thinking.enabled.budget_tokens: Input should be greater than or equal to 1024";
    std::set<std::string> open;  // calls that the next message must answer
    for (const Json& message : request_.at("messages").as_array()) {
      // Plain text has no blocks to check, but while calls are open it falls through to the next
      // check and is refused, since it cannot hold their results.
      if (message.at("content").is_string() && open.empty()) continue;
      std::set<std::string> calls;
      if (!message.at("content").is_array()) return "tool_use ids were found without tool_result blocks";
      for (const Json& block : message.at("content").as_array()) {
        const std::string_view type = block.at("type").as_string();
        if (type == "text" && block.at("text").as_string().empty())
          return "text content blocks must be non-empty";
        if (type == "tool_use") {
          const std::string id(block.at("id").as_string());
          if (!is_plain_id(id)) return "tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'";
          // The set is new for each message, so ids have to be unique within one message only.
          if (!calls.insert(id).second) return "tool_use ids must be unique";
        }
        // Erasing answers the call, so a second result for the same id is refused just like one
        // for an id that was never open.
        if (type == "tool_result" && open.erase(std::string(block.at("tool_use_id").as_string())) == 0)
          return "unexpected tool_use_id found in tool_result blocks";
      }
      // After calls a and b, a message that holds only the result of a leaves b here and is
      // refused.
      if (!open.empty()) return "tool_use ids were found without tool_result blocks immediately after";
      open = std::move(calls);
    }
    // Calls in the last message have no next message to answer them, so they are a fault as well.
    return open.empty() ? "" : "tool_use ids were found without tool_result blocks immediately after";
  }

 private:
  std::string begin_block(const Json& block, std::string_view delta_type, std::string_view delta_key) {
    // Starts from -1, so the first block has index 0; blocks of all kinds share the count.
    ++index_;
    delta_type_ = delta_type;
    delta_key_ = delta_key;
    return sse_event("content_block_start",
                     {{"type", "content_block_start"}, {"index", index_}, {"content_block", block}});
  }
  std::string delta(const Json& delta) const {
    return sse_event("content_block_delta",
                     {{"type", "content_block_delta"}, {"index", index_}, {"delta", delta}});
  }

  const Json request_;
  int index_ = -1;
  // Views of the string literals that the begin_block overloads pass; anything shorter-lived would
  // dangle by the time piece reads it.
  std::string_view delta_type_, delta_key_;
  std::string signature_;
};

}  // namespace

std::unique_ptr<Speaker> new_anthropic_speaker(const Json& request) {
  return std::make_unique<AnthropicSpeaker>(request);
}

}  // namespace corvid::test
