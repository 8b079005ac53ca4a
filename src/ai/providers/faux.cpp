/*
 * Plays back scripted replies as if a model were writing them. `stream` takes the next response
 * off the queue and starts a task in which `ScriptedReply` cuts each block into uneven chunks,
 * pauses between them if a speed is set, and ends with one terminal event. `poll_deferred` answers
 * from a queue of its own, without a task. Both queues and the record of requests sit in one
 * guarded `Script`, since requests may come from several threads.
 */
#include "ai/providers/faux.h"

#include <atomic>
#include <cmath>

#include "base/task.h"
#include "base/text.h"

namespace corvid {
namespace {

// Scripted messages are numbered, so that tests can compare them whole.
int64_t next_timestamp() {
  // One counter for the whole process, so the numbers don't start again with a new provider.
  static std::atomic<int64_t> next = 0;
  return next++;
}

// Sizes of the texts that the usage estimate counts; joining them takes one line feed each.

size_t assistant_size(const std::vector<Content>& content) {
  // An empty list is handled apart because `size() - 1` would wrap around to a huge unsigned
  // number.
  size_t size = content.empty() ? 0 : content.size() - 1;
  for (const Content& block : content) {
    if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) size += thinking->thinking.size();
    if (const auto* call = std::get_if<ToolCall>(&block))
      size += call->name.size() + 1 + write_json(call->arguments).size();
  }
  return size;
}

// An image counts as a short tag with its type and data size, so a large picture adds hardly more
// than a small one.
size_t user_size(const std::vector<Content>& content) {
  size_t size = content.empty() ? 0 : content.size() - 1;
  for (const Content& block : content) {
    if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    if (const auto* image = std::get_if<ImageContent>(&block))
      size += fmt::formatted_size("[image:{}:{}]", image->mime_type, image->data.size());
  }
  return size;
}

// Kinds of message other than these three have size 0, but `estimate_usage` still counts a
// separator for them.
size_t message_size(const AgentMessage& message) {
  if (const auto* user = std::get_if<UserMessage>(&message)) {
    const auto* text = std::get_if<SharedText>(&user->content);
    return std::string_view("user:").size() +
           (text ? text->size() : user_size(std::get<std::vector<Content>>(user->content)));
  }
  if (const auto* assistant = std::get_if<AssistantMessage>(&message))
    return std::string_view("assistant:").size() + assistant_size(assistant->content);
  if (const auto* result = std::get_if<ToolResultMessage>(&message)) {
    size_t size = fmt::formatted_size("toolResult:{}:", result->tool_name);
    for (const Content& block : result->content)
      if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    return size + (result->content.empty() ? 0 : result->content.size() - 1);
  }
  return 0;
}

// Four bytes make a token, rounded up, and two bytes separate the parts. System prompt "S" and
// user text "hi" give 8 + 7 + 2 = 17 bytes, hence 5 input tokens.
Usage estimate_usage(const ProviderContext& context, const AssistantMessage& reply) {
  const auto tokens = [](size_t bytes) { return static_cast<int64_t>((bytes + 3) / 4); };
  size_t input = 0, parts = context.messages.size();
  if (context.system_prompt) {
    input += std::string_view("system:").size() + context.system_prompt->size();
    ++parts;
  }
  for (const SharedMessage& message : context.messages) input += message_size(*message);
  if (parts > 1) input += 2 * (parts - 1);
  Usage usage{.input = tokens(input), .output = tokens(assistant_size(reply.content))};
  usage.total_tokens = usage.input + usage.output;
  return usage;
}

// The same sizes in every run of the program, and yet uneven as a model's pieces are.
uint32_t next_random() {
  // The counter moves by one for each call and the shifts scatter its value. Threads that call at
  // once still draw from different counter values.
  static std::atomic<uint32_t> next = 0x9E3779B9;
  uint32_t value = next++;
  value ^= value << 13;
  value ^= value >> 17;
  return value ^ value << 5;
}

// Takes the next chunk off the front of `text`.
std::string_view take_chunk(std::string_view& text, const ScriptedProviderConfig& config) {
  const uint64_t least = config.min_chunk_tokens;
  // The upper bound is at least one above the lower, so sizes vary even if both are configured
  // alike. The defaults 3 and 5 give 3 to 5 tokens, that is a limit of 12, 16 or 20.
  const uint64_t most = std::max(config.max_chunk_tokens, least + 1);
  const uint64_t tokens = least + next_random() % (most - least + 1);
  // With a minimum of 0 the draw can be 0; the floor of 1 still takes something, without which
  // `stream_text` would loop forever.
  const std::string_view chunk = first_chars(text, std::max<uint64_t>(4 * tokens, 1));
  text.remove_prefix(chunk.size());
  return chunk;
}

// Streams one reply, on the stream's task.
class ScriptedReply {
 public:
  // `partial_` starts as the reply without its content, so even the first event carries the right
  // model and usage.
  ScriptedReply(AssistantEventSender& sender, const ScriptedProviderConfig& config, AssistantMessage reply)
      : sender_(sender), config_(config), reply_(std::move(reply)), partial_(reply_) {
    partial_.content.clear();
    partial_.stop_reason = StopReason::pending;
  }

