/*
 * Turns replies of the Messages API into the steps of a Reply, from a stream of events or from one
 * JSON body. For a stream, read_stream pulls events one by one, parses their data and has
 * EventMapper apply them to the reply's message, until the service says stop or the stream ends;
 * finish then decides between success and failure. The mapper keeps a list that ties the service's
 * block numbers to places in the message's content. read_whole goes through the same steps of a
 * Reply once, with a single text block.
 */
#include "ai/providers/anthropic/stream.h"

#include <algorithm>

#include "ai/json_parse.h"
#include "ai/providers/history.h"
#include "ai/providers/json_members.h"
#include "base/json_scratch.h"
#include "base/text.h"

namespace corvid::anthropic {
namespace {

// Turns the service's events into the steps of a reply.
class EventMapper {
 public:
  explicit EventMapper(Reply& reply) : reply_(reply) {}

  // Ties an event's name to the method that applies it. To handle a new event, add a method and a
  // row; names without a row are skipped by read_stream.
  struct Row {
    std::string_view name;
    void (EventMapper::*apply)(const Json& event);
  };
  static const Row rows[];

  void start_message(const Json& event);
  void start_block(const Json& event);
  void grow_block(const Json& event);
  void end_block(const Json& event);
  void change_message(const Json& event);
  // Only raises the flag. The loop in read_stream sees it before the next pull, so nothing after
  // this event is read.
  void stop_message(const Json&) { stopped_ = true; }

  bool stopped() const { return stopped_; }

 private:
  // The two numbers can differ, because blocks of unknown type get no place in the content: if
  // block 0 is unknown and block 1 is text, the text has number 1 and index 0.
  struct Block {
    int64_t number;  // the service's
    size_t index;    // in the message's content
    // The raw JSON text of a call's input so far, kept because each new piece means reading the
    // whole again.
    SharedText arguments;
  };
  // Null when no block has the event's number. The pointer leads into blocks_, so it holds only
  // until the next block is added.
  Block* find_block(const Json& event);
  void set_stop_reason(std::string_view reason, const Json& details);

