#include "core/agent/session_records.h"

#include "core/settings/json_file.h"
#include "harness/session/entry_line.h"
#include "harness/session/reader.h"

namespace corvid {
namespace {

constexpr std::string_view backend_entry = "corvid:agent-backend";

struct ToolChoice {
  std::optional<std::vector<std::string>> names;  // nothing: the usual ones again
};

/// Nothing when the data of an entry can't be understood.
std::optional<ToolChoice> read_choice(const Json& data) {
  const Json* version = find_member(data, "version");
  if (!version || *version != Json(1)) return std::nullopt;
  if (const Json* cleared = find_member(data, "cleared"); cleared && *cleared == Json(true))
    return ToolChoice{};
  if (auto tools = text_elements(find_member(data, "tools"))) {
    std::erase(*tools, no_tools_marker);
    return ToolChoice{std::move(tools)};
  }
  return std::nullopt;
}

Json choice_json(const std::optional<std::vector<std::string>>& names) {
  JsonObject data{{"version", 1}};
  if (names)
    data["tools"] = to_json(*names);
  else
    data["cleared"] = true;
  return data;
}

}  // namespace

std::string_view backend_display_name(AgentBackendKind kind) {
  return kind == AgentBackendKind::rpc ? "标准 NIMBO (Node.js)" : "极速 NIMBO (QuickNimbo)";
}

Result<> record_session_backend(const std::string& file, AgentBackendKind kind) {
  return append_session_entry(
      file, "custom",
      {{"customType", backend_entry},
       {"data", {{"backend", enum_text(kind)}, {"label", backend_display_name(kind)}}}});
}

AgentBackendKind recorded_session_backend(const std::string& file) {
  auto kind = AgentBackendKind::rpc;
  auto reader = SessionReader::open(file);
  if (!reader) return kind;
  while (true) {
    const auto entry = reader->next(backend_entry);
    if (!entry || !*entry) return kind;
    if (string_member(**entry, "type") != "custom" || string_member(**entry, "customType") != backend_entry)
      continue;
    const Json* data = find_member(**entry, "data");
    const auto word = data ? string_member(*data, "backend") : std::nullopt;
    if (word) kind = enum_value<AgentBackendKind>(*word).value_or(kind);
  }
}

std::optional<std::vector<std::string>> read_tool_selection(const SessionStorage& session) {
  const auto entries = session.list_entries();
  if (!entries) return std::nullopt;
  for (const SharedEntry& entry : *entries) {
    // Read back from its file, a choice of tools is an entry of its own kind.
    if (const auto* chosen = entry->as<ActiveToolsEntry>()) return chosen->active_tool_names;
    const auto* custom = entry->as<CustomEntry>();
    if (!custom || custom->custom_type != tool_selection_type || !custom->data) continue;
    if (const auto choice = read_choice(**custom->data)) return choice->names;
  }
  return std::nullopt;
}

std::optional<std::vector<std::string>> read_tool_selection(const std::string& file) {
  ToolChoice newest;
  auto reader = SessionReader::open(file);
  while (reader) {
    const auto entry = reader->next(tool_selection_type);
    if (!entry || !*entry) break;
    const Json* data = find_member(**entry, "data");
    if (string_member(**entry, "customType") != tool_selection_type || !data) continue;
    if (auto choice = read_choice(*data)) newest = *std::move(choice);
  }
  return newest.names;
}

Result<> record_tool_selection(SessionStorage& session,
                               const std::optional<std::vector<std::string>>& names) {
  TRY(session.append_entry(
      {.id = session.next_id(),
       .content = CustomEntry{std::string(tool_selection_type), SharedJson(choice_json(names))}}));
  return {};
}

Result<> record_tool_selection(const std::string& file,
                               const std::optional<std::vector<std::string>>& names) {
  return append_session_entry(file, "custom",
                              {{"customType", tool_selection_type}, {"data", choice_json(names)}});
}

}  // namespace corvid
