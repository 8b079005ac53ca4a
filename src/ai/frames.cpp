/*
 * Turns the events of a reply into frames, writes and reads these as JSON, and builds the message
 * again from them. An event brings the whole message at each step, a frame only what the step
 * added, so FrameEncoder remembers for each open block how much is already written. Events have to
 * be encoded in the order of the reply, and frames replayed in the order they were encoded. The
 * end of a reply gives no frame, which is why a replayed message is still pending.
 */
#include "ai/frames.h"

#include <algorithm>

#include "ai/json_parse.h"

namespace corvid {

using EventKind = AssistantEventKind;
using FrameKind = AssistantFrameKind;

namespace {

// This and the next two give the field tables a typed view of the block. std::get throws if the
// block holds another type, so the right one must be in place before a field is touched.
const TextContent& text_block(const AssistantMessageFrame& frame) {
  return std::get<TextContent>(frame.block);
}
const ThinkingContent& thinking_block(const AssistantMessageFrame& frame) {
  return std::get<ThinkingContent>(frame.block);
}
const ToolCall& tool_call(const AssistantMessageFrame& frame) {
  return std::get<ToolCall>(frame.block);
}

constexpr Field index_field = field<&AssistantMessageFrame::content_index>("contentIndex");

constexpr std::array start_fields{field<&AssistantMessageFrame::partial>("partial")};
constexpr std::array text_start_fields{index_field, field<&text_block>("content")};
constexpr std::array thinking_start_fields{index_field, field<&thinking_block>("content")};
constexpr std::array call_start_fields{index_field, field<&tool_call>("toolCall")};
constexpr std::array delta_fields{index_field, field<&AssistantMessageFrame::text>("delta")};
// Same member as in a delta under another key: a delta is appended on replay, a checkpoint
// replaces the argument text so far.
constexpr std::array checkpoint_fields{index_field, field<&AssistantMessageFrame::text>("json")};
// In a start frame "content" is the whole block; in an end frame it is the bare text, with the
// block's other members beside it.
constexpr std::array text_end_fields{
    index_field,
    field<&text_block, &TextContent::text>("content"),
    field<&text_block, &TextContent::text_signature>("textSignature"),
};
constexpr std::array thinking_end_fields{
    index_field,
    field<&thinking_block, &ThinkingContent::thinking>("content"),
    field<&thinking_block, &ThinkingContent::thinking_signature>("thinkingSignature"),
    field<&thinking_block, &ThinkingContent::redacted>("redacted", Presence::null_if_empty),
};
constexpr std::array call_end_fields{
    index_field,
    field<&tool_call, &ToolCall::id>("id"),
    field<&tool_call, &ToolCall::name>("name"),
    field<&tool_call, &ToolCall::arguments>("arguments"),
    field<&tool_call, &ToolCall::thought_signature>("thoughtSignature"),
    field<&tool_call, &ToolCall::namespace_>("namespace"),
};

// In the order of the kinds.
constexpr std::array<std::string_view, 11> frame_names{
    "start",          "text_start",     "text_delta",
    "text_end",       "thinking_start", "thinking_delta",
    "thinking_end",   "toolcall_start", "toolcall_checkpoint",
    "toolcall_delta", "toolcall_end",
};
// What a kind of frame looks like: the block type that from_json creates and replay insists on,
// and the fields that go into the JSON.
struct FrameForm {
  std::string_view block_type;  // see Content::type
  std::span<const Field> fields;
};
// Indexed by the kind like frame_names, so both tables and the enum must keep one order. The
// checkpoint, for example, is entry 8 in both, ahead of the tool call's delta.
constexpr std::array<FrameForm, 11> frame_forms{{
    {"", start_fields},
    {"text", text_start_fields},
    {"text", delta_fields},
    {"text", text_end_fields},
    {"thinking", thinking_start_fields},
    {"thinking", delta_fields},
    {"thinking", thinking_end_fields},
    {"toolCall", call_start_fields},
    {"toolCall", checkpoint_fields},
    {"toolCall", delta_fields},
    {"toolCall", call_end_fields},
}};

std::string_view name_of(FrameKind kind) {
  return frame_names[static_cast<size_t>(kind)];
}
const FrameForm& form_of(FrameKind kind) {
  return frame_forms[static_cast<size_t>(kind)];
}

}  // namespace

// Writes only the fields in the form of this kind; whatever else is set in the frame is left out.
Json AssistantMessageFrame::to_json() const {
  return record_detail::write_record(form_of(kind).fields, this, {"type", name_of(kind)});
}

Result<AssistantMessageFrame> AssistantMessageFrame::from_json(const Json& json) {
  const auto found = TRY(record_detail::find_alternative(json, "AssistantMessageFrame", "type", frame_names));
  // The position in frame_names is taken as the kind itself, which holds only while names and enum
  // agree in order.
  AssistantMessageFrame frame{.kind = static_cast<FrameKind>(found.index)};
  const FrameForm& form = form_of(frame.kind);
  // Must come before read_record, whose accessors expect the matching type in the block. The text
  // forms have no line here because they rely on a new frame holding TextContent.
  if (form.block_type == "thinking") frame.block = ThinkingContent();
  if (form.block_type == "toolCall") frame.block = ToolCall();
  TRY(record_detail::read_record(form.fields, "AssistantMessageFrame", json, &frame));
  return frame;
}

// Ties an event to the frame it becomes, the type its block must have, and the method that does
// the work.
struct FrameEncoder::Step {
  EventKind event;
  FrameKind frame;
  std::string_view block_type;
  Result<Frame> (FrameEncoder::*encode)(const AssistantMessageEvent& event, const Step& step);
};

// Has no row for start, done and error, which encode_assistant_event deals with before it looks
// here. A new kind of event needs a row, since the result of that search is used unchecked.
const FrameEncoder::Step FrameEncoder::steps[] = {
    {EventKind::text_start, FrameKind::text_start, "text", &FrameEncoder::start_block},
    {EventKind::text_delta, FrameKind::text_delta, "text", &FrameEncoder::grow_text},
    {EventKind::text_end, FrameKind::text_end, "text", &FrameEncoder::end_block},
    {EventKind::thinking_start, FrameKind::thinking_start, "thinking", &FrameEncoder::start_block},
    {EventKind::thinking_delta, FrameKind::thinking_delta, "thinking", &FrameEncoder::grow_text},
    {EventKind::thinking_end, FrameKind::thinking_end, "thinking", &FrameEncoder::end_block},
    {EventKind::toolcall_start, FrameKind::toolcall_start, "toolCall", &FrameEncoder::start_block},
    {EventKind::toolcall_delta, FrameKind::toolcall_delta, "toolCall", &FrameEncoder::grow_arguments},
    {EventKind::toolcall_end, FrameKind::toolcall_end, "toolCall", &FrameEncoder::end_block},
};

namespace {

// Used when encoding and again when replaying, so a replay starts with no content whatever the
// start frame holds. Replay needs this to keep its blocks in step with the content.
std::shared_ptr<const AssistantMessage> without_content(const AssistantMessage& message) {
  auto snapshot = std::make_shared<AssistantMessage>(message);
  snapshot->content.clear();
  snapshot->error_message.reset();
  snapshot->stop_reason = StopReason::pending;
  return snapshot;
}

// The result points into the event's message and is good only as long as that message lives.
Result<const Content*> find_event_block(const AssistantMessageEvent& event, std::string_view type) {
  const auto& content = event.message->content;
  if (event.content_index >= content.size())
    return fail("{} event has no content block at index {}", enum_text(event.kind), event.content_index);
  const Content& block = content[event.content_index];
  if (block.type() != type)
    return fail("{} event points to {} block at index {}", enum_text(event.kind), block.type(),
                event.content_index);
  return &block;
}

// The text of a text or thinking block.
SharedText* text_of(Content& block) {
  // Null for a tool call, which is how end_block tells it from the other two types.
  if (auto* text = std::get_if<TextContent>(&block)) return &text->text;
  if (auto* thinking = std::get_if<ThinkingContent>(&block)) return &thinking->thinking;
  return nullptr;
}
std::string_view text_of(const Content& block) {
  // The cast picks the overload above, and nothing is written through it. A tool call gives an
  // empty view, so its written size starts at 0.
  const SharedText* text = text_of(const_cast<Content&>(block));
  return text ? text->view() : std::string_view();
}

// Whether `whole` says all that `part` says, and perhaps more.
bool is_json_prefix(const Json& part, const Json& whole) {
  // Strings may be cut short anywhere, while numbers, booleans and null must be equal: {"a":"he"}
  // is a prefix of {"a":"hello","b":1}, but 1 is not one of 12.
  if (part.is_string() && whole.is_string())
    return std::string_view(whole.get_string()).starts_with(std::string_view(part.get_string()));
  if (part.is_array() && whole.is_array()) {
    const auto& parts = part.get_array();
    const auto& wholes = whole.get_array();
    // The sizes are compared first because std::equal would otherwise read past the end of a
    // shorter `wholes`.
    return parts.size() <= wholes.size() &&
           std::equal(parts.begin(), parts.end(), wholes.begin(), is_json_prefix);
  }
  if (part.is_object() && whole.is_object())
    return std::ranges::all_of(part.get_object(), [&](const auto& member) {
      const Json* value = whole.get_object().if_contains(member.key());
      return value && is_json_prefix(member.value(), *value);
    });
  return part == whole;
}

}  // namespace

// Gives no value when there is nothing to write: at the end of the reply, or when a step adds
// nothing yet. The checks go from the outside in: nothing may follow the end, start comes once,
// and only an error may come without it.
Result<std::optional<AssistantMessageFrame>> FrameEncoder::encode_assistant_event(
    const AssistantMessageEvent& event) {
  const std::string_view name = enum_text(event.kind);
  if (terminated_) return fail("Assistant message event {} follows a terminal event", name);
  if (event.kind == EventKind::start) {
    if (started_) return fail("Assistant message stream contains more than one start event");
    started_ = true;
    return AssistantMessageFrame{.kind = FrameKind::start, .partial = without_content(*event.message)};
  }
  // A reply may fail before it starts.
  if (!started_ && event.kind != EventKind::error)
    return fail("Assistant message {} event appears before start", name);
  if (event.terminal()) {
    terminated_ = true;
    return std::nullopt;
  }
  const Step& step = *std::ranges::find(steps, event.kind, &Step::event);
  return (this->*step.encode)(event, step);
}

Result<FrameEncoder::Frame> FrameEncoder::start_block(const AssistantMessageEvent& event, const Step& step) {
  const Content& block = *TRY(find_event_block(event, step.block_type));
  // Text that the block starts with is in the start frame already, so it counts as written.
  OpenBlock open{.type = step.block_type, .written = text_of(block).size()};
  // A call may start with arguments that the deltas then spell out again from the beginning.
  // grow_arguments holds those pieces back until they have caught up.
  if (const auto* call = std::get_if<ToolCall>(&block); call && call->arguments != ToolArguments())
    open.awaited = call->arguments;
  // Refuses an index whose block is still open.
  if (!open_.emplace(event.content_index, std::move(open)).second)
    return fail("Assistant message block {} starts more than once", event.content_index);
  return AssistantMessageFrame{.kind = step.frame, .content_index = event.content_index, .block = block};
}

Result<FrameEncoder::Frame> FrameEncoder::grow_text(const AssistantMessageEvent& event, const Step& step) {
  OpenBlock& open = *TRY(find_open(event, step));
  // The message tells what is new, not the event: a block may start with text that an event repeats.
  const std::string_view text = text_of(*TRY(find_event_block(event, step.block_type)));
  // With "He" in the start frame, a message that still says "He" gives no frame, and one that says
  // "Hello" gives "llo". Only lengths are compared, so the text must grow at its end and keep what
  // it had.
  if (text.size() <= open.written) return std::nullopt;
  const std::string_view added = text.substr(open.written);
  open.written = text.size();
  return AssistantMessageFrame{.kind = step.frame, .content_index = event.content_index, .text = added};
}

// The added text is taken from the event, as the message has the arguments only in parsed form.
// Pieces go straight through unless the call started with arguments. In that case they are
// collected until they say at least as much, then go out together as one checkpoint. Written
// earlier, they would make a replay that stops there show less than the start frame did.
Result<FrameEncoder::Frame> FrameEncoder::grow_arguments(const AssistantMessageEvent& event,
                                                         const Step& step) {
  OpenBlock& open = *TRY(find_open(event, step));
  if (event.text.empty()) return std::nullopt;
  AssistantMessageFrame frame{.kind = step.frame, .content_index = event.content_index, .text = event.text};
  if (!open.awaited) return frame;

  open.held_back += event.text;
  const size_t size = open.held_back.size();
  // Below 4096 bytes each piece leads to a check, beyond that only growth by an eighth: after a
  // check at 8000 the next comes at 9000 or more. The checkpoint may thus come a little late, and
  // if the block ends first, the end frame has the full call anyway.
  if (size < open.next_check) return std::nullopt;
  // Reading a long text again for each piece would cost the square of its length.
  open.next_check = size < 4096 ? 0 : size + size / 8;
  if (!is_json_prefix(open.awaited->value(), parse_partial_json(open.held_back))) return std::nullopt;
  // From here on the pieces for this block are written as plain deltas.
  open.awaited.reset();
  frame.kind = FrameKind::toolcall_checkpoint;
  frame.text = std::exchange(open.held_back, {});
  return frame;
}

// Starts from the message's block, which supplies the signatures, then puts in the full text from
// the event. A tool call is taken from the event as a whole, so toolcall_end must have one.
Result<FrameEncoder::Frame> FrameEncoder::end_block(const AssistantMessageEvent& event, const Step& step) {
  AssistantMessageFrame frame{.kind = step.frame,
                              .content_index = event.content_index,
                              .block = *TRY(find_event_block(event, step.block_type))};
  // Called only for its checks. Once erased, the block takes no further delta or end.
  TRY(find_open(event, step));
  open_.erase(event.content_index);
  if (SharedText* text = text_of(frame.block))
    *text = event.text;
  else
    frame.block = *event.tool_call;
  return frame;
}

// The pointer leads into open_, so it must not be used after the block is erased.
Result<FrameEncoder::OpenBlock*> FrameEncoder::find_open(const AssistantMessageEvent& event,
                                                         const Step& step) {
  const auto open = open_.find(event.content_index);
  if (open == open_.end())
    return fail("Assistant message {} block {} has not started", step.block_type, event.content_index);
  if (open->second.type != step.block_type)
    return fail("Assistant message block {} is {}, not {}", event.content_index, open->second.type,
                step.block_type);
  return &open->second;
}

namespace {

// Builds the message frame by frame.
class Replay {
 public:
  // A frame before the start is passed over, and its kind remembered. It becomes an error only if
  // a start follows; frames without any start give no message.
  Result<> add(const AssistantMessageFrame& frame) {
    if (frame.kind == FrameKind::start) return start(frame);
    if (!message_) {
      if (!skipped_) skipped_ = frame.kind;
      return {};
    }
    if (frame.kind == FrameKind::text_start || frame.kind == FrameKind::thinking_start ||
        frame.kind == FrameKind::toolcall_start)
      return start_block(frame);
    return change_block(frame);
  }

