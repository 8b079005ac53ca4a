#include "server/stream/frames.h"

namespace corvid::server {

std::string ready_frame() {
  return write_json(JsonObject{
      {"op", "ready"},
      {"protocol", 1},
      {"limits",
       {{"channels", max_channels}, {"frameBytes", max_client_frame}, {"terminalInputBytes", 65536}}}});
}

std::string pong_frame() {
  return R"({"op":"pong"})";
}

std::string bye_frame() {
  return R"({"op":"bye","reason":"shutdown"})";
}

std::string sub_ok_frame(uint64_t id, std::string_view channel) {
  return write_json(JsonObject{{"op", "sub_ok"}, {"id", id}, {"channel", channel}});
}

std::string subscription_error_frame(uint64_t id, std::string_view channel, std::string_view code,
                                     std::string_view message) {
  return write_json(
      JsonObject{{"op", "sub_err"}, {"id", id}, {"channel", channel}, {"code", code}, {"message", message}});
}

std::string command_result_frame(std::string_view channel, const Json& request_id, int status,
                                 std::string_view body) {
  std::string frame = write_json(
      JsonObject{{"op", "cmd_result"}, {"channel", channel}, {"id", request_id}, {"status", status}});
  frame.back() = ',';
  frame += R"("body":)";
  frame += body;
  frame += '}';
  return frame;
}

std::string event_frame(std::string_view channel, uint64_t seq, std::string_view payload) {
  std::string frame;
  frame.reserve(payload.size() + channel.size() + 64);
  frame += R"({"op":"ev","channel":)";
  append_json_string(frame, channel);
  frame += R"(,"seq":)";
  frame += std::to_string(seq);
  frame += R"(,"data":)";
  frame += payload;
  frame += '}';
  return frame;
}

const FrameText& EventFrame::text(bool brief) const {
  if (brief && news_) return news_;
  if (const auto write = std::exchange(write_, nullptr))
    whole_ = std::make_shared<const std::string>(write());
  return whole_;
}

std::optional<EventParts> read_event_frame(std::string_view frame) {
  constexpr std::string_view start = R"({"op":"ev")", before_seq = R"(,"seq":)", before_data = R"(,"data":)";
  // A quote in the channel's name is escaped, so the first place is the right one.
  const size_t seq = frame.find(before_seq);
  const size_t data = frame.find(before_data, seq);
  if (!frame.starts_with(start) || data == frame.npos) return std::nullopt;
  const size_t seq_start = seq + before_seq.size(), payload_start = data + before_data.size();
  return EventParts{frame.substr(seq_start, data - seq_start),
                    frame.substr(payload_start, frame.size() - 1 - payload_start)};
}

std::string lost_events_frame(std::string_view channel, uint64_t from, uint64_t to) {
  return write_json(
      JsonObject{{"op", "gap"}, {"channel", channel}, {"from", from}, {"to", to}, {"dropped", true}});
}

std::string cursor_too_old_frame(std::string_view channel, uint64_t from, uint64_t to) {
  return write_json(JsonObject{
      {"op", "gap"}, {"channel", channel}, {"from", from}, {"to", to}, {"reason", "cursor_too_old"}});
}

}  // namespace corvid::server
