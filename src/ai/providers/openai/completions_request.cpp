#include "ai/providers/openai/completions_request.h"

#include <algorithm>
#include <cctype>

#include "ai/providers/endpoint.h"
#include "ai/providers/history.h"
#include "ai/providers/openai/call.h"
#include "ai/providers/output_room.h"
#include "ai/providers/send.h"
#include "ai/providers/thinking.h"
#include "http/proxy.h"

namespace corvid::openai {
namespace {

// Services take no longer ones, and Mistral's own only what looks like its own.
std::string short_call_id(const std::string& id, Maker maker) {
  if (maker != Maker::mistral) return id.size() <= 40 ? id : "call_" + short_text_hash(id);
  constexpr size_t size = 9;
  const bool fits =
      id.size() == size && std::ranges::all_of(id, [](unsigned char c) { return std::isalnum(c); });
  return fits ? id : (short_text_hash(id) + std::string(size, '0')).substr(0, size);
}

class MessagesWriter {
 public:
  MessagesWriter(JsonWriter& json, const Model& model)
      : json_(json),
        model_(model),
        compat_(compat_of<OpenaiCompletionsCompat>(model)),
        maker_(maker_at(model.base_url)) {}

  void write(const ProviderContext& context) {
    if (context.system_prompt && !context.system_prompt->empty())
      write_message(
          model_.reasoning && compat_.supports_developer_role.value_or(false) ? "developer" : "system",
          *context.system_prompt);
    for (const SharedMessage& message : pair_tool_results(context.messages)) {
      if (const auto* result = std::get_if<ToolResultMessage>(&*message)) {
        write_result(*result);
        continue;
      }
      write_result_images();
      if (const auto* user = std::get_if<UserMessage>(&*message)) write_user(*user);
      if (const auto* reply = std::get_if<AssistantMessage>(&*message)) write_reply(*reply);
      after_result_ = false;
    }
    write_result_images();
  }

 private:
  void write_message(std::string_view role, std::string_view content) {
    json_.object([&] {
      json_.member("role", role);
      json_.member("content", content);
    });
  }
  void write_text_part(std::string_view text) {
    json_.object([&] {
      json_.member("type", "text");
      json_.member("text", text);
    });
  }
  void write_image_part(const ImageContent& image) {
    json_.object([&] {
      json_.member("type", "image_url");
      json_.object("image_url", [&] {
        json_.member("url", fmt::format("data:{};base64,{}", image.mime_type, image.data.view()));
      });
    });
  }

  // Some services want a reply between a tool's result and what the user says.
  void write_reply_to_result() {
    if (compat_.requires_assistant_after_tool_result.value_or(false))
      write_message("assistant", "I have processed the tool results.");
  }

  void write_user(const UserMessage& message) {
    if (after_result_) write_reply_to_result();
    if (const auto* text = std::get_if<SharedText>(&message.content)) return write_message("user", *text);
    json_.object([&] {
      json_.member("role", "user");
      json_.array("content", [&] {
        const auto& content = std::get<std::vector<Content>>(message.content);
        for (const Content& block : content) {
          if (is_needless(block, content)) continue;
          if (const auto* text = std::get_if<TextContent>(&block)) write_text_part(text->text);
          if (const auto* image = std::get_if<ImageContent>(&block)) write_image_part(*image);
        }
      });
    });
  }

  void write_reply(const AssistantMessage& reply) {
    own_reply_ = is_own_reply(reply, model_);
    // The calls of a failed reply never got a result.
    const auto calls = reply_failed(reply) ? std::vector<ToolCall>() : collect_tool_calls(reply.content);
    std::string joined;
    const std::string_view text = text_of(reply.content, joined);
    const bool as_parts = compat_.requires_thinking_as_text.value_or(false);
    const bool has_content = as_parts ? std::ranges::any_of(reply.content, has_text) : !text.empty();
    if (!has_content && calls.empty()) return;
    json_.object([&] {
      json_.member("role", "assistant");
      json_.key("content");
      if (!has_content)
        json_.value(Json());
      else if (as_parts)
        write_texts_as_parts(reply.content);
      else
        json_.value(text);
      if (!calls.empty()) write_calls(calls);
      if (own_reply_ && reply.reasoning_details && !reply_failed(reply))
        json_.member("reasoning_details", **reply.reasoning_details);
      if (compat_.requires_reasoning_content.value_or(false)) {
        // An empty one counts as missing.
        const std::string thinking = join_thinking(reply.content);
        json_.member("reasoning_content", thinking.empty() ? " " : thinking);
      }
    });
  }

  static std::string_view text_or_thinking(const Content& block) {
    if (const auto* text = std::get_if<TextContent>(&block)) return text->text;
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) return thinking->thinking;
    return "";
  }
  static bool has_text(const Content& block) { return !text_or_thinking(block).empty(); }
  static std::string join_thinking(const std::vector<Content>& content) {
    std::string joined;
    for (const Content& block : content)
      if (const auto* thinking = std::get_if<ThinkingContent>(&block)) joined += thinking->thinking;
    return joined;
  }

  void write_texts_as_parts(const std::vector<Content>& content) {
    json_.array([&] {
      for (const Content& block : content)
        if (has_text(block)) write_text_part(text_or_thinking(block));
    });
  }

  // As the service takes it. What the model itself has named goes back unchanged.
  std::string sent_id(const std::string& id) const {
    return short_call_id(own_reply_ ? id : sanitize_call_id(std::string_view(id).substr(0, id.find('|'))),
                         maker_);
  }

