/*
 * Reads the event stream of a Responses call and builds the assistant's reply from it.
 * stream_responses hands start_call a reader, which takes events one at a time, drops repeats,
 * settles the event's type and passes it to the mapper. The mapper looks the type up in a table,
 * and the row's handler changes the blocks, the metadata or the stop reason. The mapper and its
 * blocks work on the same reply, which is published after each known event until a terminal event,
 * a [DONE] or an error closes it.
 */
#include "ai/providers/openai/responses.h"

#include <algorithm>
#include <unordered_map>

#include "ai/providers/json_members.h"
#include "ai/providers/openai/call.h"
#include "ai/providers/openai/responses_blocks.h"
#include "ai/providers/openai/responses_request.h"
#include "base/json_scratch.h"
#include "base/text.h"

namespace corvid::openai {
namespace {

// The service counts cached tokens within its input, so they are taken out to avoid counting them
// twice: 100 input tokens with 30 read from the cache and 10 written to it leave 60. A missing
// count is 0, except that reasoning stays unset.
Usage read_usage(const Json& usage) {
  const auto count = [](const Json& counts, std::string_view key) { return integer_member(counts, key); };
  const Json& input = member_or_null(usage, "input_tokens_details");
  const int64_t all_input = count(usage, "input_tokens").value_or(0);
  Usage read{.output = count(usage, "output_tokens").value_or(0),
             .cache_read = count(input, "cached_tokens").value_or(0),
             .cache_write = count(input, "cache_write_tokens").value_or(0),
             .reasoning = count(member_or_null(usage, "output_tokens_details"), "reasoning_tokens")};
  // Keeps the count from going negative when the details add up to more than the input.
  read.input = std::max<int64_t>(all_input - read.cache_read - read.cache_write, 0);
  read.total_tokens = count(usage, "total_tokens").value_or(all_input + read.output);
  return read;
}

// Looks for the error in the response, then in the event, then takes the response itself if it has
// a code or message. That last step serves an event like
// {"type":"error","code":"c","message":"m"}, which fail_response passes as both arguments and
// which gives "c: m".
std::string describe_failure(const Json& event, const Json& response) {
  const Json* error = &member_or_null(response, "error");
  if (error->is_null()) error = &member_or_null(event, "error");
  if (error->is_null() && (find_member(response, "code") || find_member(response, "message")))
    error = &response;
  if (error->is_null()) {
    if (const auto reason = string_member(member_or_null(response, "incomplete_details"), "reason"))
      return fmt::format("incomplete: {}", *reason);
    return std::string(string_member(event, "message").value_or("Responses API error"));
  }
  const auto code = string_member(*error, "code"), message = string_member(*error, "message");
  if (code && message) return fmt::format("{}: {}", *code, *message);
  if (code || message) return std::string(code ? *code : *message);
  return write_json(*error);
}

// A negative index counts as none, because ResponsesBlocks looks up -1 when there is no index.
std::optional<int64_t> output_index(const Json& event) {
  const auto index = integer_member(event, "output_index");
  return index && *index >= 0 ? index : std::nullopt;
}

// Turns the service's events into the steps of a reply.
class EventMapper {
 public:
  // Keeps references to the reply and the model, so both must outlive the mapper.
  EventMapper(Reply& reply, const Model& model, const TextTools& text_tools)
      : reply_(reply), model_(model), blocks_(reply, text_tools) {}

  /// False once the reply is over.
  bool apply(std::string_view type, const Json& event);

  // Ends the blocks first, so that calls have their final content. The stop reason is then set
  // anew, over any that note_final_answer put there. A null status, from [DONE], gives tool_use or
  // stop.
  void finish(std::optional<std::string_view> status) {
    blocks_.end_all();
    AssistantMessage& message = reply_.message;
    message.raw_stop_reason = status;
    const bool calls = std::ranges::any_of(
        message.content, [](const Content& block) { return std::holds_alternative<ToolCall>(block); });
    // A reply cut short counts as length even when it holds calls.
    message.stop_reason = status == "incomplete" ? StopReason::length
                          : calls                ? StopReason::tool_use
                                                 : StopReason::stop;
    if (status == "failed" || status == "canceled" || status == "cancelled") {
      message.stop_reason = StopReason::error;
      message.error_message = fmt::format("OpenAI Responses finished with status {}", *status);
    }
    reply_.finish(model_.cost);
  }

 private:
  // Ties an event type to its handler. Several rows may share a handler and differ in the item
  // type they look for and the member they read; the defaults fit a delta of a message.
  struct Row {
    std::string_view type;
    void (EventMapper::*apply)(const Row& row, const Json& event);
    ItemType item = ItemType::message;  // what the event belongs to
    std::string_view text = "delta";    // the key of what it brings
  };
  static const Row rows[];

