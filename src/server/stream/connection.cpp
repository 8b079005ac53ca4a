#include "server/stream/connection.h"

#include <algorithm>

#include "server/agent_commands.h"

namespace corvid::server {
namespace {

constexpr size_t max_result_body = 8 << 20;
constexpr size_t max_waiting_bytes = 8 << 20;  // of a client's frames, before it is held up
constexpr size_t job_overhead = 1024;

struct Operation {
  std::string_view name;
  void (StreamConnection::*take)(Json frame, size_t size);
};
constexpr Operation operations[] = {
    {"ping", &StreamConnection::answer_ping},
    {"sub", &StreamConnection::take_subscription},
    {"unsub", &StreamConnection::take_unsubscription},
    {"cmd", &StreamConnection::take_command},
};

std::optional<uint64_t> id_of(const Json& frame) {
  return whole_number(member_or_null(frame, "id"));
}

StreamCursor cursor_of(const Json& frame) {
  StreamCursor result{.brief = flag_member(frame, "brief").value_or(false)};
  const Json& cursor = member_or_null(frame, "cursor");
  if (cursor.is_string())
    result.position = std::string(cursor.get_string());
  else if (const auto number = whole_number(cursor))
    result.position = *number;
  return result;
}

}  // namespace

void StreamConnection::opened(Socket& socket) {
  socket_ = &socket;
  outbox_->send(ready_frame());
  outbox_->on_change([&socket] { socket.wake(); });
}

void StreamConnection::closed() {
  outbox_->on_change(nullptr);
  outbox_->cut_off(0, "");  // whoever waits for room goes on
  // What it follows may take long to end. Its page has room for another one meanwhile.
  state_.streams->disconnect(connection_);
  const bool follows = lanes_.with([](Lanes& lanes) {
    lanes.closed = true;
    bool any = false;
    for (auto& [name, lane] : lanes.by_channel) {
      lane.jobs.clear();
      any = any || lane.channel;
    }
    return any;
  });
  // Leaving may wait for a source's end, so only without another thread this one does it.
  if (follows && !socket_->start("stream end", [self = shared_from_this()] { self->leave_all(); }))
    leave_all();
}

void StreamConnection::receive(http::WebSocketMessage::Kind kind, std::string data) {
  if (kind != http::WebSocketMessage::Kind::text || outbox_->ending()) return;
  auto frame = parse_json(data);
  const auto name = frame ? string_member(*frame, "op") : std::nullopt;
  if (!name) return;
  const auto* operation = std::ranges::find(operations, *name, &Operation::name);
  if (operation != std::end(operations)) (this->*operation->take)(*std::move(frame), data.size());
}

bool StreamConnection::full() const {
  return lanes_.with([](const Lanes& lanes) { return lanes.waiting_bytes >= max_waiting_bytes; });
}

void StreamConnection::answer_ping(Json /*frame*/, size_t /*size*/) {
  outbox_->send_if_soon(pong_frame());
}

void StreamConnection::take_subscription(Json frame, size_t size) {
  const auto id = id_of(frame);
  const auto channel = string_member(frame, "channel");
  if (!id || !channel) return;
  const std::string name(*channel);
  const auto [has_room, earlier] = lanes_.with([&](Lanes& lanes) {
    std::pair<bool, std::string> result{lanes.asked.size() < max_channels, ""};
    if (!result.first) return result;
    std::string& known = lanes.asked[*id];
    if (known != name) result.second = std::exchange(known, name);
    return result;
  });
  // The client can't name the channel any more that had this number.
  if (!earlier.empty()) add_job(earlier, {&StreamConnection::unsubscribe, frame, 0});
  add_job(name, {has_room ? &StreamConnection::subscribe : &StreamConnection::refuse_subscription,
                 std::move(frame), size});
}

void StreamConnection::take_unsubscription(Json frame, size_t size) {
  const auto id = id_of(frame);
  const std::string channel = lanes_.with([&](Lanes& lanes) {
    const auto asked = id ? lanes.asked.extract(*id) : decltype(lanes.asked)::node_type();
    return asked ? std::move(asked.mapped()) : "";
  });
  if (!channel.empty()) add_job(channel, {&StreamConnection::unsubscribe, std::move(frame), size});
}

void StreamConnection::take_command(Json frame, size_t size) {
  const auto channel = string_member(frame, "channel");
  if (!channel || !find_member(frame, "payload")) return;
  const std::string name(*channel);
  const ChannelKind* kind = state_.streams->read_name(name).kind;
  // A key needn't change threads, unless others of the channel's frames are still to come before it.
  if (kind && !kind->commands_wait && !busy(name)) return run_command(name, frame);
  add_job(name, {&StreamConnection::run_command, std::move(frame), size});
}

bool StreamConnection::busy(const std::string& channel) const {
  return lanes_.with([&](const Lanes& lanes) {
    const auto lane = lanes.by_channel.find(channel);
    return lane != lanes.by_channel.end() && lane->second.busy;
  });
}

void StreamConnection::add_job(const std::string& channel, Job job) {
  job.size += job_overhead;
  const bool starts = lanes_.with([&](Lanes& lanes) {
    Lane& lane = lanes.by_channel[channel];
    lanes.waiting_bytes += job.size;
    lane.jobs.push_back(std::move(job));
    return !std::exchange(lane.busy, true);
  });
  // Who asks again on a new connection may find a thread.
  if (starts &&
      !socket_->start("stream channel", [self = shared_from_this(), channel] { self->work(channel); }))
    outbox_->cut_off(1013, "busy");
}

void StreamConnection::work(const std::string& channel) {
  size_t done = 0;
  while (true) {
    bool was_full = false;
    const auto job = lanes_.with([&](Lanes& lanes) -> std::optional<Job> {
      was_full = lanes.waiting_bytes >= max_waiting_bytes;
      lanes.waiting_bytes -= done;
      const auto lane = lanes.by_channel.find(channel);
      if (!lane->second.jobs.empty()) {
        Job first = std::move(lane->second.jobs.front());
        lane->second.jobs.pop_front();
        return first;
      }
      lane->second.busy = false;
      if (!lane->second.channel) lanes.by_channel.erase(lane);
      return std::nullopt;
    });
    if (was_full) outbox_->wake();  // the client may go on
    if (!job) return;
    (this->*job->run)(channel, job->frame);
    done = job->size;
  }
}

void StreamConnection::leave_all() {
  const auto channels = lanes_.with([](Lanes& lanes) {
    std::vector<StreamHub::SharedChannel> followed;
    for (auto& [name, lane] : lanes.by_channel)
      if (lane.channel) followed.push_back(std::exchange(lane.channel, nullptr));
    return followed;
  });
  for (const auto& channel : channels)
    state_.streams->leave(channel, connection_, StreamHub::Farewell::may_return);
}

void StreamConnection::answer(std::string frame) {
  const auto turn = outbox_->wait_for_room();
  outbox_->send(std::move(frame));
}

void StreamConnection::refuse(const std::string& channel, uint64_t id, std::string_view code,
                              std::string_view message) {
  answer(subscription_error_frame(id, channel, code, message));
}

void StreamConnection::refuse_subscription(const std::string& channel, const Json& frame) {
  refuse(channel, *id_of(frame), "too_many_channels", "Too many channels on this connection");
}

void StreamConnection::subscribe(const std::string& channel, const Json& frame) {
  const uint64_t id = *id_of(frame);
  auto joined = state_.streams->join(state_, channel, connection_, outbox_, cursor_of(frame));
  const bool follows = joined && *joined;
  const bool closed = lanes_.with([&](Lanes& lanes) {
    Lane& lane = lanes.by_channel[channel];
    if (follows && !lanes.closed) {
      lane.channel = *joined;
      lane.id = id;
    } else if (const auto asked = lanes.asked.find(id);
               asked != lanes.asked.end() && asked->second == channel && !(lane.channel && lane.id == id)) {
      lanes.asked.erase(asked);
    }
    return lanes.closed;
  });
  if (!joined) return refuse(channel, id, joined.error().code, joined.error().message);
  if (!follows) return;
  if (closed) return state_.streams->leave(*joined, connection_, StreamHub::Farewell::may_return);
  outbox_->send(sub_ok_frame(id, channel));
}

void StreamConnection::unsubscribe(const std::string& channel, const Json& frame) {
  const uint64_t id = *id_of(frame);
  const auto followed = lanes_.with([&](Lanes& lanes) {
    Lane& lane = lanes.by_channel[channel];
    return lane.id == id ? std::exchange(lane.channel, nullptr) : nullptr;
  });
  if (followed) state_.streams->leave(followed, connection_, StreamHub::Farewell::final);
}

void StreamConnection::run_command(const std::string& channel, const Json& frame) {
  const auto [kind, id] = state_.streams->read_name(channel);
  if (!kind || !kind->command) return;
  const auto result = kind->command(state_, id, *find_member(frame, "payload"));
  if (!result) return;
  std::string body = write_json(result->body);
  if (body.size() > max_result_body) body = "null";
  const Json* request_id = find_member(frame, "requestId");
  std::string frame_text = command_result_frame(channel, request_id ? *request_id : Json(nullptr),
                                                result->status, std::move(body));
  if (kind->commands_wait)
    answer(std::move(frame_text));
  else
    outbox_->send_if_soon(std::move(frame_text));
}

}  // namespace corvid::server