  // Parses the argument text once, and just for calls that were cut off: an ended call has its
  // final arguments, and one without any text keeps those of its start frame. Without a message
  // there are no blocks, so the loop does not run. Moves the message out, so call it last.
  std::optional<AssistantMessage> finish() {
    for (size_t i = 0; i < blocks_.size(); ++i)
      if (!blocks_[i].ended && !blocks_[i].arguments.empty())
        std::get<ToolCall>(message_->content[i]).arguments = parse_partial_json(blocks_[i].arguments);
    return std::move(message_);
  }

 private:
  struct Block {
    // The raw text as it came, since a single piece of JSON cannot be parsed by itself.
    SharedText arguments;
    bool ended = false;
  };

  Result<> start(const AssistantMessageFrame& frame) {
    if (message_) return fail("Assistant message frame sequence contains more than one start frame");
    if (skipped_) return fail("{} frame appears before the start frame", name_of(*skipped_));
    message_ = *without_content(*frame.partial);
    return {};
  }

  Result<> start_block(const AssistantMessageFrame& frame) {
    // Blocks come in order without holes: with two in place only index 2 is accepted, 1 exists
    // already and 3 would leave a gap.
    if (frame.content_index != blocks_.size())
      return fail("Cannot start assistant message block at index {}: {}", frame.content_index,
                  frame.content_index < blocks_.size() ? "already exists" : "would leave a gap");
    message_->content.push_back(frame.block);
    blocks_.emplace_back();
    return {};
  }

