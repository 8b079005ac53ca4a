#include "server/stream/client_frames.h"

#include <algorithm>

#include "server/agent_commands.h"
#include "server/stream/sources.h"

namespace corvid::server {
namespace {

constexpr size_t max_result_body = 8 << 20;

struct Operation {
  std::string_view name;
  void (ClientFrames::*run)(const Json& frame);
};
constexpr Operation operations[] = {
    {"ping", &ClientFrames::answer_ping},
    {"sub", &ClientFrames::subscribe},
    {"unsub", &ClientFrames::unsubscribe},
    {"cmd", &ClientFrames::run_command},
};

std::optional<uint64_t> id_of(const Json& frame) {
  const Json* id = find_member(frame, "id");
  if (id && id->is_uint64()) return id->get_uint64();
  if (id && id->is_int64() && id->get_int64() >= 0) return id->get_int64();
  return std::nullopt;
}

}  // namespace

ClientFrames::~ClientFrames() {
  for (const auto& [id, channel] : channels_)
    state_.streams->leave(channel, connection_, StreamHub::Farewell::may_return);
}

void ClientFrames::handle(std::string_view text) {
  const auto frame = parse_json(text);
  const auto name = frame ? string_member(*frame, "op") : std::nullopt;
  if (!name) return;
  const auto operation = std::ranges::find(operations, *name, &Operation::name);
  if (operation != std::end(operations)) (this->*operation->run)(*frame);
}

void ClientFrames::answer_ping(const Json& /*frame*/) {
  outbox_->send(pong_frame());
}

void ClientFrames::subscribe(const Json& frame) {
  const auto id = id_of(frame);
  const auto name = string_member(frame, "channel");
  if (!id || !name) return;
  const auto refuse = [&](std::string_view code, std::string_view message) {
    outbox_->send(subscription_error_frame(*id, *name, code, message));
  };
  if (channels_.size() >= max_channels)
    return refuse("too_many_channels", "Too many channels on this connection");
  const Json* cursor = find_member(frame, "cursor");
  while (true) {
    const auto channel = open_channel(state_, std::string(*name), cursor && !cursor->is_null());
    if (!channel) return refuse(channel.error().code, channel.error().message);
    switch ((*channel)->subscribe(connection_, outbox_, cursor)) {
      case StreamChannel::Subscription::made:
        unsubscribe(frame);  // whatever had that number: the client can't name it any more
        channels_.emplace(*id, *channel);
        return outbox_->send(sub_ok_frame(*id, *name));
      case StreamChannel::Subscription::cursor_too_old:
        return;
      case StreamChannel::Subscription::already_made:
        return refuse("already_subscribed", "This connection already subscribes to it");
      case StreamChannel::Subscription::channel_removed:
        state_.streams->forget(*channel);
    }
  }
}

void ClientFrames::unsubscribe(const Json& frame) {
  const auto id = id_of(frame);
  const auto found = id ? channels_.find(*id) : channels_.end();
  if (found == channels_.end()) return;
  state_.streams->leave(found->second, connection_, StreamHub::Farewell::final);
  channels_.erase(found);
}

void ClientFrames::run_command(const Json& frame) {
  constexpr std::string_view agent = "agent:";
  const auto channel = string_member(frame, "channel");
  const Json* payload = find_member(frame, "payload");
  if (!channel || !payload || !channel->starts_with(agent)) return;
  const Json* request_id = find_member(frame, "requestId");
  const AgentAnswer answer =
      handle_agent_command(state_, std::string(channel->substr(agent.size())), *payload);
  std::string body = write_json(answer.body);
  if (body.size() > max_result_body) body = "null";
  outbox_->send(
      command_result_frame(*channel, request_id ? *request_id : Json(nullptr), answer.status, body));
}

}  // namespace corvid::server