  void begin_response(const Row&, const Json& event) { take_metadata(member_or_null(event, "response")); }

  // Runs at the start and at the end of a response. Missing members leave the earlier values
  // alone, while a new usage replaces the old one whole.
  void take_metadata(const Json& response) {
    AssistantMessage& message = reply_.message;
    if (const auto id = string_member(response, "id")) message.response_id = *id;
    if (const auto model = string_member(response, "model")) message.response_model = *model;
    if (const Json* usage = find_member(response, "usage")) message.usage = read_usage(*usage);
  }

  // The model has said all it wants to say, though more may follow.
  void note_final_answer(const Json& item) {
    if (reply_.message.stop_reason == StopReason::pending && string_member(item, "type") == "message" &&
        string_member(item, "phase") == "final_answer")
      reply_.message.stop_reason = StopReason::stop;
  }

  void begin_item(const Row&, const Json& event) {
    const Json& item = member_or_null(event, "item");
    note_final_answer(item);
    if (const auto view = view_item(item)) blocks_.begin_item(*view, output_index(event));
  }

  void end_item(const Row&, const Json& event) {
    const Json& item = member_or_null(event, "item");
    note_final_answer(item);
    if (const auto view = view_item(item)) blocks_.end_item(*view, output_index(event));
  }

  // May also begin a block, when an event comes for an item that wasn't announced, and gives null
  // for a block that has ended. Handlers that need a text check for it first, so that an event
  // without one starts no empty block.
  ResponsesBlocks::Block* find_block(const Row& row, const Json& event) {
    const auto member = [&](std::string_view key) { return string_member(event, key).value_or(""); };
    return blocks_.find_for_event({.type = row.item,
                                   .id = member(find_member(event, "item_id") ? "item_id" : "id"),
                                   .call_id = member("call_id"),
                                   .name = member("name")},
                                  output_index(event));
  }

  void begin_part(const Row& row, const Json& event) {
    // Called for its side effect: a part that comes before its item begins the block.
    if (string_member(member_or_null(event, "part"), "type")) find_block(row, event);
  }

  void add_text(const Row& row, const Json& event) {
    const auto text = string_member(event, row.text);
    if (!text) return;
    if (const auto* block = find_block(row, event)) reply_.add_text(block->index, *text);
  }

  // Sets a blank line after each part of a summary. The one after the last part goes when
  // end_reasoning takes the joined texts of the finished item.
  void end_summary_part(const Row& row, const Json& event) {
    if (const auto* block = find_block(row, event)) reply_.add_text(block->index, "\n\n");
  }

  void add_input(const Row& row, const Json& event) {
    const auto text = string_member(event, row.text);
    if (!text) return;
    if (auto* block = find_block(row, event)) blocks_.add_input(*block, *text);
  }

  void end_arguments(const Row& row, const Json& event) {
    const auto text = string_member(event, row.text);
    if (!text) return;
    if (auto* block = find_block(row, event)) blocks_.set_arguments(*block, *text);
  }

  void end_plain_input(const Row& row, const Json& event) {
    // Without a final text, what has come so far is taken as the whole. The string is a copy,
    // because end_plain_input may clear block->input while it still needs the text.
    if (auto* block = find_block(row, event))
      blocks_.end_plain_input(*block, std::string(string_member(event, row.text).value_or(block->input)));
  }

  void end_response(const Row& row, const Json& event) {
    over_ = true;
    const Json* inner = find_member(event, "response");
    const Json& response = inner ? *inner : event;
    take_metadata(response);
    if (const Json& output = member_or_null(response, "output"); output.is_array()) {
      int64_t index = 0;
      // The list in the last event completes items that are here and adds those that had no events
      // of their own. The index also counts items of unknown type, to stay in step with
      // output_index.
      for (const Json& item : output.get_array()) {
        if (const auto view = view_item(item)) blocks_.end_item(*view, index);
        ++index;
      }
    }
    // With no status in the response or the event, the type decides, so a bare response.incomplete
    // still ends as length.
    auto status = string_member(response, "status");
    if (!status) status = string_member(event, "status");
    finish(status.value_or(row.type == "response.incomplete" ? "incomplete" : "completed"));
  }

  void fail_response(const Row&, const Json& event) {
    over_ = true;
    const Json* inner = find_member(event, "response");
    const Json& response = inner ? *inner : event;
    // Taken before failing, so that a failed reply keeps the id, model and usage it came with.
    take_metadata(response);
    if (const auto status = string_member(response, "status")) reply_.message.raw_stop_reason = *status;
    reply_.fail({describe_failure(event, response)});
  }

