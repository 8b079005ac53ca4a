/*
 * Encodes a run's assistant events into frames and appends them to the session's journal under the
 * run's id and a stream number. record() opens a stream when a reply starts and sends later
 * updates to the same encoder, so events have to come in the order in which they happened.
 * commit_record() only builds a record for the caller to write, whereas retire_stream() appends
 * one itself. Failures end in the log and don't reach the caller.
 */
#include "harness/journal/frames.h"

#include "base/diagnostics.h"
#include "base/log.h"
#include "os/env_text.h"

namespace corvid {
namespace {

constexpr const char* log_target = "corvid_harness::frame_progress";

}  // namespace

// The variable is read once, here: absent or "0" means no diagnostics, and another value turns
// them on.
FrameProgress::FrameProgress(SessionStorage& session, std::string run_id)
    : session_(session),
      run_id_(std::move(run_id)),
      diagnostics_(env_text("RNIMBO_FRAME_DIAGNOSTICS").value_or("0") != "0") {}

FrameProgress::~FrameProgress() {
  if (!diagnostics_) return;
  // Each frame is a batch of its own, and nobody ever waits for one.
  write_diagnostics(fmt::format(
      "RNIMBO_FRAME_DIAGNOSTICS lane=main run_id={0} frame_append_requests={1} batch_count={1} "
      "batch_records={1} "
      "append_records_calls={1} flush_requests=0 queue_wait_ns=0 flush_wait_ns=0 batch_append_ns={2} "
      "writer_failures={3} prepare_commit_flushes={4} clear_stream_before_flushes={5} "
      "clear_stream_after_flushes={5} clear_run_before_flushes=0 clear_run_after_flushes=0",
      run_id_, counts_.frames, counts_.append_ns, counts_.failures, counts_.commits, counts_.retired));
}

void FrameProgress::record(const AgentEvent& event) {
  if (const auto* update = std::get_if<MessageUpdateEvent>(&event)) return append_frame(update->event);
  const auto* start = std::get_if<MessageStartEvent>(&event);
  const auto* reply = start ? std::get_if<AssistantMessage>(start->message.get()) : nullptr;
  // Starts of messages other than assistant replies open no stream.
  if (!reply) return;
  // The first reply raises this from 0 to 1, which makes stream_index() 0. The encoder starts
  // afresh, since its state belongs to the reply before.
  ++next_stream_;
  encoder_ = {};
  append_frame({.kind = AssistantEventKind::start, .message = {start->message, reply}});
}

void FrameProgress::append_frame(const AssistantMessageEvent& event) {
  auto frame = encoder_.encode_assistant_event(event);
  if (!frame)
    return log_warn(log_target, "dropping a frame that violates the stream contract",
                    {{"stream_index", stream_index()}, {"error", frame.error().message}});
  // Success without a frame: the event leaves nothing to write.
  if (!*frame) return;
  JournalRecord record = frame_record(stream_index(), FrameOp::append);
  std::get<AssistantFrame>(record.content).frame = **std::move(frame);
  append(std::move(record));
}

JournalRecord FrameProgress::frame_record(uint64_t stream, FrameOp operation) const {
  return {.content = AssistantFrame{.run_id = run_id_, .stream_index = stream, .op = operation}};
}

JournalRecord FrameProgress::commit_record(uint64_t stream, const std::string& entry_id) {
  ++counts_.commits;
  JournalRecord record = frame_record(stream, FrameOp::commit_stream);
  std::get<AssistantFrame>(record.content).entry_id = entry_id;
  return record;
}

void FrameProgress::retire_stream(uint64_t stream) {
  ++counts_.retired;
  append(frame_record(stream, FrameOp::clear_stream));
}

void FrameProgress::append(JournalRecord record) {
  using Clock = std::chrono::steady_clock;
  const auto start = diagnostics_ ? Clock::now() : Clock::time_point();
  const auto appended = session_.append_record(std::move(record));
  if (diagnostics_) counts_.append_ns += (Clock::now() - start) / std::chrono::nanoseconds(1);
  // Clear records pass through here too and count as frames: 10 frames and one retired stream make
  // 11 requests. Failed appends are included as well.
  ++counts_.frames;
  if (!appended) ++counts_.failures;
  if (!appended)
    log_warn(log_target, "could not append an assistant frame", {{"error", appended.error().message}});
}

}  // namespace corvid