  // Ends in one of three ways: a cancelled request reports what was streamed so far, a reply
  // without a stop reason becomes an error, and any other is sent whole as scripted.
  void run() {
    if (!stream_content()) {
      partial_.stop_reason = StopReason::aborted;
      partial_.error_message = "Request was aborted";
      partial_.timestamp = next_timestamp();
      sender_.push_event(terminal_event(partial_));
    } else if (reply_.stop_reason == StopReason::pending) {
      sender_.push_event(terminal_event(
          new_failed_assistant_message(reply_.api, reply_.provider, reply_.model, StopReason::error,
                                       "Faux response ended without a stop reason", next_timestamp())));
    } else {
      sender_.push_event(terminal_event(reply_));
    }
  }

 private:
  // False when the request was cancelled.
  bool stream_content() {
    if (!push({.kind = AssistantEventKind::start})) return false;
    // Images aren't streamed, yet the final message still has them. Blocks behind an image
    // therefore have a lower index in the events than in `reply_`.
    for (const Content& block : reply_.content)
      if (!std::holds_alternative<ImageContent>(block) && !stream_block(block)) return false;
    // A cancellation after the last block still makes the reply an aborted one.
    return !sender_.token().cancelled();
  }

  bool stream_block(const Content& block) {
    using enum AssistantEventKind;
    const size_t index = partial_.content.size();
    if (const auto* text = std::get_if<TextContent>(&block)) {
      partial_.content.push_back(TextContent());
      return push({.kind = text_start, .content_index = index}) &&
             stream_text(text_delta, index, text->text) &&
             finish_block(block, {.kind = text_end, .content_index = index, .text = text->text});
    }
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) {
      partial_.content.push_back(ThinkingContent());
      return push({.kind = thinking_start, .content_index = index}) &&
             stream_text(thinking_delta, index, thinking->thinking) &&
             finish_block(block, {.kind = thinking_end, .content_index = index, .text = thinking->thinking});
    }
    // Only calls get here: text and thinking have returned above, and `stream_content` skips
    // images, on which `std::get` would throw.
    const auto& call = std::get<ToolCall>(block);
    // Id and name are known from the start; the arguments stay unset in `partial_` until
    // `finish_block`, and until then only the deltas carry them.
    partial_.content.push_back(ToolCall{.id = call.id, .name = call.name});
    return push({.kind = toolcall_start, .content_index = index}) &&
           stream_text(toolcall_delta, index, write_json(call.arguments)) &&
           finish_block(block, {.kind = toolcall_end, .content_index = index, .tool_call = call});
  }

  bool stream_text(AssistantEventKind kind, size_t index, std::string_view text) {
    // The body runs at least once, so an empty text still gives one empty delta between its start
    // and end.
    do {
      const std::string_view chunk = take_chunk(text, config_);
      // The pause comes before the chunk is added, so a request cancelled meanwhile ends without
      // text that no delta has announced.
      if (!pace(chunk.size())) return false;
      Content& block = partial_.content[index];
      if (auto* growing = std::get_if<TextContent>(&block)) growing->text += chunk;
      if (auto* growing = std::get_if<ThinkingContent>(&block)) growing->thinking += chunk;
      if (!push({.kind = kind, .content_index = index, .text = chunk})) return false;
    } while (!text.empty());
    return true;
  }

  // Puts the scripted block in place of the grown one, which brings in whatever the deltas didn't
  // build up, such as a call's arguments.
  bool finish_block(const Content& block, AssistantMessageEvent event) {
    partial_.content[event.content_index] = block;
    return push(std::move(event));
  }

  // Each event gets its own copy of `partial_`, so messages that a reader holds on to don't change
  // as the reply grows.
  bool push(AssistantMessageEvent event) {
    event.message = std::make_shared<const AssistantMessage>(partial_);
    return sender_.push_event(std::move(event));
  }

  bool pace(size_t bytes) const {
    // Written as a negation so that NaN counts as no speed, like zero and negative values.
    if (!(config_.tokens_per_second > 0)) return !sender_.token().cancelled();
    // 10 bytes are 3 tokens, which at 0.001 tokens per second take 3000 seconds. The cap keeps the
    // milliseconds within `int64_t` at tiny speeds.
    const double seconds = std::min(std::ceil(bytes / 4.0) / config_.tokens_per_second, 1e9);
    return sender_.token().sleep_for(std::chrono::milliseconds(static_cast<int64_t>(seconds * 1000)));
  }

