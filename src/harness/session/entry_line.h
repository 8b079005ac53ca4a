// Entries as the lines of session files, which other programs read and write as well.
#pragma once

#include "harness/session/entry.h"

namespace corvid {

/// The choice of tools is written as a custom entry of this type. An empty one may stand there as the marker.
inline constexpr std::string_view tool_selection_type = "corvid:tool-selection";
inline constexpr std::string_view no_tools_marker = "__corvid_no_tools__";

/// Unknown kinds and unreadable messages stay whole, as raw entries. Fails where there is no id, or a
/// known kind lacks what it means. Gives no `seq`: that is the place among the others.
Result<SessionEntry> entry_from_session_file_json(const Json& json);
/// The same, but only fails where there is no id: what else is missing keeps nobody from following the entry,
/// which is a raw one then.
Result<SessionEntry> any_entry_from_session_file_json(const Json& json);

/// Fails for a raw entry that is no object.
Result<Json> session_entry_to_file_json(const SessionEntry& entry);

}  // namespace corvid
