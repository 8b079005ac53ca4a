// What a session's own entries say about how it is run.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/record.h"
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
/// The engine's where the file says nothing or can't be read.
AgentBackendKind recorded_session_backend(const std::string& file);

/// The tools that were chosen for the session; nothing when it has the usual ones.
std::optional<std::vector<std::string>> read_tool_selection(const SessionStorage& session);
/// Without names the usual tools are back.
Result<> record_tool_selection(SessionStorage& session, const std::optional<std::vector<std::string>>& names);
/// The same for a session at which another program works. A file that can't be read has no choice.
std::optional<std::vector<std::string>> read_tool_selection(const std::string& file);
Result<> record_tool_selection(const std::string& file, const std::optional<std::vector<std::string>>& names);

}  // namespace corvid