  AssistantEventSender& sender_;
  const ScriptedProviderConfig& config_;
  // Must be declared before `partial_`, which is initialised from it.
  const AssistantMessage reply_;
  AssistantMessage partial_;
};

AssistantMessage text_message(std::string_view text, StopReason stop_reason) {
  return {
      .content = {TextContent{.text = text}},
      .api = std::string(model_api::faux),
      .provider = "faux",
      .model = "faux-1",
      .stop_reason = stop_reason,
      .timestamp = next_timestamp(),
  };
}

// An empty queue is treated like a scripted failure. The failure's text becomes the content of the
// reply; a new handle turns a copy of the opening message into a deferred one.
AssistantMessage poll_result(std::optional<DeferredPollScript> script, const AssistantMessage& opening,
                             const DeferredHandle& handle) {
  if (!script) script = "no scripted deferred poll for handle " + handle.id;
  if (auto* message = std::get_if<AssistantMessage>(&*script)) return std::move(*message);
  if (const auto* error = std::get_if<std::string>(&*script)) return text_message(*error, StopReason::error);
  AssistantMessage pending = opening;
  pending.stop_reason = StopReason::deferred;
  pending.deferred = std::get<DeferredHandle>(*script);
  return pending;
}

template <class T>
std::optional<T> take_first(std::deque<T>& items) {
  if (items.empty()) return std::nullopt;
  std::optional<T> first(std::move(items.front()));
  items.pop_front();
  return first;
}

}  // namespace

void ScriptedProvider::add_response(ScriptedResponse response) {
  script_.with([&](Script& script) { script.responses.push_back(std::move(response)); });
}

void ScriptedProvider::add_deferred_poll(DeferredPollScript poll) {
  script_.with([&](Script& script) { script.deferred_polls.push_back(std::move(poll)); });
}

// Each `stream` call records one cache key, even when no response is left. Polls aren't counted.
uint64_t ScriptedProvider::calls() const {
  return script_.with([](const Script& script) { return script.cache_keys.size(); });
}

std::vector<std::optional<std::string>> ScriptedProvider::cache_keys() const {
  return script_.with([](const Script& script) { return script.cache_keys; });
}

std::vector<std::optional<uint64_t>> ScriptedProvider::output_limits() const {
  return script_.with([](const Script& script) { return script.output_limits; });
}

AssistantEventStream ScriptedProvider::stream(const Model& model, const ProviderContext& context,
                                              const StreamOptions& options) {
  // Record and response are handled in one step, so the n-th key and limit belong to the request
  // that took the n-th response.
  auto response = script_.with([&](Script& script) {
    script.cache_keys.push_back(options.cache_key);
    script.output_limits.push_back(options.max_tokens);
    return take_first(script.responses);
  });
  if (!response)
    response = new_failed_assistant_message(model.api, model.provider, model.id, StopReason::error,
                                            "No more faux responses queued", next_timestamp());
  // The task can outlive this call, so it owns copies of all it needs. The copied cancel token
  // still acts on the caller's request.
  return start_assistant_event_stream(
      "faux reply", options.cancel,
      [response = *std::move(response), context, cancel = options.cancel, config = config_, api = model.api,
       provider = model.provider, id = model.id](AssistantEventSender& sender) {
        // Started before the reply is made, so the time that a scripted function takes counts
        // towards `abort_after`. A sleep that is cut short returns false and leaves the request's
        // token alone.
        TaskGroup timer(sender.token());
        if (config.abort_after)
          (void)timer.start("faux abort", [&] {
            if (timer.token().sleep_for(*config.abort_after)) cancel.cancel();
          });
        const auto* message = std::get_if<AssistantMessage>(&response);
        AssistantMessage reply = message ? *message : std::get<1>(response)(context);
        // Overwrites what the script says, so one scripted reply serves for any model. The usage
        // comes after the function has run, since it measures the finished content.
        reply.api = api;
        reply.provider = provider;
        reply.model = id;
        reply.usage = estimate_usage(context, reply);
        ScriptedReply(sender, config, std::move(reply)).run();
      });
}

AssistantEventStream ScriptedProvider::poll_deferred(const DeferredHandle& handle,
                                                     const StreamOptions& options) {
  auto poll = script_.with([](Script& script) { return take_first(script.deferred_polls); });
  auto [sender, stream] = new_assistant_event_stream(options.cancel);
  const AssistantMessage opening = text_message("", StopReason::stop);
  sender.push_event(
      {.kind = AssistantEventKind::start, .message = std::make_shared<const AssistantMessage>(opening)});
  sender.push_event(terminal_event(poll_result(std::move(poll), opening, handle)));
  // A structured binding isn't moved from implicitly on return, hence the explicit move.
  return std::move(stream);
}

}  // namespace corvid
