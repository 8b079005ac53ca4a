/*
 * Holds back at most one long reply piece and merges the next into it when both belong to the same
 * block. Whatever can't be merged first sends the held event on, which keeps the order. The owner
 * must call tell_in_time at the time it returned, as nothing here runs on a timer.
 */
#include "server/engine/piece_joiner.h"

namespace corvid::server {
namespace {

constexpr size_t long_event = 4096;
constexpr std::chrono::milliseconds longest_wait{50};

// What has been added to the reply; null when nothing was.
const Json* piece_of(const Json& event) {
  if (string_member(event, "type") != "message_update") return nullptr;
  const Json* step = find_member(event, "assistantMessageEvent");
  return step && string_member(*step, "delta") ? step : nullptr;
}

Json block_of(const Json& piece) {
  const Json* index = find_member(piece, "contentIndex");
  return {string_member(piece, "type").value_or(""), index ? *index : Json(nullptr)};
}

}  // namespace

void PieceJoiner::take(Json event, size_t size) {
  // Short events and those that aren't pieces pass at once, after the one held.
  const bool waits = size >= long_event && piece_of(event);
  if (waits && join(event)) return;
  tell_all();
  if (!waits) return tell_(std::move(event));
  waiting_ = std::move(event);
  // join leaves this time alone, so a steady stream of pieces can't put the telling off beyond 50
  // ms from the first.
  until_ = Clock::now() + longest_wait;
}

bool PieceJoiner::join(Json& event) {
  if (!waiting_) return false;
  const Json &piece = *piece_of(event), &earlier = *piece_of(*waiting_);
  if (block_of(piece) != block_of(earlier)) return false;
  // Copied, because the next steps overwrite the event that `earlier` points into.
  std::string delta(*string_member(earlier, "delta"));
  delta += *string_member(piece, "delta");
  // The newer event already has the whole reply; just its delta lacks the earlier text. "b" and
  // then "c" become the newer event with "bc".
  waiting_ = std::move(event);
  waiting_->at("assistantMessageEvent").get_object()["delta"] = delta;
  return true;
}

PieceJoiner::Clock::time_point PieceJoiner::tell_in_time() {
  if (waiting_ && Clock::now() >= until_) tell_all();
  return waiting_ ? until_ : Clock::time_point::max();
}

void PieceJoiner::tell_all() {
  if (waiting_) tell_(*std::exchange(waiting_, std::nullopt));
}

}  // namespace corvid::server
