#include "core/settings/tools.h"

#include <algorithm>

#include "core/settings/json_file.h"
#include "core/settings/tool_list.h"
#include "core/settings/trust.h"
#include "tools/builtin_tool.h"

namespace corvid {

namespace {

using Names = std::vector<std::string>;

bool holds(const Names& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

bool is_change(const std::string& entry) {
  return entry.starts_with('+') || entry.starts_with('-');
}

// What an entry that adds, removes or lists a tool speaks of.
std::string entry_name(const std::string& entry) {
  return is_change(entry) ? entry.substr(1) : entry;
}

void store_tools(JsonObject& settings, const JsonArray& entries) {
  if (entries.empty())
    settings.erase("defaultTools");
  else
    settings["defaultTools"] = entries;
}

void switch_codemode(JsonObject& settings, bool always) {
  const Json* stored = settings.if_contains("defaultTools");
  JsonArray entries = stored && stored->is_array() ? stored->get_array() : JsonArray();
  // An empty list means "no tools". Entries that only change the usual tools must say so too.
  if (stored && stored->is_array() && entries.empty()) {
    if (!always) return;
    for (const auto& name : resolve_tool_list(std::nullopt)) entries.emplace_back("-" + name);
  }
  entries.erase(std::remove(entries.begin(), entries.end(), Json("+codemode")), entries.end());
  if (always) entries.emplace_back("+codemode");
  store_tools(settings, entries);
}

void set_codemode_member(JsonObject& settings, std::string_view key, const Json& value) {
  Json& codemode = settings.emplace("codemode", JsonObject()).first->value();
  if (codemode.is_object()) codemode.get_object()[key] = value;
}

void apply_request(JsonObject& settings, const Json& request) {
  const Json* enabled = find_member(request, "enabled");
  if (!enabled) enabled = find_member(request, "powerShellEnabled");
  if (enabled && enabled->is_bool()) settings["powershell"] = *enabled;

  if (const auto requested = text_elements(find_member(request, "builtinTools"))) {
    const auto entries =
        default_tools_setting(text_elements(settings.if_contains("defaultTools")), *requested);
    store_tools(settings, entries ? JsonArray(entries->begin(), entries->end()) : JsonArray());
  }
  if (const auto codemode = string_member(request, "codemode"))
    switch_codemode(settings, *codemode == "always");
  if (const auto mode = string_member(request, "codemodeMode"))
    set_codemode_member(settings, "mode", *mode == "only" ? "only" : "on");
  if (const Json* budget = find_member(request, "codemodeInlineBudget"); budget && whole_number(*budget))
    set_codemode_member(settings, "inlineBudget", *budget);
}

}  // namespace

const Names& settable_tools() {
  static const Names names = [] {
    // Their order is older than that of the tools. What is new follows them.
    Names list{"read", "grep", "find", "ls", "edit", "write", "bash"};
    for (const BuiltinTool* tool : builtin_tools())
      if (!holds(list, tool->name)) list.emplace_back(tool->name);
    return list;
  }();
  return names;
}

ToolSettings load_tool_settings(const AgentPaths& paths) {
  const Settings settings = load_settings(paths);
  const Names tools = resolve_tool_list(settings.default_tools);
  ToolSettings view{
      .powershell_enabled = settings.powershell,
      .codemode_always = holds(tools, "codemode"),
      .codemode_only = settings.codemode_only,
      .codemode_inline_budget = settings.codemode_inline_budget,
  };
  for (const auto& name : settable_tools())
    if (holds(tools, name) || (name == "bash" && holds(tools, "powershell")))
      view.builtin_tools.push_back(name);
  return view;
}

Result<ToolSettings> set_tool_settings(const AgentPaths& paths, const Json& request) {
  TRY(change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    apply_request(settings, request);
    return {};
  }));
  return load_tool_settings(paths);
}

std::optional<Names> default_tools_setting(const std::optional<Names>& current, const Names& requested) {
  const std::string shell = holds(resolve_tool_list(current), "powershell") ? "powershell" : "bash";
  Names selection;
  for (const auto& name : settable_tools())
    if (holds(requested, name)) selection.push_back(name == "bash" ? shell : name);

  Names others;
  for (const auto& entry : current.value_or(Names()))
    if (const auto name = entry_name(entry); name != "powershell" && !holds(settable_tools(), name))
      others.push_back(entry);
  if (!std::ranges::all_of(others, is_change)) {  // a full list, not changes of the usual one
    selection.insert(selection.end(), others.begin(), others.end());
    return selection;
  }

  const Names usual = resolve_tool_list(std::nullopt);
  for (const auto& name : usual)
    if (!holds(selection, name)) others.push_back("-" + name);
  for (const auto& name : selection)
    if (!holds(usual, name)) others.push_back("+" + name);
  if (others.empty()) return std::nullopt;
  return others;
}

std::vector<std::string> load_default_tools(const AgentPaths& paths, const std::string& project) {
  auto entries = load_settings(paths).default_tools;
  if (load_trust(paths, project).trusted)
    if (auto own = text_elements(load_project_settings(project).if_contains("defaultTools"))) {
      // Changes come on top of the user's tools; a list of tools replaces them.
      if (entries && std::ranges::all_of(*own, is_change))
        entries->insert(entries->end(), own->begin(), own->end());
      else
        entries = std::move(own);
    }
  if (!entries) return resolve_tool_list(entries);

  Names distinct;  // no model service takes a tool twice
  for (auto& entry : *entries) {
    // Lists written on other systems name their shell, in whose place we have ours.
    if (entry_name(entry) == "powershell") entry.replace(entry.size() - 10, 10, "bash");
    if (is_change(entry) || !holds(distinct, entry)) distinct.push_back(std::move(entry));
  }
  return resolve_tool_list(distinct);
}

}  // namespace corvid