  Reply& reply_;
  // Blocks stay listed after their end, so the list grows for the length of the reply.
  std::vector<Block> blocks_;
  bool stopped_ = false;
};

const EventMapper::Row EventMapper::rows[] = {
    {"content_block_delta", &EventMapper::grow_block}, {"content_block_start", &EventMapper::start_block},
    {"content_block_stop", &EventMapper::end_block},   {"message_start", &EventMapper::start_message},
    {"message_delta", &EventMapper::change_message},   {"message_stop", &EventMapper::stop_message},
};

std::string_view text_or_empty(const Json& value, std::string_view key) {
  return string_member(value, key).value_or("");
}

// Gives nothing for types it doesn't know, and start_block then adds nothing to the message.
std::optional<Content> new_block(const Json& block) {
  const std::string_view type = text_or_empty(block, "type");
  if (type == "text") return TextContent{.text = text_or_empty(block, "text")};
  if (type == "thinking") {
    ThinkingContent thinking{.thinking = text_or_empty(block, "thinking")};
    // An empty signature counts as none, so that the field stays unset until grow_block receives a
    // piece.
    if (const auto signature = text_or_empty(block, "signature"); !signature.empty())
      thinking.thinking_signature = signature;
    return thinking;
  }
  // The unreadable data is kept in the signature's field, and the flag tells the two apart. It has
  // to go back to the service unchanged.
  if (type == "redacted_thinking")
    return ThinkingContent{.thinking = "[Reasoning redacted]",
                           .thinking_signature = text_or_empty(block, "data"),
                           .redacted = true};
  if (type != "tool_use") return std::nullopt;
  ToolCall call{.id = std::string(text_or_empty(block, "id")),
                .name = std::string(text_or_empty(block, "name"))};
  // Often just an empty object, with the real input following in pieces. If no pieces come, this
  // value stands.
  if (const Json* input = find_member(block, "input")) call.arguments = *input;
  return call;
}

void EventMapper::start_message(const Json& event) {
  reply_.start();
  AssistantMessage& reply = reply_.message;
  const Json& message = member_or_null(event, "message");
  if (const auto id = string_member(message, "id")) reply.response_id = *id;
  if (const Json* usage = find_member(message, "usage")) {
    const auto count = [&](std::string_view key) { return integer_member(*usage, key).value_or(0); };
    const int64_t hour =
        integer_member(member_or_null(*usage, "cache_creation"), "ephemeral_1h_input_tokens").value_or(0);
    // Replaces all counts at once. `reasoning` isn't reported here, so the old value is read and
    // put back before the assignment overwrites it.
    reply.usage = {.input = count("input_tokens"),
                   .output = count("output_tokens"),
                   .cache_read = count("cache_read_input_tokens"),
                   .cache_write = count("cache_creation_input_tokens"),
                   .cache_write_1h = hour > 0 ? std::optional(hour) : std::nullopt,
                   .reasoning = reply.usage.reasoning};
    // The one-hour share is already part of cache_write, so adding it would count it twice. With
    // 10 input, 1 output, 100 read and 20 written, the total is 131.
    reply.usage.total_tokens =
        reply.usage.input + reply.usage.output + reply.usage.cache_read + reply.usage.cache_write;
  }
  reply_.publish();
}

void EventMapper::start_block(const Json& event) {
  // Called here as well, so that a reply begins even if the service sends no "message_start".
  reply_.start();
  if (auto block = new_block(member_or_null(event, "content_block")))
    blocks_.push_back({integer_member(event, "index").value_or(0), reply_.begin_block(*std::move(block))});
}

EventMapper::Block* EventMapper::find_block(const Json& event) {
  // The newest: some services number no blocks, or all alike.
  const int64_t number = integer_member(event, "index").value_or(0);
  // Searching from the back matters when numbers repeat: with two blocks numbered 0, a delta goes
  // to the second.
  const auto found = std::find_if(blocks_.rbegin(), blocks_.rend(),
                                  [&](const Block& block) { return block.number == number; });
  return found == blocks_.rend() ? nullptr : &*found;
}

// A delta counts only if its type fits the kind of block it is meant for; others, and those
// without a block, are ignored.
void EventMapper::grow_block(const Json& event) {
  Block* const block = find_block(event);
  if (!block) return;
  const Json& delta = member_or_null(event, "delta");
  const std::string_view type = text_or_empty(delta, "type");
  Content& content = reply_.message.content[block->index];
  if (type == "text_delta" && std::holds_alternative<TextContent>(content)) {
    reply_.add_text(block->index, text_or_empty(delta, "text"));
  } else if (auto* thinking = std::get_if<ThinkingContent>(&content); thinking && !thinking->redacted) {
    // Redacted blocks never get here, as a signature delta would be appended to their data and
    // spoil it.
    if (type == "thinking_delta") reply_.add_text(block->index, text_or_empty(delta, "thinking"));
    if (type != "signature_delta") return;
    if (!thinking->thinking_signature) thinking->thinking_signature.emplace();
    *thinking->thinking_signature += text_or_empty(delta, "signature");
  } else if (auto* call = std::get_if<ToolCall>(&content); call && type == "input_json_delta") {
    // A piece can break off anywhere, as in {"path":"a. The gathered text is therefore read as
    // unfinished JSON each time, and the call shows what is known so far before the piece is
    // passed on.
    const std::string_view piece = text_or_empty(delta, "partial_json");
    block->arguments += piece;
    call->arguments = ToolArguments::unfinished(block->arguments);
    reply_.add_arguments(block->index, piece);
  }
}

// Replaces the provisional arguments with a final reading of the gathered text. Without pieces
// there is nothing to read, and the input from the start must not be overwritten.
void EventMapper::end_block(const Json& event) {
  Block* const block = find_block(event);
  if (!block) return;
  // Some endpoints send the whole input with the block's start.
  if (auto* call = std::get_if<ToolCall>(&reply_.message.content[block->index]);
      call && !block->arguments.empty())
    call->arguments = ToolArguments::finished(block->arguments);
  reply_.end_block(block->index);
}

void EventMapper::change_message(const Json& event) {
  const Json& delta = member_or_null(event, "delta");
  if (const auto reason = string_member(delta, "stop_reason"))
    set_stop_reason(*reason, member_or_null(delta, "stop_details"));
  Usage& usage = reply_.message.usage;
  const Json& counts = member_or_null(event, "usage");
  // The counts are running totals, so they replace the old ones and aren't added. A missing count
  // keeps its value: after 10 input and 1 output, a report of 25 output alone gives a total of 35.
  const auto update = [&](int64_t& count, std::string_view key) {
    count = integer_member(counts, key).value_or(count);
  };
  update(usage.input, "input_tokens");
  update(usage.output, "output_tokens");
  update(usage.cache_read, "cache_read_input_tokens");
  update(usage.cache_write, "cache_creation_input_tokens");
  if (const auto thinking =
          integer_member(member_or_null(counts, "output_tokens_details"), "thinking_tokens"))
    usage.reasoning = thinking;
  usage.total_tokens = usage.input + usage.output + usage.cache_read + usage.cache_write;
  reply_.publish();
}

// Only records the outcome; the reply is ended later by finish, which passes error_message on. A
// reason that isn't in the table counts as an error, so that an unknown ending doesn't pass for a
// complete answer.
void EventMapper::set_stop_reason(std::string_view reason, const Json& details) {
  using enum StopReason;
  static constexpr std::pair<std::string_view, StopReason> reasons[] = {
      {"end_turn", stop},
      {"pause_turn", stop},
      {"stop_sequence", stop},
      {"tool_use", tool_use},
      {"max_tokens", length},
      {"refusal", error},
      {"sensitive", error},
      // Prompt and reply together have filled it.
      {"model_context_window_exceeded", length},
  };
  AssistantMessage& message = reply_.message;
  // The service's own word is kept for known reasons too, since several of them map to one value.
  message.raw_stop_reason = reason;
  const auto known = std::ranges::find(reasons, reason, &std::pair<std::string_view, StopReason>::first);
  message.stop_reason = known == std::end(reasons) ? error : known->second;
  if (known == std::end(reasons))
    message.error_message =
        fmt::format("provider error [unhandled_stop_reason]: Unhandled stop reason: {}", reason);
  else if (reason == "refusal")
    message.error_message =
        string_member(details, "explanation").value_or("The model refused to complete the request");
  else if (reason == "sensitive")
    message.error_message = "Provider stopped with: sensitive";
}

// A missing reason is an error only if "message_stop" is missing too, for then the stream broke
// off. With "message_stop" alone the reply counts as a normal stop, and a reason alone is also
// enough.
void finish(Reply& reply, const ModelCost& cost, bool stopped) {
  AssistantMessage& message = reply.message;
  if (message.stop_reason == StopReason::pending && !stopped)
    return reply.fail({"Anthropic stream ended without a stop reason"});
  if (message.stop_reason == StopReason::pending) message.stop_reason = StopReason::stop;
  if (message.stop_reason == StopReason::error) return reply.fail({message.error_message.value_or("")});
  reply.finish(cost);
}

Error unreadable_event(const http::SseEvent& event, const Error& reason) {
  // Carriage returns become line breaks, so "\r\n" leaves an empty line, which is dropped below.
  // The rest is joined with a written-out "\n" to keep the message on one line.
  std::string lines = replace_all(to_utf8(event.raw), "\r", "\n");
  std::vector<std::string> filled;
  for (const std::string_view line : split(lines, '\n'))
    if (!line.empty()) filled.emplace_back(line);
  return {fmt::format("sse error: Could not parse Anthropic SSE event {}: {}; data={}; raw={}", event.name,
                      reason.message, event.data, join(filled, "\\n"))};
}

}  // namespace

void read_stream(Reply& reply, const ModelCost& cost, SseReader& events, Diagnostics* diagnostics) {
  const FigureTimer whole(diagnostics, Diagnostics::mapper_ns);
  EventMapper mapper(reply);
  JsonScratch scratch;
  while (!mapper.stopped()) {
    FigureTimer pull(diagnostics, Diagnostics::mapper_pull_ns);
    const auto next = events.next_event();
    pull.stop();
    if (!next) return reply.fail(next.error());
    // The stream has ended without an error. Whether the reply is complete is for finish to say.
    if (!*next) break;
    const http::SseEvent& event = **next;
    if (diagnostics) diagnostics->count_event();
    if (event.name == "error") return reply.fail({fmt::format("provider error [sse_error]: {}", event.data)});
    // Done before parsing, so that data of events nobody handles costs nothing and can't fail the
    // reply.
    const auto row = std::ranges::find(EventMapper::rows, event.name, &EventMapper::Row::name);
    if (row == std::end(EventMapper::rows)) continue;

    FigureTimer parse(diagnostics, Diagnostics::mapper_parse_ns);
    // Declared out here because `data` may point to it until the event is applied.
    Json repaired;
    auto data = scratch.parse(event.data);
    if (!data) {
      // Some endpoints leave control characters in their texts as they are.
      auto again = parse_json_with_escapes(event.data);
      if (!again) return reply.fail(unreadable_event(event, again.error()));
      repaired = *std::move(again);
      data = &repaired;
    }
    parse.stop();
    const FigureTimer apply(diagnostics, Diagnostics::mapper_apply_ns);
    (mapper.*row->apply)(**data);
  }
  finish(reply, cost, mapper.stopped());
}

void read_whole(Reply& reply, http::ClientResponse& response) {
  // At most 64 MiB (64 × 1,048,576 bytes) are asked for.
  const auto body = response.read_all(64 << 20);
  if (!body && body.error().kind == ErrorKind::cancelled)
    return reply.fail({"abort error: Request aborted", ErrorKind::cancelled});
  if (!body) return reply.fail({"http error: failed to read non-stream response: " + body.error().message});
  const auto json = parse_json(to_utf8(*body));
  if (!json) return reply.fail({"failed to parse non-stream response: " + json.error().message});

  const Json& content = member_or_null(*json, "content");
  // Content that isn't an array counts as empty and so fails the check for blank text.
  const SharedText text = content.is_array() ? join_json_text_parts(content.get_array()) : "";
  if (is_blank(text)) return reply.fail({"non-stream response contained no text content"});
  // All but the text is set before the reply starts. Cache counts aren't read here, so the total
  // is input plus output.
  AssistantMessage& message = reply.message;
  if (const auto id = string_member(*json, "id")) message.response_id = *id;
  if (const auto model = string_member(*json, "model")) message.response_model = *model;
  const Json& usage = member_or_null(*json, "usage");
  message.usage.input = integer_member(usage, "input_tokens").value_or(0);
  message.usage.output = integer_member(usage, "output_tokens").value_or(0);
  message.usage.total_tokens = message.usage.input + message.usage.output;
  message.stop_reason = StopReason::stop;

  reply.start();
  const size_t index = reply.begin_block(TextContent());
  reply.add_text(index, text);
  reply.end_block(index);
  reply.finish({});
}

}  // namespace corvid::anthropic
