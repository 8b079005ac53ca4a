/*
 * Turns mcp.json files into something a client can connect to. Reading is lenient: entries come in
 * as raw JSON, become typed configs, are merged from the user's and a trusted project's file, and
 * mcp_endpoint then builds either an address with headers or a command with its environment.
 * Writing is strict: change_mcp_servers refuses a file whose shape it doesn't know. Exposure is
 * worked out from the raw JSON of an entry instead, because rules for single tools have no place
 * in the typed config.
 */
#include "core/mcp/config.h"

#include <algorithm>

#include "base/text.h"
#include "core/mcp/tokens.h"
#include "core/settings/json_file.h"
#include "core/settings/project_file.h"
#include "core/settings/trust.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"
#include "os/search_path.h"

namespace corvid {
namespace {

// exposure_of hands out views into this array, not into the JSON that it compared, so its answers
// stay valid when the entry is gone.
constexpr std::string_view exposures[] = {"direct", "hidden", "codemode", "deferred"};

// Members that aren't texts are left out one by one: {"A": "x", "B": 1} gives only A.
std::map<std::string, std::string> text_members(const Json& value, std::string_view key) {
  std::map<std::string, std::string> texts;
  const Json* members = find_member(value, key);
  if (members && members->is_object())
    for (const auto& [name, text] : members->get_object())
      if (text.is_string()) texts.emplace(name, text.get_string());
  return texts;
}

// Of a file that is missing or damaged there are none.
JsonObject read_entries(const std::string& path) {
  // A missing file becomes a null value instead of an error, so it takes the same way as a file
  // without servers and ends in an empty object.
  const auto text = read_project_file(path);
  auto file = text ? parse_json_value_text(*text) : Json();
  if (!file) return {};
  const Json& entries = member_or_null(*file, "mcpServers");
  return entries.is_object() ? entries.get_object() : JsonObject();
}

// Digits count at the first place too, so "$1" is read as a reference. The cast is needed because
// std::isalnum is undefined for negative values, which a char from UTF-8 text can have.
bool is_name_character(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) != 0 || c == '_';
}

// A header that HTTP can't carry would break the whole request.
bool is_header(std::string_view name, std::string_view value) {
  // Together with letters and digits, these are the characters that HTTP allows in a header's
  // name. A space isn't among them, nor a colon.
  constexpr std::string_view marks = "!#$%&'*+-.^_`|~";
  const auto fits_name = [&](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) != 0 || marks.contains(c);
  };
  // A line break in a value would end the header and begin another. Tabs may stay, and so may
  // bytes from 0x80 on.
  const auto breaks_value = [](char c) {
    return (static_cast<unsigned char>(c) < 0x20 && c != '\t') || c == 0x7F;
  };
  return !name.empty() && std::ranges::all_of(name, fits_name) && std::ranges::none_of(value, breaks_value);
}

// Compares exactly, with case: "Direct" is as unknown as a number or a missing member, and the
// caller picks what holds then.
std::optional<std::string_view> exposure_of(const Json* value) {
  if (!value || !value->is_string()) return std::nullopt;
  const auto known = std::ranges::find(exposures, std::string_view(value->get_string()));
  return known == std::end(exposures) ? std::nullopt : std::optional(*known);
}

/// The repository around a folder, or else the folder itself.
std::string project_around(const std::string& folder) {
  for (const std::string& place : folders_upwards(folder))
    if (exists(join_path(place, ".git"))) return place;
  return folder;
}

/// Programs look for settings in all folders above theirs. So none of those may be the project's, and none
/// everybody's, as /tmp is.
std::vector<std::string> places_outside(const std::string& project, const AgentPaths& paths) {
  std::vector<std::string> places{paths.agent_dir, env_text("XDG_RUNTIME_DIR").value_or(""), "/run"};
  std::erase_if(places, [&](const std::string& place) {
    return place.empty() || path_is_within(absolute_normalized_path(place), project);
  });
  // Within the project the agent directory was erased above and comes back here as the last
  // resort; otherwise it is already first and now stands there twice. The list is thus never
  // empty, which matters because an empty one means that the program starts in the project's
  // folder.
  places.push_back(paths.agent_dir);  // for who works in their home folder, and has no other place
  return places;
}

/// Whoever started us in the project may have put its programs and modules first.
void forget_project(Environment& environment, const std::string& project) {
  // PWD goes too, though mcp_endpoint has just set it: the program will start in a shelter, not in
  // that folder.
  for (const char* name : {"PWD", "OLDPWD", "INIT_CWD"}) environment.erase(name);
  // In a home folder lies what the person has installed.
  const bool is_home = path_is_within(absolute_normalized_path(home_dir().value_or("/")), project);
  const RemoteDisks disks;
  const auto is_outside = [&](const std::string& folder) {
    return disks.answer(folder) && !path_is_within(absolute_normalized_path(folder), project);
  };
  for (const char* name : {"PATH", "PYTHONPATH", "NODE_PATH"}) {
    const auto variable = environment.find(name);
    if (variable == environment.end()) continue;
    // Only absolute folders are kept, even in a home folder, since an empty or relative one
    // depends on where the program starts. With the project at /p, "/p/lib:lib::/x" becomes "/x".
    std::vector<std::string> folders;
    for (const std::string_view folder : split(variable->second, ':'))
      if (folder.starts_with('/') && (is_home || is_outside(std::string(folder))))
        folders.emplace_back(folder);
    variable->second = join(folders, ":");
  }
}

