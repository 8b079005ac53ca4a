// Where the time of a request to the Anthropic Messages API goes, and how large it is.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>

namespace corvid::anthropic {

/// One line on standard error for each request, written when this is destroyed. RNIMBO_PROVIDER_DIAGNOSTICS
/// switches it on, or else RNIMBO_AGENT_DIAGNOSTICS; RNIMBO_PROVIDER_DIAGNOSTICS_DETAIL adds the sizes.
class Diagnostics {
 public:
  enum Figure : uint8_t {
    params_build_ns,
    normalize_ns,
    deferred_tools_ns,
    convert_messages_ns,
    convert_tools_ns,
    context_tokens_ns,
    preencoded_json_ns,
    build_total_ns,
    request_encode_ns,
    request_json_ns,
    request_build_ns,
    request_body_bytes,
    messages_bytes,
    tools_bytes,
    system_bytes,
    message_count,
    http_wait_ns,
    sse_events,
    mapper_ns,
    mapper_pull_ns,
    mapper_parse_ns,
    mapper_apply_ns,
    sse_first_event_ns,
    total_ns,
    figure_count,
  };

  /// Null while the diagnostics are off.
  static std::unique_ptr<Diagnostics> begin();
  ~Diagnostics();

  uint64_t& operator[](Figure figure) { return figures_[figure]; }
  /// Call it for each event of the reply, when the time waited for it is added.
  void count_event() {
    if (figures_[sse_events]++ == 0) figures_[sse_first_event_ns] = figures_[mapper_pull_ns];
  }

 private:
  Diagnostics() = default;
  std::array<uint64_t, figure_count> figures_{};
};

/// Adds the time that it lives to a figure; without diagnostics it does nothing.
class FigureTimer {
 public:
  using Clock = std::chrono::steady_clock;

  FigureTimer(Diagnostics* diagnostics, Diagnostics::Figure figure)
      : diagnostics_(diagnostics), figure_(figure) {
    if (diagnostics_) start_ = Clock::now();
  }
  ~FigureTimer() { stop(); }
  void stop() {
    if (diagnostics_) (*diagnostics_)[figure_] += (Clock::now() - start_) / std::chrono::nanoseconds(1);
    diagnostics_ = nullptr;
  }
  FigureTimer(const FigureTimer&) = delete;
  FigureTimer& operator=(const FigureTimer&) = delete;

 private:
  Diagnostics* diagnostics_;
  const Diagnostics::Figure figure_;
  Clock::time_point start_;
};

}  // namespace corvid::anthropic
