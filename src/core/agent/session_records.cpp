#include "core/agent/session_records.h"

#include "base/text.h"
#include "core/settings/json_file.h"
#include "harness/session/entry_line.h"
#include "harness/session/reader.h"

namespace corvid {
namespace {

constexpr std::string_view own_entries = "corvid:";  // all of these begin with it
constexpr std::string_view backend_entry = "corvid:agent-backend";
constexpr std::string_view options_entry = "corvid:agent-options";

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

bool has_only_texts(const JsonArray& list) {
  return std::ranges::all_of(list, [](const Json& element) { return element.is_string(); });
}

// The members of an entry that records a choice.
JsonObject backend_members(AgentBackendKind kind) {
  return {{"customType", backend_entry},
          {"data", {{"backend", enum_text(kind)}, {"label", backend_display_name(kind)}}}};
}
JsonObject tools_members(const std::optional<std::vector<std::string>>& names) {
  return {{"customType", tool_selection_type}, {"data", choice_json(names)}};
}

}  // namespace

constexpr Field agent_session_options_fields[]{
    field<&AgentSessionOptions::prompt, &SystemPromptOptions::replacement>("systemPrompt"),
    field<&AgentSessionOptions::prompt, &SystemPromptOptions::extra_sections>("instructions",
                                                                              Presence::skip_if_empty),
    field<&AgentSessionOptions::prompt, &SystemPromptOptions::with_skills>("loadSkills", Presence::defaulted),
    field<&AgentSessionOptions::prompt, &SystemPromptOptions::selected_skills>("skills"),
    field<&AgentSessionOptions::tools>("tools"),
    field<&AgentSessionOptions::mcp>("mcp", Presence::defaulted),
};
constexpr FieldList AgentSessionOptions::fields = agent_session_options_fields;

std::string_view backend_display_name(AgentBackendKind kind) {
  return kind == AgentBackendKind::rpc ? "标准 NIMBO (Node.js)" : "极速 NIMBO (QuickNimbo)";
}

Result<> record_session_backend(const std::string& file, AgentBackendKind kind) {
  return append_session_entry(file, "custom", backend_members(kind));
}

Result<> record_agent_options(const std::string& file, const AgentSessionOptions& options) {
  return append_session_entry(
      file, "custom",
      {{"customType", options_entry}, {"data", {{"version", 1}, {"options", to_json(options)}}}});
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

Result<> record_tool_selection(SessionStorage& session,
                               const std::optional<std::vector<std::string>>& names) {
  TRY(session.append_entry(
      {.id = session.next_id(),
       .content = CustomEntry{std::string(tool_selection_type), SharedJson(choice_json(names))}}));
  return {};
}

Result<> record_tool_selection(const std::string& file,
                               const std::optional<std::vector<std::string>>& names) {
  return append_session_entry(file, "custom", tools_members(names));
}

// The newest entry of each kind that can be understood counts.
void add_to_record(const Json& entry, SessionRecord& record) {
  const Json* data = find_member(entry, "data");
  const auto kind = string_member(entry, "customType");
  if (!data || string_member(entry, "type") != "custom") return;
  if (kind == backend_entry)
    record.backend =
        enum_value<AgentBackendKind>(string_member(*data, "backend").value_or("")).value_or(record.backend);
  if (kind == tool_selection_type)  // the engine gets a whole list, or an earlier one
    if (auto choice = read_choice(*data);
        choice && (!choice->names || has_only_texts(list_member(*data, "tools"))))
      record.tools = std::move(choice->names);
  if (kind == options_entry)
    if (auto options = from_json<AgentSessionOptions>(member_or_null(*data, "options")))
      record.options = *std::move(options);
}

std::vector<JsonObject> choices_for_copy(const SessionRecord& session, std::string_view copied_lines) {
  SessionRecord copy;
  for (const std::string_view line : split(copied_lines, '\n'))
    if (line.contains(own_entries))
      if (const auto entry = parse_json(line, {.max_depth = max_line_depth})) add_to_record(*entry, copy);
  std::vector<JsonObject> choices;
  if (copy.tools != session.tools) choices.push_back(tools_members(session.tools));
  if (copy.backend != session.backend) choices.push_back(backend_members(session.backend));
  return choices;
}

SessionRecord SessionRecords::of(const std::string& file) {
  constexpr size_t most = 1'000;
  Known known = read(file, known_.with([&](const auto& all) {
    const auto found = all.find(file);
    return found == all.end() ? Known() : found->second;
  }));
  known_.with([&](auto& all) {
    if (all.size() >= most) all.clear();
    all[file] = known;
  });
  return std::move(known.record);
}

SessionRecords::Known SessionRecords::read(const std::string& file, const Known& before) {
  Known known = before;
  auto reader = SessionReader::resume(file, before.read_to);
  if (!reader) {
    known = {};
    if (auto whole = SessionReader::open(file)) reader.emplace(*std::move(whole));
  }
  while (reader) {
    const auto entry = reader->next(own_entries);
    if (!entry || !*entry) break;
    add_to_record(**entry, known.record);
  }
  if (reader) known.read_to = reader->bookmark();
  return known;
}

}  // namespace corvid
