/*
 * Plays the model's side of the Responses API: it turns a scripted reply into server-sent events,
 * and checks whether the service would accept the request's input. A reply runs from begin()
 * through blocks to end(), and each block through begin_block(), any number of piece() calls and
 * end_block(). The open block lives in item_ and text_; end_block() moves it to output_, which
 * end() sends once more as a whole. find_fault() reads only the request and can be called apart
 * from that order.
 */
#include <set>

#include "support/model_protocol.h"

namespace corvid::test {
namespace {

// One item is open at a time. Until it is finished it isn't in output_, so output_.size() is its
// index: after two finished items, the events of the third say output_index 2.
class ResponsesSpeaker final : public Speaker {
 public:
  explicit ResponsesSpeaker(const Json& request) : request_(request) {}

  std::string begin() override { return event("response.created", {{"response", response("in_progress")}}); }
  std::string begin_block(const Say&) override {
    return begin_item({{"type", "message"}, {"role", "assistant"}, {"content", JsonArray()}}, "msg",
                      "response.output_text.delta");
  }
  std::string begin_block(const Think& block) override {
    // Kept until end_block(), since only the finished item carries it, and only if the request
    // asked for it.
    signature_ = block.signature;
    return begin_item({{"type", "reasoning"}, {"summary", JsonArray()}}, "rs",
                      "response.reasoning_summary_text.delta");
  }
  std::string begin_block(const Call& block) override {
    // The request's own tool list decides the form of the call: a tool of type custom gets its
    // text in input, others in arguments.
    const bool plain = takes_plain_text(block.name);
    return begin_item(
        {{"type", plain ? "custom_tool_call" : "function_call"},
         {"call_id", block.id},
         {"name", block.name},
         {plain ? "input" : "arguments", ""}},
        plain ? "ctc" : "fc",
        plain ? "response.custom_tool_call_input.delta" : "response.function_call_arguments.delta");
  }
  std::string piece(std::string_view text) override {
    // Gathered as well as sent, because the finished item repeats the whole text.
    text_ += text;
    return event(delta_event_,
                 {{"item_id", item_.at("id")}, {"output_index", output_.size()}, {"delta", text}});
  }
  std::string end_block() override {
    const std::string_view type = item_.at("type").as_string();
    if (type == "message") {
      item_["content"] = JsonArray{{{"type", "output_text"}, {"text", text_}, {"annotations", JsonArray()}}};
    } else if (type == "reasoning") {
      item_["summary"] = JsonArray{{{"type", "summary_text"}, {"text", text_}}};
      if (reasoning_is_included()) item_["encrypted_content"] = signature_;
    } else {
      // Here the type is function_call or custom_tool_call, and the text goes into the member that
      // begin_block() had left empty.
      item_[type == "function_call" ? "arguments" : "input"] = text_;
    }
    // Taken before the push, which would make it one too high and unlike the index in the item's
    // earlier events.
    const size_t index = output_.size();
    output_.push_back(item_);
    return event("response.output_item.done", {{"output_index", index}, {"item", item_}});
  }
  std::string end(std::string_view ending, const TokenCounts& tokens) override {
    // An ending that isn't listed here is itself the status: "failed" gives the event
    // response.failed with status failed.
    const std::string_view status = ending == "stop" || ending == "tool_use" ? "completed"
                                    : ending == "length"                     ? "incomplete"
                                                                             : ending;
    Json done = response(status);
    done.as_object()["output"] = output_;
    // Cached tokens are a part of the input and aren't added again: 100 input, 80 of them cached,
    // and 20 output make a total of 120.
    done.as_object()["usage"] = {{"input_tokens", tokens.input},
                                 {"input_tokens_details", {{"cached_tokens", tokens.cached}}},
                                 {"output_tokens", tokens.output},
                                 {"total_tokens", tokens.input + tokens.output}};
    return event(fmt::format("response.{}", status), {{"response", done}});
  }

  // Returns the first fault as the service's message, or an empty text. Items are taken in order
  // and open holds the calls still without output, so an output before its call is a fault, and so
  // is a second output for the same call. Call a, call b, output a leaves b open, which is a fault
  // at the end.
  std::string find_fault() const override {
    std::set<std::string> open, ids;
    for (const Json& item : request_.at("input").as_array()) {
      const std::string_view type = string_member(item, "type").value_or("message");
      const auto id = string_member(item, "id");
      if (id && !is_plain_id(*id)) return "input.id: only letters, numbers, underscores or dashes, up to 64";
      if (id && !ids.emplace(*id).second) return "Duplicate item found";
      // Reasoning without its encrypted content can only be looked up by the service, which needs
      // a stored response.
      if (type == "reasoning" && !find_member(item, "encrypted_content") && !is_stored())
        return "Item not found. Items are not persisted when `store` is set to false";
      if (type.ends_with("_call")) {
        const std::string call(item.at("call_id").as_string());
        if (!is_plain_id(call)) return "input.call_id: string too long or with characters out of place";
        open.insert(call);
      }
      if (type.ends_with("_call_output") && open.erase(std::string(item.at("call_id").as_string())) == 0)
        return "No tool call found for function call output";
    }
    return open.empty() ? "" : "No tool output found for function call";
  }

 private:
  // The type stands both in the event's name and in its data. The sequence number starts at 0 and
  // grows by one with each event of the reply.
  std::string event(std::string_view type, JsonObject data) {
    data["type"] = type;
    data["sequence_number"] = number_++;
    return sse_event(type, data);
  }
  Json response(std::string_view status) const {
    return {{"id", "resp_1"}, {"status", status}, {"model", request_.at("model")}, {"output", JsonArray()}};
  }
  // Only a view of delta_event is kept, so its text must outlive the item; the callers pass
  // literals.
  std::string begin_item(JsonObject item, std::string_view id_prefix, std::string_view delta_event) {
    item["id"] = new_id(id_prefix);
    item_ = std::move(item);
    delta_event_ = delta_event;
    text_.clear();
    return event("response.output_item.added", {{"output_index", output_.size()}, {"item", item_}});
  }
  // A request that doesn't mention store counts as stored; only an explicit false turns it off.
  bool is_stored() const {
    const Json* store = find_member(request_, "store");
    return !store || *store != false;
  }
  bool reasoning_is_included() const {
    const Json* include = find_member(request_, "include");
    // The quotes in the pattern make it match a whole string, not a part of a longer one.
    return include && write_json(*include).contains("\"reasoning.encrypted_content\"");
  }
  // The first tool of that name decides. A name that isn't in the list makes an ordinary function
  // call.
  bool takes_plain_text(std::string_view name) const {
    const Json* tools = find_member(request_, "tools");
    if (!tools) return false;
    for (const Json& tool : tools->as_array())
      if (string_member(tool, "name") == name) return string_member(tool, "type") == "custom";
    return false;
  }

  const Json request_;
  int number_ = 0;
  JsonObject item_;
  JsonArray output_;
  std::string_view delta_event_;
  std::string text_, signature_;
};

}  // namespace

std::unique_ptr<Speaker> new_responses_speaker(const Json& request) {
  return std::make_unique<ResponsesSpeaker>(request);
}

}  // namespace corvid::test
