// What a session's own entries say about how it is run.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "base/record.h"
#include "core/agent/tool_source.h"
#include "harness/session/reader.h"
#include "harness/session/storage.h"

namespace corvid {

/// Who runs a session: the external engine program, or this one.
enum class AgentBackendKind : uint8_t { rpc, quick };
/// Further words are read for either: requests and old files use them.
template <>
inline constexpr std::array EnumNames<AgentBackendKind>{
    EnumName{AgentBackendKind::rpc, "rpc"},
    EnumName{AgentBackendKind::quick, "quick"},
    EnumName{AgentBackendKind::rpc, "nimbo", /*only_read=*/true},
    EnumName{AgentBackendKind::rpc, "standard", /*only_read=*/true},
    EnumName{AgentBackendKind::quick, "rust", /*only_read=*/true},
    EnumName{AgentBackendKind::quick, "quicknimbo", /*only_read=*/true},
};
std::string_view backend_display_name(AgentBackendKind kind);

Result<> record_session_backend(const std::string& file, AgentBackendKind kind);
Result<> record_agent_options(const std::string& file, const AgentSessionOptions& options);

/// The tools that were chosen for the session; nothing when it has the usual ones.
std::optional<std::vector<std::string>> read_tool_selection(const SessionStorage& session);
/// Without names the usual tools are back.
Result<> record_tool_selection(SessionStorage& session, const std::optional<std::vector<std::string>>& names);
/// The same for a session at which another program works.
Result<> record_tool_selection(const std::string& file, const std::optional<std::vector<std::string>>& names);

/// What a file says. One that can't be read says nothing.
struct SessionRecord {
  AgentBackendKind backend = AgentBackendKind::rpc;
  std::optional<std::vector<std::string>> tools = {};  // chosen ones
  AgentSessionOptions options = {};
};

/// Takes in what the next entry says.
void add_to_record(const Json& entry, SessionRecord& record);

/// Who works on a session and with which tools is chosen for all of its branches. These are the entries, as
/// members of their kind "custom", without which a copy of some of its lines would say otherwise.
std::vector<JsonObject> choices_for_copy(const SessionRecord& session, std::string_view copied_lines);

/// Reads it, and of a file that has grown only what is new: many ask again and again, and a conversation may
/// be long. Any thread may call.
class SessionRecords {
 public:
  SessionRecord of(const std::string& file);

 private:
  struct Known {
    SessionRecord record;
    SessionBookmark read_to;
  };
  static Known read(const std::string& file, const Known& before);

  Guarded<std::map<std::string, Known>> known_;
};

}  // namespace corvid
