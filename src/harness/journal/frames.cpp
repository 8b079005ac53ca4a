#include "harness/journal/frames.h"

#include "base/log.h"

namespace corvid {
namespace {

constexpr const char* log_target = "corvid_harness::frame_progress";

}  // namespace

void FrameProgress::record(const AgentEvent& event) {
  if (const auto* update = std::get_if<MessageUpdateEvent>(&event)) return append_frame(update->event);
  const auto* start = std::get_if<MessageStartEvent>(&event);
  const auto* reply = start ? std::get_if<AssistantMessage>(start->message.get()) : nullptr;
  if (!reply) return;
  ++next_stream_;
  encoder_ = {};
  append_frame({.kind = AssistantEventKind::start, .message = {start->message, reply}});
}

void FrameProgress::append_frame(const AssistantMessageEvent& event) {
  auto frame = encoder_.encode_assistant_event(event);
  if (!frame)
    return log_warn(log_target, "dropping a frame that violates the stream contract",
                    {{"stream_index", stream_index()}, {"error", frame.error().message}});
  if (!*frame) return;
  JournalRecord record = frame_record(stream_index(), FrameOp::append);
  std::get<AssistantFrame>(record.content).frame = **std::move(frame);
  append(std::move(record));
}

JournalRecord FrameProgress::frame_record(uint64_t stream, FrameOp operation) const {
  return {.content = AssistantFrame{.run_id = run_id_, .stream_index = stream, .op = operation}};
}

JournalRecord FrameProgress::commit_record(uint64_t stream, const std::string& entry_id) const {
  JournalRecord record = frame_record(stream, FrameOp::commit_stream);
  std::get<AssistantFrame>(record.content).entry_id = entry_id;
  return record;
}

void FrameProgress::retire_stream(uint64_t stream) {
  append(frame_record(stream, FrameOp::clear_stream));
}

void FrameProgress::append(JournalRecord record) {
  const auto appended = session_.append_record(std::move(record));
  if (!appended)
    log_warn(log_target, "could not append an assistant frame", {{"error", appended.error().message}});
}

}  // namespace corvid
