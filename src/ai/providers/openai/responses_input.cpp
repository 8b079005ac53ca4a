#include "ai/providers/openai/responses_input.h"

#include <map>

#include "ai/providers/history.h"
#include "ai/providers/json_members.h"
#include "ai/providers/openai/call.h"
#include "base/text.h"

namespace corvid::openai {
namespace {

enum class Origin : uint8_t { same_model, same_provider, foreign };

Origin origin_of(const AssistantMessage& reply, const Model& model) {
  if (is_own_reply(reply, model)) return Origin::same_model;
  const bool same_provider = reply.provider == model.provider && reply.api == model.api;
  return same_provider ? Origin::same_provider : Origin::foreign;
}

std::string sanitize_id(std::string_view text, std::string_view fallback) {
  std::string id = sanitize_call_id(text);
  id.resize(id.find_last_not_of('_') + 1);
  return id.empty() ? fmt::format("{}_unknown", fallback) : id;
}

struct CallIds {
  std::string call;
  std::string item;  // empty when the service would not know it
};

// What an earlier reply calls "call_1|fc_2" has two ids.
CallIds split_call_id(std::string_view stored, Origin origin, bool takes_text) {
  const size_t bar = stored.find('|');
  const std::string_view item = bar == stored.npos ? "" : stored.substr(bar + 1);
  const bool two_ids = stored.starts_with("call_") && (item.starts_with("fc_") || item.starts_with("ctc_")) &&
                       !item.contains('|');
  if (!two_ids) return {sanitize_id(stored, "call"), ""};
  CallIds ids{sanitize_id(stored.substr(0, bar), "call"), ""};
  const bool function_item = item.starts_with("fc_");
  if (origin == Origin::foreign)
    ids.item = "fc_" + short_text_hash(item);
  else if (takes_text && !(function_item && origin == Origin::same_provider))
    ids.item = sanitize_id(item, "ctc");
  else if (function_item && origin == Origin::same_model)
    ids.item = sanitize_id(item, "fc");
  return ids;
}

std::string message_id(std::string_view id) {
  return id.size() <= 64 ? std::string(id) : "msg_" + short_text_hash(id);
}

class InputWriter {
 public:
  InputWriter(JsonWriter& json, const Model& model, const TextTools& text_tools)
      : json_(json), model_(model), text_tools_(text_tools) {}

  void write(const AgentMessage& message) {
    if (const auto* user = std::get_if<UserMessage>(&message)) write_user(*user);
    if (const auto* result = std::get_if<ToolResultMessage>(&message)) write_result(*result);
    if (const auto* reply = std::get_if<AssistantMessage>(&message)) {
      open_calls_.clear();
      blocks_ = 0;
      if (!reply_failed(*reply)) write_reply(*reply);
      ++replies_;
    }
  }

 private:
  void write_user(const UserMessage& message) {
    const auto write = [&](const auto& write_content) {
      json_.object([&] {
        json_.member("role", "user");
        json_.key("content");
        write_content();
      });
    };
    if (const auto* text = std::get_if<SharedText>(&message.content))
      return write([&] { json_.value(*text); });
    std::vector<Content> replaced;
    const auto& content =
        readable_content(model_, std::get<std::vector<Content>>(message.content), omitted_image, replaced);
    if (!collect_text_parts(content).empty() || has_images(content))
      write([&] {
        json_.array([&] {
          for (const Content& block : content)
            if (!is_needless(block, content)) write_part(block);
        });
      });
  }

  void write_part(const Content& block) {
    if (const auto* text = std::get_if<TextContent>(&block)) write_text_part(text->text);
    if (const auto* image = std::get_if<ImageContent>(&block))
      json_.object([&] {
        json_.member("type", "input_image");
        json_.member("detail", "auto");
        json_.member("image_url", fmt::format("data:{};base64,{}", image->mime_type, image->data.view()));
      });
  }
  void write_text_part(std::string_view text) {
    json_.object([&] {
      json_.member("type", "input_text");
      json_.member("text", text);
    });
  }

  void write_reply(const AssistantMessage& reply) {
    const Origin origin = origin_of(reply, model_);
    const Content* const answer_end = reply.content.data() + size_with_answer(reply.content);
    // The service refuses what it knows by its id without the reasoning that led to it.
    bool keeps_ids = true;
    for (const Content& block : reply.content) {
      if (const auto* text = std::get_if<TextContent>(&block)) write_text(*text, keeps_ids);
      if (const auto* thinking = std::get_if<ThinkingContent>(&block)) {
        const bool as_it_came = origin == Origin::same_model && &block < answer_end;
        write_thinking(*thinking, as_it_came);
        keeps_ids &= as_it_came && can_go_back(*thinking);
      }
      if (const auto* call = std::get_if<ToolCall>(&block)) write_call(*call, origin, keeps_ids);
    }
  }