// "*" stands for any characters.
bool matches(std::string_view pattern, std::string_view name) {
  // Needs a pattern with at least one "*", which resolve_tool_exposure checks: without one, the
  // same text would be wanted both as the beginning and as the end. "*_x_*" is split into "",
  // "_x_" and "". In "a_x_b" the middle part is found at 1, and "b" remains for the empty end.
  const std::vector<std::string_view> parts = split(pattern, '*');
  if (!skip_prefix(name, parts.front())) return false;
  // Taking the first place where a part fits leaves the most for the parts behind it, so no other
  // place has to be tried. What has matched is cut off and can't count twice: "a*a" doesn't match
  // "a".
  for (size_t i = 1; i + 1 < parts.size(); ++i) {
    const size_t found = name.find(parts[i]);
    if (found == std::string_view::npos) return false;
    name.remove_prefix(found + parts[i].size());
  }
  return name.ends_with(parts.back());
}

}  // namespace

std::string mcp_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "mcp.json");
}

std::string mcp_json_path(const std::string& project) {
  return join_path(join_path(project, project_config_dir), "mcp.json");
}

// An entry that doesn't name its exposure gets "default" here, while mcp_exposure answers
// "codemode" for it. The difference counts: load_mcp_server_configs drops servers that say
// "codemode" themselves, and must keep those that say nothing.
McpServerConfig parse_mcp_server_entry(const Json& entry) {
  return {
      .command = text_member(entry, "command"),
      .args = text_elements(find_member(entry, "args")).value_or(std::vector<std::string>()),
      .env = text_members(entry, "env"),
      .url = text_member(entry, "url"),
      .headers = text_members(entry, "headers"),
      .enabled = flag_member(entry, "enabled").value_or(true),
      .exposure = text_member(entry, "exposure").value_or("default"),
  };
}

McpServerConfigs read_mcp_config_file(const std::string& path) {
  McpServerConfigs servers;
  for (const auto& [name, entry] : read_entries(path)) servers.emplace(name, parse_mcp_server_entry(entry));
  return servers;
}

McpServerConfigs load_mcp_server_configs(const AgentPaths& paths, const std::string& cwd) {
  // Entries are replaced as a whole, not member by member. The project's file isn't even read
  // before the project is trusted.
  McpServerConfigs servers = read_mcp_config_file(mcp_json_path(paths));
  if (load_trust(paths, cwd).trusted)
    for (auto& [name, server] : read_mcp_config_file(mcp_json_path(cwd)))
      servers.insert_or_assign(name, std::move(server));
  // Those for code mode are the engine's alone.
  std::erase_if(servers, [](const auto& entry) {
    const McpServerConfig& server = entry.second;
    return !server.enabled || server.exposure == "codemode" || !(server.command || server.url);
  });
  return servers;
}

Result<> change_mcp_servers(const std::string& path, const std::function<Result<>(JsonObject&)>& change) {
  TRY(change_json_file(path,
                       [&](JsonObject& file) -> Result<> {
                         // The object is made only for a file that doesn't exist yet. An existing
                         // file without it, even an empty one, fails below and keeps its content.
                         if (file.empty() && !exists(path)) file["mcpServers"] = JsonObject();
                         Json* servers = file.if_contains("mcpServers");
                         if (!servers || !servers->is_object())
                           return fail("mcp.json has no mcpServers object");
                         return change(servers->get_object());
                       },
                       {.plain_json = true, .write_always = true}));
  return {};
}

// Only the header's name decides, in any case, since HTTP doesn't tell "authorization" from
// "Authorization". Its value isn't looked at.
bool sends_mcp_token(const McpServerConfig& server) {
  return server.url && std::ranges::none_of(server.headers, [](const auto& header) {
           return equals_ignoring_ascii_case(header.first, "Authorization");
         });
}