  // Grows or ends a block that has started. add() calls it only once there is a message.
  Result<> change_block(const AssistantMessageFrame& frame) {
    const size_t index = frame.content_index;
    const std::string_view name = name_of(frame.kind);
    if (index >= blocks_.size()) return fail("{} frame has no started block at index {}", name, index);
    Content& content = message_->content[index];
    Block& block = blocks_[index];
    const std::string_view type = form_of(frame.kind).block_type;
    if (content.type() != type)
      return fail("{} frame expected {} block at index {}, found {}", name, type, index, content.type());
    if (block.ended) return fail("{} frame follows the end of block at index {}", name, index);

    switch (frame.kind) {
      case FrameKind::text_delta:
      case FrameKind::thinking_delta:
        *text_of(content) += frame.text;
        break;
      case FrameKind::toolcall_checkpoint:
        // Replaces instead of appending, because a checkpoint repeats the argument text from its
        // beginning.
        block.arguments = frame.text;
        break;
      case FrameKind::toolcall_delta:
        block.arguments += frame.text;
        break;
      // Only the three end kinds get here, as add() sends the starts elsewhere. Their block takes
      // the place of all that the deltas built up.
      default:
        content = frame.block;
        block.ended = true;
    }
    return {};
  }

  std::optional<AssistantMessage> message_;
  // The first kind seen before a start, kept for the error message.
  std::optional<FrameKind> skipped_;
  std::vector<Block> blocks_;  // one for each of the message's content
};

}  // namespace

// Stops at the first frame that does not fit and returns its error instead of a partial message.
// Frames that merely break off are fine: they give the reply as far as it got.
Result<std::optional<AssistantMessage>> replay_assistant_frames(
    std::span<const AssistantMessageFrame> frames) {
  Replay replay;
  for (const AssistantMessageFrame& frame : frames) TRY(replay.add(frame));
  return replay.finish();
}

}  // namespace corvid
