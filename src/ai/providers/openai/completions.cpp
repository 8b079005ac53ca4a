#include "ai/providers/openai/completions.h"

#include <algorithm>
#include <deque>

#include "ai/providers/history.h"
#include "ai/providers/json_members.h"
#include "ai/providers/openai/call.h"
#include "ai/providers/openai/completions_request.h"
#include "base/ids.h"
#include "base/json_scratch.h"
#include "base/text.h"

namespace corvid::openai {
namespace {

Usage read_usage(const Json& usage) {
  const Json& prompt = member_or_null(usage, "prompt_tokens_details");
  auto cached = integer_member(prompt, "cached_tokens");
  for (const std::string_view key : {"prompt_cache_hit_tokens", "cached_tokens"})
    if (!cached) cached = integer_member(usage, key);
  Usage read{
      .output = integer_member(usage, "completion_tokens").value_or(0),
      .cache_read = cached.value_or(0),
      .cache_write = integer_member(prompt, "cache_write_tokens").value_or(0),
      .reasoning = integer_member(member_or_null(usage, "completion_tokens_details"), "reasoning_tokens")};
  const int64_t fresh =
      integer_member(usage, "prompt_tokens").value_or(0) - read.cache_read - read.cache_write;
  read.input = std::max<int64_t>(fresh, 0);
  read.total_tokens = read.input + read.output + read.cache_read + read.cache_write;
  return read;
}

// Turns the service's chunks into the steps of a reply. Blocks stay open until it ends: a message has one
// of text and one of thinking at most.
class ChunkMapper {
 public:
  ChunkMapper(Reply& reply, const Model& model) : reply_(reply), model_(model) {}

  /// Keeps a chunk that may tell why there will be no answer, in case none comes.
  void keep_refusal(std::string_view chunk) { refusal_ = chunk; }

  /// For a reply without an end. Some services have said why, and that tells more than `error`.
  void break_off(const Error& error) {
    const bool is_refused = !stop_reason_ && !refusal_.empty() && error.kind != ErrorKind::cancelled;
    reply_.fail(is_refused ? read_refusal(refusal_, reply_) : error);
  }

  void apply(const Json& chunk) {
    AssistantMessage& message = reply_.message;
    if (const auto id = string_member(chunk, "id")) message.response_id = *id;
    if (const auto model = string_member(chunk, "model")) message.response_model = *model;
    const Json& choices = member_or_null(chunk, "choices");
    static const Json none;
    const Json& choice =
        choices.is_array() && !choices.get_array().empty() ? choices.get_array().front() : none;
    const Json& own_usage = member_or_null(chunk, "usage");
    const Json& usage = own_usage.is_null() ? member_or_null(choice, "usage") : own_usage;
    if (!usage.is_null()) message.usage = read_usage(usage);

    apply_delta(member_or_null(choice, "delta"));
    // Some services send an empty one with every chunk.
    if (const auto reason = string_member(choice, "finish_reason"); reason && !reason->empty())
      take_finish_reason(*reason);
    reply_.publish();
  }

  void finish() {
    if (text_) reply_.end_block(*text_);
    if (thinking_) reply_.end_block(*thinking_);
    if (!reasoning_details_.empty()) reply_.message.reasoning_details = Json(std::move(reasoning_details_));
    for (const Call& call : calls_) {
      ToolCall& block = std::get<ToolCall>(reply_.message.content[call.index]);
      block.arguments = ToolArguments::finished(call.arguments);
      // Some services give none. Its result needs one to refer to.
      if (block.id.empty() && !is_blank(block.name)) block.id = "call_" + random_hex(16);
      reply_.end_block(call.index);
    }
    if (!error_.empty()) return reply_.fail({error_});
    if (!stop_reason_) {
      if (!refusal_.empty() ||
          compat_of<OpenaiCompletionsCompat>(model_).supports_finish_reason.value_or(true))
        return break_off({"Stream ended without finish_reason"});
      stop_reason_ = calls_.empty() ? StopReason::stop : StopReason::tool_use;
    }
    reply_.message.stop_reason = *stop_reason_;
    reply_.finish(model_.cost);
  }

 private:
  struct Call {
    std::optional<int64_t> number;  // the service's
    size_t index;                   // in the message's content
    SharedText arguments = {};
  };

  void apply_delta(const Json& delta) {
    add_content(member_or_null(delta, "content"));
    add_content(member_or_null(delta, "refusal"));
    for (const Json& detail : list_member(delta, "reasoning_details")) add_reasoning_detail(detail);
    for (const std::string_view key : {"reasoning_content", "reasoning", "reasoning_text"}) {
      if (!find_member(delta, key)) continue;
      add_text(thinking_, ThinkingContent(), string_member(delta, key).value_or(""));
      break;
    }
    if (const Json& calls = member_or_null(delta, "tool_calls"); calls.is_array())
      for (const Json& call : calls.get_array()) grow_call(call);
  }

  // A text, or a list of parts where the model thinks aloud.
  void add_content(const Json& content) {
    if (content.is_string()) add_text(text_, TextContent(), content.get_string());
    if (!content.is_array()) return;
    for (const Json& part : content.get_array()) {
      add_content(member_or_null(part, "text"));
      for (const Json& thought : list_member(part, "thinking"))
        add_text(thinking_, ThinkingContent(), string_member(thought, "text").value_or(""));
    }
  }

