#include "core/subagents/profile.h"

#include <algorithm>

#include "ai/model.h"
#include "base/text.h"
#include "core/settings/project_file.h"
#include "harness/frontmatter.h"
#include "os/path.h"
#include "tools/builtin_tool.h"

namespace corvid {

constexpr Field subagent_profile_fields[]{
    field<&SubagentProfile::name>("name"),
    field<&SubagentProfile::display_name>("displayName"),
    field<&SubagentProfile::description>("description"),
    field<&SubagentProfile::system_prompt>("systemPrompt"),
    field<&SubagentProfile::tools>("tools"),
    field<&SubagentProfile::extension_tools>("extensionTools", Presence::skip_if_empty),
    field<&SubagentProfile::disallowed_extension_tools>("disallowedExtensionTools", Presence::skip_if_empty),
    field<&SubagentProfile::skills>("skills"),
    field<&SubagentProfile::extensions>("extensions"),
    field<&SubagentProfile::load_skills>("loadSkills"),
    field<&SubagentProfile::load_extensions>("loadExtensions"),
    field<&SubagentProfile::codemode>("codemode"),
    field<&SubagentProfile::mcp>("mcp"),
    field<&SubagentProfile::model>("model"),
    field<&SubagentProfile::thinking>("thinking"),
    field<&SubagentProfile::max_turns>("maxTurns"),
    field<&SubagentProfile::inherit_context>("inheritContext"),
    field<&SubagentProfile::run_in_background>("runInBackground"),
    field<&SubagentProfile::prompt_mode>("promptMode"),
    field<&SubagentProfile::color>("color"),
    field<&SubagentProfile::isolation>("isolation"),
    field<&SubagentProfile::persist_session>("persistSession"),
    field<&SubagentProfile::enabled>("enabled"),
    field<&SubagentProfile::scope>("scope"),
    field<&SubagentProfile::file_path>("filePath"),
};
constexpr FieldList SubagentProfile::fields = subagent_profile_fields;

const std::vector<std::string>& profile_tools() {
  static const std::vector<std::string> names = [] {
    std::vector<std::string> list;
    for (const BuiltinTool* tool : builtin_tools()) list.emplace_back(tool->name);
    return list;
  }();
  return names;
}

namespace {

bool has(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> texts) {
  return std::ranges::find(texts, text) != texts.end();
}

/// Without white space around it; nothing when it is empty or no text.
std::optional<std::string> filled_text(const Json& value) {
  if (!value.is_string()) return std::nullopt;
  const std::string_view text = trim(value.get_string());
  return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

/// A list, or texts separated by commas. Each text once.
std::vector<std::string> string_list(const Json& value) {
  std::vector<std::string> list;
  const auto add = [&](std::string_view text) {
    text = trim(text);
    if (!text.empty() && !has(list, text)) list.emplace_back(text);
  };
  if (value.is_string())
    for (const std::string_view piece : split(value.get_string(), ',')) add(piece);
  if (value.is_array())
    for (const Json& element : value.get_array())
      if (element.is_string()) add(element.get_string());
  return list;
}

std::vector<std::string> read_tools(const Json& value, const std::vector<std::string>& usual) {
  std::vector<std::string> names = string_list(value);
  if (names.empty()) return usual;
  if (has(names, "none")) return {};
  if (has(names, "*") || has(names, "all")) return profile_tools();
  std::vector<std::string> known;
  std::ranges::copy_if(names, std::back_inserter(known),
                       [](const std::string& name) { return has(profile_tools(), name); });
  if (!known.empty()) return known;
  // Files that were written for other programs call them "Read" and "Bash".
  for (const std::string& name : names)
    if (const std::string tool = to_lower_ascii(name); has(profile_tools(), tool) && !has(known, tool))
      known.push_back(tool);
  return known;
}

std::vector<std::string> extension_entries(const Json& value) {
  std::vector<std::string> entries = string_list(value);
  std::erase_if(entries, [](const std::string& entry) {
    return !equals_ignoring_ascii_case(std::string_view(entry).substr(0, 4), "ext:");
  });
  return entries;
}

/// "ext:github" forbids all that stands below it, too.
bool is_allowed(std::string_view entry, const std::vector<std::string>& disallowed) {
  const std::string tool = to_lower_ascii(entry);
  return std::ranges::none_of(disallowed, [&](const std::string& blocked) {
    const std::string prefix = to_lower_ascii(blocked);
    return tool == prefix || tool.starts_with(prefix + '/');
  });
}

std::optional<std::vector<std::string>> read_names(const Json& value) {
  if (value.is_array()) return string_list(value);
  if (!value.is_string()) return std::nullopt;
  if (is_one_of(to_lower_ascii(trim(value.get_string())), {"all", "none", "true", "false"}))
    return std::nullopt;
  auto names = string_list(value);
  return names.empty() ? std::nullopt : std::optional(std::move(names));
}

/// A list says yes as well.
bool read_flag(const Json* value, bool usual) {
  if (!value) return usual;
  if (value->is_bool()) return value->get_bool();
  if (value->is_string()) return !is_one_of(to_lower_ascii(trim(value->get_string())), {"none", "false"});
  return value->is_array() || usual;
}

std::optional<std::string> one_of(const Json& value, std::initializer_list<std::string_view> texts) {
  if (!value.is_string() || !is_one_of(value.get_string(), texts)) return std::nullopt;
  return std::string(value.get_string());
}

std::optional<uint64_t> positive_number(const Json& value) {
  const auto number = whole_number(value);
  return number && *number > 0 ? number : std::nullopt;
}

bool is_true(const Json& value) {
  return value == Json(true);
}

bool is_thinking_level(std::string_view text) {
  return enum_value<ThinkingLevel>(text).has_value();
}

std::string name_of_file(const std::string& path) {
  const std::string name = file_name(path);
  return name.substr(0, name.rfind('.'));
}

void read_tool_members(const Json& data, SubagentProfile& profile) {
  const Json &tools = member_or_null(data, "tools"), &disallowed = member_or_null(data, "disallowed_tools");
  const std::vector<std::string> removed = read_tools(disallowed, {});
  profile.tools = read_tools(tools, profile_tools());
  std::erase_if(profile.tools, [&](const std::string& name) { return has(removed, name); });

  profile.disallowed_extension_tools = extension_entries(disallowed);
  profile.extension_tools = extension_entries(tools);
  const bool names_extensions = !profile.extension_tools.empty();
  std::erase_if(profile.extension_tools, [&](const std::string& entry) {
    return !is_allowed(entry, profile.disallowed_extension_tools);
  });

  const auto flag = [&](std::string_view key, std::string_view list_key, bool usual) {
    const Json* value = find_member(data, key);
    return read_flag(value ? value : find_member(data, list_key), usual);
  };
  profile.skills = read_names(member_or_null(data, "skills"));
  profile.extensions = read_names(member_or_null(data, "extensions"));
  if (profile.extensions && has(*profile.extensions, "*")) profile.extensions.reset();
  profile.load_skills = flag("load_skills", "skills", false);
  profile.load_extensions = flag("load_extensions", "extensions", names_extensions);
}

void read_other_members(const Json& data, SubagentProfile& profile) {
  const auto member = [&](std::string_view key) -> const Json& { return member_or_null(data, key); };
  profile.codemode =
      is_true(member("codemode")) ? "on" : one_of(member("codemode"), {"on", "inherit"}).value_or("off");
  profile.mcp = is_true(member("mcp")) || member("mcp") == Json("on") ? "on" : "off";
  profile.model = filled_text(member("model"));
  profile.thinking = filled_text(member("thinking"));
  if (profile.thinking && !is_thinking_level(*profile.thinking)) profile.thinking.reset();
  profile.max_turns = positive_number(member("max_turns"));
  profile.inherit_context = is_true(member("inherit_context"));
  profile.run_in_background = is_true(member("run_in_background"));
  if (member("prompt_mode") == Json("replace")) profile.prompt_mode = "replace";
  profile.color = filled_text(member("color"));
  profile.isolation = one_of(member("isolation"), {"off", "worktree"});
  profile.persist_session = flag_member(data, "persist_session");
  profile.enabled = flag_member(data, "enabled").value_or(true);
}

/// The text for `tools`. Extension tools that the file has named stay, since the console doesn't show them.
std::string write_tools(const Json& request, const JsonObject& previous) {
  std::vector<std::string> names = read_tools(member_or_null(request, "tools"), profile_tools());
  std::ranges::move(string_list(member_or_null(request, "extensionTools")), std::back_inserter(names));
  if (const Json* before = previous.if_contains("tools"))
    for (const std::string& entry : extension_entries(*before))
      if (std::ranges::none_of(
              names, [&](const std::string& name) { return equals_ignoring_ascii_case(name, entry); }))
        names.push_back(entry);
  return names.empty() ? "none" : join(names, ", ");
}

/// What a file forbids, without the tools that somebody has chosen now; nothing when that is all.
std::optional<Json> without_chosen(const Json& disallowed, const std::vector<std::string>& chosen) {
  std::vector<std::string> forbidden = read_tools(disallowed, {});
  if (!std::erase_if(forbidden, [&](const std::string& name) { return has(chosen, name); }))
    return disallowed;
  std::vector<std::string> names = string_list(disallowed);
  std::erase_if(names, [](const std::string& name) {
    return is_one_of(name, {"*", "all"}) || has(profile_tools(), to_lower_ascii(name));
  });
  std::ranges::move(forbidden, std::back_inserter(names));
  if (names.empty()) return std::nullopt;
  return disallowed.is_array() ? to_json(names) : Json(join(names, ", "));
}

/// These are as the request has them, or absent; all others stay as they were.
constexpr std::string_view written_keys[] = {
    "description", "display_name", "tools",       "load_skills",       "load_extensions", "codemode",
    "mcp",         "enabled",      "model",       "inherit_context",   "thinking",        "max_turns",
    "color",       "isolation",    "prompt_mode", "run_in_background", "persist_session",
};

JsonObject new_front_matter(const ProfileRequest& request, const JsonObject& previous) {
  const Json& profile = request.profile;
  const auto member = [&](std::string_view key) -> const Json& { return member_or_null(profile, key); };
  const auto flag = [&](std::string_view key, bool usual) {
    return flag_member(profile, key).value_or(usual);
  };
  // People may have written one word where the console has a switch.
  const auto was_switch = [&](std::string_view key) {
    const Json* before = previous.if_contains(key);
    return before && (before->is_bool() || before->is_string());
  };
  const bool load_skills = flag("loadSkills", false), load_extensions = flag("loadExtensions", false);

  JsonObject data{
      {"description", filled_text(member("description")).value_or(request.name)},
      {"display_name", filled_text(member("displayName")).value_or(request.name)},
      {"tools", write_tools(profile, previous)},
      {"load_skills", load_skills},
      {"load_extensions", load_extensions},
      {"codemode", one_of(member("codemode"), {"on", "off", "inherit"}).value_or("off")},
  };
  if (member("mcp") == Json("on") || previous.contains("mcp"))
    data["mcp"] = member("mcp") == Json("on") ? "on" : "off";
  data["enabled"] = flag("enabled", true);
  data["inherit_context"] = flag("inheritContext", false);
  data["run_in_background"] = flag("runInBackground", false);
  data["prompt_mode"] = member("promptMode") == Json("replace") ? "replace" : "append";
  if (member("skills").is_array())
    data["skills"] = to_json(string_list(member("skills")));
  else if (was_switch("skills"))
    data["skills"] = load_skills;
  if (was_switch("extensions")) data["extensions"] = load_extensions;
  if (const auto model = filled_text(member("model"))) data["model"] = *model;
  if (const auto thinking = filled_text(member("thinking"))) data["thinking"] = *thinking;
  if (const auto turns = positive_number(member("maxTurns"))) data["max_turns"] = *turns;
  if (const auto color = filled_text(member("color"))) data["color"] = *color;
  if (const auto isolation = one_of(member("isolation"), {"off", "worktree"})) data["isolation"] = *isolation;
  if (const auto persist = flag_member(profile, "persistSession")) data["persist_session"] = *persist;
  const std::vector<std::string> chosen = read_tools(member("tools"), {});
  for (const auto& [key, value] : previous) {
    if (std::ranges::find(written_keys, std::string_view(key)) != std::end(written_keys)) continue;
    const auto kept = key == "disallowed_tools" ? without_chosen(value, chosen) : std::optional(value);
    if (kept) data.emplace(key, *kept);
  }
  return data;
}

}  // namespace

bool is_valid_agent_name(std::string_view name) {
  const auto is_plain = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
  };
  return !name.empty() && is_plain(name[0]) &&
         std::ranges::all_of(name, [&](char c) { return is_plain(c) || c == '.' || c == '_' || c == '-'; });
}

Result<> check_agent_name(std::string_view name) {
  if (is_valid_agent_name(name)) return {};
  return fail(ErrorKind::invalid,
              "Agent name may contain only letters, numbers, dots, underscores, and hyphens");
}

std::optional<SubagentProfile> read_agent_profile(const std::string& path, std::string_view scope) {
  const auto text = read_project_file(path);
  if (!text || !is_utf8(*text)) return std::nullopt;
  const auto file = parse_frontmatter(*text);
  if (!file || !file->data.is_object()) return std::nullopt;
  const Json& data = file->data;

  SubagentProfile profile{.name = filled_text(member_or_null(data, "name")).value_or(name_of_file(path))};
  if (!is_valid_agent_name(profile.name)) return std::nullopt;
  profile.display_name = filled_text(member_or_null(data, "display_name")).value_or(profile.name);
  profile.description = filled_text(member_or_null(data, "description")).value_or(profile.name);
  profile.system_prompt = trim(file->body);
  read_tool_members(data, profile);
  read_other_members(data, profile);
  profile.scope = scope;
  profile.file_path = path;
  return profile;
}

Result<ProfileRequest> check_profile_request(const Json& profile) {
  const auto name = string_member(profile, "name");
  if (!name) return fail(ErrorKind::invalid, "profile.name required");
  TRY(check_agent_name(trim(*name)));
  if (const auto thinking = string_member(profile, "thinking"); thinking && !is_thinking_level(*thinking))
    return fail(ErrorKind::invalid, "Invalid thinking level: {}", *thinking);
  return ProfileRequest{.name = std::string(trim(*name)), .profile = profile};
}

std::string render_profile_file(const ProfileRequest& request, const JsonObject& previous) {
  return write_frontmatter(new_front_matter(request, previous),
                           string_member(request.profile, "systemPrompt").value_or(""));
}

}  // namespace corvid