  Reply& reply_;
  const Model& model_;
  ResponsesBlocks blocks_;
  bool over_ = false;
};

// The search starts at the top, so the deltas, which come in great numbers, are found soonest.
const EventMapper::Row EventMapper::rows[] = {
    {"response.output_text.delta", &EventMapper::add_text},
    {"response.function_call_arguments.delta", &EventMapper::add_input, ItemType::function_call},
    {"response.reasoning_summary_text.delta", &EventMapper::add_text, ItemType::reasoning},
    {"response.reasoning_text.delta", &EventMapper::add_text, ItemType::reasoning},
    {"response.custom_tool_call_input.delta", &EventMapper::add_input, ItemType::custom_tool_call},
    {"response.refusal.delta", &EventMapper::add_text},
    {"response.created", &EventMapper::begin_response},
    {"response.output_item.added", &EventMapper::begin_item},
    {"response.output_item.done", &EventMapper::end_item},
    {"response.content_part.added", &EventMapper::begin_part},
    {"response.reasoning_summary_part.done", &EventMapper::end_summary_part, ItemType::reasoning},
    {"response.function_call_arguments.done", &EventMapper::end_arguments, ItemType::function_call,
     "arguments"},
    {"response.custom_tool_call_input.done", &EventMapper::end_plain_input, ItemType::custom_tool_call,
     "input"},
    {"response.completed", &EventMapper::end_response},
    {"response.incomplete", &EventMapper::end_response},
    {"response.done", &EventMapper::end_response},
    {"response.failed", &EventMapper::fail_response},
    {"error", &EventMapper::fail_response},
};

bool EventMapper::apply(std::string_view type, const Json& event) {
  const auto row = std::ranges::find(rows, type, &Row::type);
  // An unknown type changes nothing and lets the stream go on.
  if (row == std::end(rows)) return true;
  (this->*row->apply)(*row, event);
  if (!over_) reply_.publish();
  return !over_;
}

// Finds events that come twice. A service that uses a number for two different ones doesn't number them,
// and from then on nothing is a repeat.
class RepeatFilter {
 public:
  // Number and data must both match: a second 5 with the same data is a repeat, while a 5 with
  // other data turns the filter off for the rest of the reply. An event without a number isn't
  // checked.
  bool is_repeat(const Json& event, std::string_view data) {
    const auto number = integer_member(event, "sequence_number");
    if (!number || !numbered_) return false;
    const size_t digest = std::hash<std::string_view>()(data);
    const auto [seen, is_new] = digests_.emplace(*number, digest);
    if (is_new || seen->second == digest) return !is_new;
    numbered_ = false;
    digests_.clear();
    return false;
  }

 private:
  bool numbered_ = true;
  std::unordered_map<int64_t, size_t> digests_;
};

// The name of the SSE event wins unless it is empty, or is a general word while the data has a
// type of the service's own. So the name "message" with the type "response.created" gives
// "response.created".
std::string_view event_type(const http::SseEvent& event, const Json& data) {
  const std::string_view type = string_member(data, "type").value_or("");
  const bool generic =
      event.name.empty() || ((event.name == "data" || event.name == "event" || event.name == "message") &&
                             (type == "error" || type.starts_with("response.")));
  return generic ? type : event.name;
}

void read_reply(Reply& reply, SseReader& events, EventMapper mapper) {
  RepeatFilter repeats;
  JsonScratch scratch;
  while (true) {
    const auto next = events.next_event();
    if (!next) return reply.fail(next.error());
    // Running out of events is a failure too, since a complete reply ends with a terminal event or
    // [DONE].
    if (!*next) return reply.fail({"OpenAI Responses stream ended before a terminal response event"});
    const http::SseEvent& event = **next;
    const std::string_view data = trim(event.data);
    if (data == "[DONE]") return mapper.finish(std::nullopt);
    if (data.empty()) continue;
    const auto json = scratch.parse(event.data);
    if (!json)
      return reply.fail(
          {fmt::format("invalid OpenAI Responses SSE event: {}; data={}", json.error().message, event.data)});
    // Must come before apply, as a delta applied twice would double its text.
    if (repeats.is_repeat(**json, event.data)) continue;
    if (!mapper.apply(event_type(event, **json), **json)) return;
  }
}

}  // namespace

AssistantEventStream stream_responses(const HttpProviderSettings& settings, const Model& model,
                                      const ProviderContext& context, const StreamOptions& options) {
  // The tools are looked up now, because the reader gets the model but not the context.
  const auto read = [text_tools = find_text_tools(model, context.tools)](Reply& reply, const Model& model,
                                                                         SseReader& events) {
    read_reply(reply, events, EventMapper(reply, model, text_tools));
  };
  return start_call({model_api::openai_responses, make_responses_request, read}, settings, model, context,
                    options);
}

}  // namespace corvid::openai