  std::string next_message_id() {
    const int block = blocks_++;
    return block == 0 ? fmt::format("msg_nimbo_{}", replies_)
                      : fmt::format("msg_nimbo_{}_{}", replies_, block);
  }

  void write_text(const TextContent& block, bool keeps_id) {
    const std::string new_id = next_message_id();
    std::string id = new_id;
    std::string phase;
    if (block.text_signature && !block.text_signature->empty()) {
      id = block.text_signature->str();
      const Json signature = id[0] == '{' ? parse_json(id).value_or(nullptr) : nullptr;
      const auto own_id = string_member(signature, "id");
      if (own_id && integer_member(signature, "v") == 1) {
        id = *own_id;
        phase = string_member(signature, "phase").value_or("");
        if (phase != "commentary" && phase != "final_answer") phase.clear();
      }
    }
    write_message(block.text, keeps_id ? id : new_id, phase);
  }

  void write_message(std::string_view text, std::string_view id, std::string_view phase) {
    json_.object([&] {
      json_.member("type", "message");
      json_.member("role", "assistant");
      json_.array("content", [&] {
        json_.object([&] {
          json_.member("type", "output_text");
          json_.member("text", text);
          json_.array("annotations", [] {});
        });
      });
      json_.member("status", "completed");
      json_.member("id", message_id(id));
      if (!phase.empty()) json_.member("phase", phase);
    });
  }

  void write_thinking(const ThinkingContent& block, bool as_it_came) {
    if (!as_it_came) {
      if (!block.redacted && !is_blank(block.thinking)) write_message(block.thinking, next_message_id(), "");
    } else if (can_go_back(block)) {
      const Json item = parse_json(*block.thinking_signature).value_or(nullptr);
      if (string_member(item, "type") == "reasoning") json_.value(item);
    }
  }

  // Without its content it is only a name for what the service has not stored: see `include`.
  bool can_go_back(const ThinkingContent& block) const {
    return block.thinking_signature &&
           (model_.reasoning || block.thinking_signature->view().contains(R"("encrypted_content":)"));
  }

  void write_call(const ToolCall& call, Origin origin, bool keeps_id) {
    const auto text_tool = text_tools_.find(call.name);
    const bool takes_text = text_tool != text_tools_.end();
    const CallIds ids = split_call_id(call.id, origin, takes_text);
    open_calls_[call.id] = {ids.call, takes_text};
    json_.object([&] {
      json_.member("type", takes_text ? "custom_tool_call" : "function_call");
      json_.member("call_id", ids.call);
      json_.member("name", call.name);
      if (takes_text)
        json_.member("input", string_member(call.arguments, text_tool->second).value_or(""));
      else
        json_.member("arguments", write_json(object_arguments(call)));
      if (keeps_id && !ids.item.empty()) json_.member("id", ids.item);
    });
  }

  void write_result(const ToolResultMessage& result) {
    const OpenCall& call = open_calls_.at(result.tool_call_id);
    json_.object([&] {
      json_.member("type", call.takes_text ? "custom_tool_call_output" : "function_call_output");
      json_.member("call_id", call.id);
      json_.key("output");
      write_output(result.content);
    });
  }

  void write_output(const std::vector<Content>& original) {
    std::vector<Content> replaced;
    const auto& content = readable_content(model_, original, omitted_tool_image, replaced);
    if (!has_images(content)) {
      std::string joined;
      const std::string_view text = text_of(content, joined);
      return json_.value(text.empty() ? "(no tool output)" : text);
    }
    json_.array([&] {
      std::vector<std::string> texts;
      const auto flush = [&] {
        if (!texts.empty()) write_text_part(join(texts, "\n"));
        texts.clear();
      };
      for (const Content& block : content) {
        if (const auto* text = std::get_if<TextContent>(&block); text && !text->text.empty())
          texts.push_back(text->text.str());
        if (!std::holds_alternative<ImageContent>(block)) continue;
        flush();
        write_part(block);
      }
      flush();
    });
  }

  struct OpenCall {
    std::string id;
    bool takes_text;
  };

  JsonWriter& json_;
  const Model& model_;
  const TextTools& text_tools_;
  int replies_ = 0;                             // so far, failed ones included
  int blocks_ = 0;                              // of the reply at hand that became messages
  std::map<std::string, OpenCall> open_calls_;  // of the latest reply, by the conversation's own ids
};

}  // namespace

void write_responses_input(JsonWriter& json, const Model& model, const std::vector<SharedMessage>& messages,
                           const TextTools& text_tools) {
  InputWriter writer(json, model, text_tools);
  json.array([&] {
    for (const SharedMessage& message : pair_tool_results(messages)) writer.write(*message);
  });
}

}  // namespace corvid::openai