  // The service wants them back as they came, but for texts that come in pieces.
  void add_reasoning_detail(const Json& detail) {
    for (const std::string_view key : {"text", "summary"}) {
      const auto piece = string_member(detail, key);
      Json* const last = reasoning_details_.empty() ? nullptr : &reasoning_details_.back();
      if (!piece || !last || !string_member(*last, key)) continue;
      const auto differs = [&](std::string_view key) {
        return member_or_null(*last, key) != member_or_null(detail, key);
      };
      if (differs("type") || differs("index")) continue;
      // A signature comes with the last piece.
      for (const auto& member : detail.get_object())
        if (member.key() != key && !member.value().is_null())
          last->get_object()[member.key()] = member.value();
      last->get_object()[key].get_string().append(*piece);
      return;
    }
    reasoning_details_.push_back(detail);
  }

  void add_text(std::optional<size_t>& index, Content block, std::string_view text) {
    if (text.empty()) return;
    if (!index) index = reply_.begin_block(std::move(block));
    reply_.add_text(*index, text);
  }

  // The last character tells nearly always, and costs nothing.
  static bool is_whole(std::string_view arguments) {
    return trim_end(arguments).ends_with('}') && parse_json(arguments).has_value();
  }

  // The call that a piece belongs to. Some services give all calls one number, or none, or not even an id: a
  // name behind whole arguments begins another one then.
  Call& find_call(std::optional<int64_t> number, std::string_view id, std::string_view name,
                  std::string_view piece) {
    const auto known = std::find_if(calls_.rbegin(), calls_.rend(),
                                    [&](const Call& call) { return !number || call.number == number; });
    if (known != calls_.rend()) {
      const auto& block = std::get<ToolCall>(reply_.message.content[known->index]);
      const bool other_id = !id.empty() && !block.id.empty() && id != block.id;
      // Some repeat the name with every piece.
      const bool next =
          !name.empty() && (name != block.name || (id.empty() && (!number || !is_blank(piece))));
      const bool another = next && is_whole(known->arguments);
      if (!another && (!other_id || (number && name.empty()))) return *known;
    }
    return calls_.emplace_back(Call{number, reply_.begin_block(ToolCall())});
  }

  void grow_call(const Json& element) {
    const Json& function = member_or_null(element, "function");
    const std::string_view id = string_member(element, "id").value_or(""),
                           name = string_member(function, "name").value_or(""),
                           piece = string_member(function, "arguments").value_or("");
    Call& call = find_call(integer_member(element, "index"), id, name, piece);
    const size_t index = call.index;
    SharedText& arguments = call.arguments;
    arguments += piece;
    ToolCall& block = std::get<ToolCall>(reply_.message.content[index]);
    // Services send them once, in pieces, or whole with every piece.
    if (block.id != id) block.id += id;
    if (block.name != name) block.name += name;
    block.arguments = ToolArguments::unfinished(arguments);
    if (const Json& extra = member_or_null(element, "extra_content"); !extra.is_null())
      block.thought_signature = write_json(extra);
    if (!piece.empty()) reply_.add_arguments(index, piece);
  }

  void take_finish_reason(std::string_view reason) {
    using enum StopReason;
    static constexpr std::pair<std::string_view, StopReason> reasons[] = {{"stop", stop},
                                                                          {"end", stop},
                                                                          {"length", length},
                                                                          {"tool_calls", tool_use},
                                                                          {"function_call", tool_use}};
    reply_.message.raw_stop_reason = reason;
    const auto known = std::ranges::find(reasons, reason, &std::pair<std::string_view, StopReason>::first);
    if (known != std::end(reasons))
      stop_reason_ = known->second;
    else
      error_ = fmt::format("Provider finish_reason: {}", reason);
  }

  Reply& reply_;
  const Model& model_;
  std::optional<size_t> text_, thinking_;  // where those blocks are
  std::deque<Call> calls_;
  JsonArray reasoning_details_;
  std::optional<StopReason> stop_reason_;
  std::string error_;    // for the end of the reply
  std::string refusal_;  // for the end of one that hasn't really begun
};

void read_reply(Reply& reply, const Model& model, SseReader& events) {
  ChunkMapper mapper(reply, model);
  JsonScratch scratch;
  while (true) {
    const auto event = events.next_event();
    if (!event) return mapper.break_off(event.error());
    const std::string_view data = *event ? trim((*event)->data) : "[DONE]";
    if (data == "[DONE]") return mapper.finish();
    if (data.empty()) continue;
    const auto chunk = scratch.parse((*event)->data);
    if (!chunk) return reply.fail({"failed to parse OpenAI SSE chunk: " + chunk.error().message});
    const Json& error = member_or_null(**chunk, "error");
    if (string_member(error, "message")) return reply.fail(read_refusal((*event)->data, reply));
    if (!error.is_null() && !find_member(**chunk, "choices")) mapper.keep_refusal((*event)->data);
    mapper.apply(**chunk);
  }
}

}  // namespace

AssistantEventStream stream_completions(const HttpProviderSettings& settings, const Model& model,
                                        const ProviderContext& context, const StreamOptions& options) {
  return start_call({model_api::openai_completions, make_completions_request, read_reply}, settings, model,
                    context, options);
}

}  // namespace corvid::openai