McpEndpoint mcp_endpoint(const AgentPaths& paths, const std::string& name, const McpServerConfig& server,
                         const std::string& directory) {
  McpEndpoint endpoint{.name = name};
  if (server.url) {
    // The address is taken as it is written: references are expanded in headers, but not here.
    endpoint.url = *server.url;
    // Checked after the expansion, because a line break may come from the variable and not from
    // the file. A header that doesn't fit is left out, and the others still go.
    for (const auto& [header, value] : server.headers)
      if (std::string text = expand_env_references(value); is_header(header, text))
        endpoint.headers.add(header, std::move(text));
    if (sends_mcp_token(server))
      endpoint.access_token = [paths, name, url = *server.url](const CancelToken& cancel) {
        return mcp_access_token(paths, name, url, cancel);
      };
    return endpoint;
  }
  await_search_path();
  Environment environment = current_environment();
  environment.erase("NIMBO_WEB_PASSWORD");
  // Only for an environment that has no LANG; one that is set stays.
  environment.try_emplace("LANG", "C.UTF-8");
  const std::string place = absolute_normalized_path(directory.empty() ? "." : directory);
  environment["PWD"] = place;
  // Anything but a clear yes counts as a no here, also when nobody has been asked yet.
  if (load_trust(paths, place).decided != true) {
    const std::string project = project_around(place);
    endpoint.shelters = places_outside(project, paths);
    forget_project(environment, project);
  }
  // Comes after forget_project, so what the person wrote in the entry wins, even where it points
  // into the project. References are looked up in our own environment, so one entry can't refer to
  // another.
  for (const auto& [variable, value] : server.env) {
    std::string text = expand_env_references(value);
    // Short ones are no secrets but words such as "debug".
    if (text.size() >= 5) endpoint.secrets.push_back(text);
    environment[variable] = std::move(text);
  }
  // Longest first: if "abcde" were taken out of a text before "abcdefgh", "fgh" would be left
  // behind.
  std::ranges::sort(endpoint.secrets, std::greater(), &std::string::size);  // one may hold another
  std::vector<std::string> arguments;
  for (const std::string& argument : server.args) arguments.push_back(expand_env_references(argument));
  // An entry without a command gives an empty program here, not an error; the connection test
  // looks for that itself.
  endpoint.command = ProcessCommand{.program = server.command.value_or(""),
                                    .arguments = std::move(arguments),
                                    .directory = directory,
                                    .environment = std::move(environment)};
  return endpoint;
}

// Goes through the text once, and values aren't expanded again. In "a$b$HOME" with b unset, "$b"
// stays since it follows a letter, and "$HOME" is replaced. In "Bearer $NOPE" the space ends the
// word, so an unset NOPE gives nothing.
std::string expand_env_references(std::string_view text) {
  std::string expanded;
  bool in_word = false;  // behind a letter, a digit or a "$" that stands for itself
  for (size_t i = 0; i < text.size();) {
    const char next = i + 1 < text.size() ? text[i + 1] : '\0';
    if (text[i] != '$' || !(next == '{' || is_name_character(next))) {
      // In "pa$$w0rd" the first "$" has another behind it and stands for itself. That puts the
      // second one in a word, so "$w0rd" stays unless such a variable is set.
      in_word = text[i] == '$' || std::isalnum(static_cast<unsigned char>(text[i])) != 0;
      expanded += text[i++];
      continue;
    }
    const bool braced = next == '{';
    const size_t begin = i + (braced ? 2 : 1);
    const auto rest = text.substr(begin);
    // Without a closing brace all the rest is the name: "a${HOME" reads HOME.
    const size_t length = braced ? std::min(rest.find('}'), rest.size())
                                 : std::ranges::find_if_not(rest, is_name_character) - rest.begin();
    const std::string name(rest.substr(0, length));
    const auto value = name.empty() ? std::nullopt : env_text(name.c_str());
    // A password may well hold a "$".
    const bool stays = !value && !braced && in_word;
    expanded += stays ? '$' + name : value.value_or("");
    in_word = stays;
    // With an unclosed brace this goes one past the end, which the loop's condition allows for.
    i = begin + length + (braced ? 1 : 0);
  }
  return expanded;
}

std::string mcp_config_key(const Json& entry) {
  return sha256_hex(write_json(entry));
}

std::map<std::string, std::string> enabled_mcp_servers(const std::string& path) {
  std::map<std::string, std::string> keys;
  for (auto& [name, entry] : read_entries(path)) {
    if (!flag_member(entry, "enabled").value_or(true)) continue;
    // Without this, writing "enabled": true into an entry would change its key though the server
    // stays the same.
    if (entry.is_object()) entry.get_object().erase("enabled");  // which may also be there for one that is on
    keys.emplace(name, mcp_config_key(entry));
  }
  return keys;
}

std::string_view mcp_exposure(const Json& entry) {
  return exposure_of(find_member(entry, "exposure")).value_or("codemode");
}

// A rule with the tool's exact name goes before all patterns, wherever it stands. Patterns are
// then tried in the object's order, and the first that fits decides. A rule with an unknown value
// is passed over, so the search goes on, and at last the server's own exposure holds.
std::string_view resolve_tool_exposure(const Json& entry, std::string_view tool) {
  const Json* rules = find_member(entry, "toolExposure");
  if (rules && rules->is_object()) {
    if (const auto own = exposure_of(rules->get_object().if_contains(tool))) return *own;
    for (const auto& [pattern, value] : rules->get_object())
      if (const auto exposure = exposure_of(&value);
          exposure && std::string_view(pattern).contains('*') && matches(pattern, tool))
        return *exposure;
  }
  return mcp_exposure(entry);
}

// Lists entries whether or not the project is trusted, including those that are off or have
// nothing to start. Only what isn't an object is left out.
JsonArray project_mcp_servers(const std::string& project) {
  JsonArray items;
  for (const auto& [name, server] : read_entries(mcp_json_path(project)))
    if (server.is_object())
      items.push_back({{"name", name}, {"enabled", flag_member(server, "enabled").value_or(true)}});
  return items;
}

}  // namespace corvid
