#include "server/stream/sources.h"

#include <algorithm>

#include "server/stream/agent_source.h"
#include "server/stream/file_source.h"
#include "server/stream/login_source.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

// No terminal has been started.
OpenedSource open_terminal_source(AppState&, const std::string& /*id*/) {
  return std::unexpected(SubscribeError::unknown_channel());
}

struct KindRow {
  ChannelKind kind;
  OpenedSource (*open)(AppState& state, const std::string& id);
};
constexpr KindRow rows[] = {
    {{"agent", ResumeMode::seq, 524'288, /*tells_gaps=*/false, 60s}, open_agent_source},
    {{"terminal", ResumeMode::offset, 1'048'576, /*tells_gaps=*/true}, open_terminal_source},
    {{"file", ResumeMode::version, 65'536, /*tells_gaps=*/true}, open_file_source},
    {{"auth", ResumeMode::all, 65'536, /*tells_gaps=*/false, 600s, /*begins_anew=*/true}, open_login_source},
};

}  // namespace

Result<StreamHub::SharedChannel, SubscribeError> open_channel(AppState& state, const std::string& name,
                                                              bool returns) {
  if (auto channel = state.streams->find(name)) {
    if (returns || !channel->kind().begins_anew || !channel->is_over()) return channel;
    state.streams->remove_unused(channel);
    if ((channel = state.streams->find(name))) return channel;  // somebody still looks at it
  }
  const size_t colon = std::min(name.find(':'), name.size());
  const std::string id = name.substr(std::min(colon + 1, name.size()));
  const auto row = std::ranges::find_if(
      rows, [&](const KindRow& row) { return row.kind.name == std::string_view(name).substr(0, colon); });
  if (id.empty() || row == std::end(rows)) return std::unexpected(SubscribeError::unknown_channel());
  return state.streams->open(name, row->kind, [&] { return row->open(state, id); });
}

}  // namespace corvid::server
