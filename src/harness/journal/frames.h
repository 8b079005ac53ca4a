// Keeps the replies of a run while they arrive, so that one that is cut off can be rebuilt.
#pragma once

#include <cstdint>
#include <string>

#include "agent/events.h"
#include "ai/frames.h"
#include "harness/session/storage.h"

namespace corvid {

/// Each reply is a stream of its own, numbered from 0. Frames go straight into the journal, which lies
/// in memory: one costs the same at the end of a long reply as at its start.
class FrameProgress {
 public:
  FrameProgress(SessionStorage& session, std::string run_id);
  /// Writes how much there was to do, when RNIMBO_FRAME_DIAGNOSTICS asks for it.
  ~FrameProgress();
  FrameProgress(const FrameProgress&) = delete;
  FrameProgress& operator=(const FrameProgress&) = delete;

  /// Takes what an event adds to a reply. It never stops a run: what can't be kept is logged.
  void record(const AgentEvent& event);

  /// Of the reply that arrives, or arrived last.
  uint64_t stream_index() const { return next_stream_ - 1; }

  /// The record that a reply is about to become that entry.
  JournalRecord commit_record(uint64_t stream, const std::string& entry_id);
  void retire_stream(uint64_t stream);

 private:
  void append_frame(const AssistantMessageEvent& event);
  JournalRecord frame_record(uint64_t stream, FrameOp operation) const;
  void append(JournalRecord record);

  SessionStorage& session_;
  const std::string run_id_;
  const bool diagnostics_;
  struct Counts {
    uint64_t frames = 0, append_ns = 0, failures = 0, commits = 0, retired = 0;
  } counts_;
  uint64_t next_stream_ = 0;
  FrameEncoder encoder_;
};

}  // namespace corvid
