// What survives of a reply that was cut off: its steps as frames, and the message rebuilt from them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "ai/event_stream.h"
#include "ai/message.h"

namespace corvid {

enum class AssistantFrameKind : uint8_t {
  start,
  text_start,
  text_delta,
  text_end,
  thinking_start,
  thinking_delta,
  thinking_end,
  toolcall_start,
  toolcall_checkpoint,  // all of the arguments' text, in place of what came before
  toolcall_delta,
  toolcall_end,
};

/// One step. A frame only holds what the ones before it don't.
struct AssistantMessageFrame {
  AssistantFrameKind kind = AssistantFrameKind::start;
  uint64_t content_index = 0;
  /// Of a delta and a checkpoint.
  SharedText text;
  /// Of a block's start and end: the block as it stood then.
  Content block;
  /// Of `start`: the message without content.
  std::shared_ptr<const AssistantMessage> partial;

  Json to_json() const;
  static Result<AssistantMessageFrame> from_json(const Json& json);
};

/// Turns the events of one stream into frames. An event that can't follow the ones before it is an
/// error and changes nothing.
class FrameEncoder {
 public:
  /// Nothing when the event adds nothing that must survive, as at the end of a reply.
  Result<std::optional<AssistantMessageFrame>> encode_assistant_event(const AssistantMessageEvent& event);

 private:
  struct OpenBlock {
    std::string_view type;  // see Content::type
    size_t written = 0;     // how much of its text the frames hold
    /// What a tool call began with. Until its text says as much it is held back, or a replay would
    /// show less than there was at the start.
    std::optional<ToolArguments> awaited = {};
    SharedText held_back = {};
    size_t next_check = 0;  // the length at which it is worth reading the text again
  };
  struct Step;
  static const Step steps[];
  using Frame = std::optional<AssistantMessageFrame>;

  Result<Frame> start_block(const AssistantMessageEvent& event, const Step& step);
  Result<Frame> grow_text(const AssistantMessageEvent& event, const Step& step);
  Result<Frame> grow_arguments(const AssistantMessageEvent& event, const Step& step);
  Result<Frame> end_block(const AssistantMessageEvent& event, const Step& step);
  Result<OpenBlock*> find_open(const AssistantMessageEvent& event, const Step& step);

  std::map<size_t, OpenBlock> open_;
  bool started_ = false;
  bool terminated_ = false;
};

/// The message as far as the frames tell it, still pending; nothing when there is no start.
Result<std::optional<AssistantMessage>> replay_assistant_frames(
    std::span<const AssistantMessageFrame> frames);

}  // namespace corvid