  void write_calls(const std::vector<ToolCall>& calls) {
    json_.array("tool_calls", [&] {
      for (const ToolCall& call : calls)
        json_.object([&] {
          json_.member("id", sent_id(call.id));
          json_.member("type", "function");
          if (own_reply_ && call.thought_signature)
            if (const auto extra = parse_json(*call.thought_signature); extra && extra->is_object())
              json_.member("extra_content", *extra);
          json_.object("function", [&] {
            json_.member("name", call.name);
            json_.member("arguments", write_json(object_arguments(call)));
          });
        });
    });
  }

  void write_result(const ToolResultMessage& result) {
    std::vector<Content> replaced;
    std::string joined;
    std::string_view text =
        text_of(readable_content(model_, result.content, omitted_tool_image, replaced), joined);
    if (text.empty()) text = has_images(result.content) ? "(see attached image)" : "(no tool output)";
    json_.object([&] {
      json_.member("role", "tool");
      json_.member("tool_call_id", sent_id(result.tool_call_id));
      json_.member("content", text);
      if (compat_.requires_tool_result_name.value_or(false) && !result.tool_name.empty())
        json_.member("name", result.tool_name);
    });
    if (reads_images(model_))
      for (const Content& block : result.content)
        if (const auto* image = std::get_if<ImageContent>(&block)) result_images_.push_back(image);
    after_result_ = true;
  }

  // A result can only hold text, so its images follow as if the user had sent them.
  void write_result_images() {
    if (result_images_.empty()) return;
    write_reply_to_result();
    json_.object([&] {
      json_.member("role", "user");
      json_.array("content", [&] {
        write_text_part("Attached image(s) from tool result:");
        for (const ImageContent* image : result_images_) write_image_part(*image);
      });
    });
    result_images_.clear();
  }

  JsonWriter& json_;
  const Model& model_;
  const OpenaiCompletionsCompat& compat_;
  const Maker maker_;
  std::vector<const ImageContent*> result_images_;  // of the results since the last reply
  bool own_reply_ = false;                          // whether this model wrote the latest one
  bool after_result_ = false;
};

uint64_t output_limit(const Model& model, const StreamOptions& options) {
  if (options.max_tokens) return *options.max_tokens;
  const bool shared =
      model.reasoning &&
      compat_of<OpenaiCompletionsCompat>(model).reasoning_counts_toward_max_tokens.value_or(false);
  const uint64_t budget = shared ? thinking_budget(model, options) : 0;
  return model.max_tokens + std::min(budget, UINT64_MAX - model.max_tokens);
}

void write_thinking(BodyWriter& body, const Model& model, const StreamOptions& options) {
  const auto& compat = compat_of<OpenaiCompletionsCompat>(model);
  if (compat.thinking_format == OpenaiThinkingFormat::deepseek) {
    const bool on = model.reasoning && requested_level(options) != ThinkingLevel::off;
    const auto own = model.thinking_level_map.find(ThinkingLevel::off);
    const bool can_be_off = own == model.thinking_level_map.end() || own->second;
    if (on || can_be_off) body.add("thinking", Json{{"type", on ? "enabled" : "disabled"}});
  }
  if (model.reasoning && compat.supports_reasoning_effort.value_or(true))
    if (const auto effort = reasoning_effort(model, requested_level(options)))
      body.add("reasoning_effort", *effort);
}

std::string write_body(const Model& model, const ProviderContext& context, const StreamOptions& options) {
  const auto& compat = compat_of<OpenaiCompletionsCompat>(model);
  JsonWriter json;
  BodyWriter body(json, model.sampling_params);
  json.object([&] {
    body.add("model", model.id);
    if (body.begin("messages")) json.array([&] { MessagesWriter(json, model).write(context); });
    body.add("stream", true);
    if (compat.supports_usage_in_streaming.value_or(true))
      body.add("stream_options", Json{{"include_usage", true}});
    if (uint64_t limit = output_limit(model, options); limit > 0) {
      limit = fit_output_limit(limit, model, estimate_prompt_tokens(context));
      const auto usual = model.reasoning ? MaxTokensField::max_completion_tokens : MaxTokensField::max_tokens;
      body.add(enum_text(compat.max_tokens_field.value_or(usual)), limit);
    }
    if (options.temperature) body.add("temperature", *options.temperature);
    write_thinking(body, model, options);
    if (!context.tools.empty() && body.begin("tools"))
      json.array([&] {
        for (const Tool& tool : context.tools)
          json.object([&] {
            json.member("type", "function");
            json.object("function", [&] {
              json.member("name", tool.name);
              json.member("description", tool.description);
              write_parameters(json, tool.parameters);
            });
          });
      });
    if (compat.supports_store.value_or(false)) body.add("store", false);
    body.finish();
  });
  return std::move(json.text());
}

}  // namespace

std::string completions_url(std::string_view base) {
  base = base.substr(0, base.find_last_not_of('/') + 1);
  constexpr std::string_view endpoint = "/chat/completions";
  if (base.ends_with(endpoint)) return std::string(base);
  std::string_view versions = base;
  if (versions.ends_with("/openai")) versions.remove_suffix(7);
  const std::string_view last = versions.substr(versions.rfind('/') + 1);
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  const bool versioned =
      last.size() >= 2 && last[0] == 'v' && is_digit(last[1]) && sanitize_call_id(last) == last;
  return fmt::format("{}{}{}", base, versioned ? "" : "/v1", endpoint);
}

Result<http::ClientRequest> make_completions_request(const HttpProviderSettings& settings, const Model& model,
                                                     const ProviderContext& context,
                                                     const StreamOptions& options) {
  auto headers = make_headers(settings, model, options);
  if (!headers) return fail("No API key for provider: {}", model.provider);
  http::ensure_user_agent_header(*headers);
  auto request = json_request(completions_url(model.base_url), *std::move(headers),
                              write_body(model, context, options), options);
  add_copilot_headers(request, model, context, options);
  return request;
}

}  // namespace corvid::openai
