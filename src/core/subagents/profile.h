// One kind of sub-agent: what it is called, what it is told, and what it gets to work with.
//
// Kinds lie in Markdown files: data between two lines of dashes, then the instructions. Other programs
// write such files too, so what they alone understand stays when one is changed here.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/record.h"

namespace corvid {

struct SubagentProfile {
  std::string name;
  std::string display_name;
  std::string description;
  std::string system_prompt;
  std::vector<std::string> tools;  // built-in ones
  std::vector<std::string> extension_tools;
  std::vector<std::string> disallowed_extension_tools;
  std::optional<std::vector<std::string>> skills;
  std::optional<std::vector<std::string>> extensions;
  bool load_skills = false;
  bool load_extensions = false;
  std::string codemode = "off";  // or on, inherit
  std::string mcp = "off";       // or on
  std::optional<std::string> model;
  std::optional<std::string> thinking;
  std::optional<uint64_t> max_turns;
  bool inherit_context = false;
  bool run_in_background = false;
  std::string prompt_mode = "append";  // or replace
  std::optional<std::string> color;
  std::optional<std::string> isolation;
  std::optional<bool> persist_session;
  bool enabled = true;
  std::string scope;  // builtin, global, workspace, project
  std::optional<std::string> file_path;
  static const FieldList fields;
};

/// What the built-in tools are called there.
const std::vector<std::string>& profile_tools();

/// Whether a kind may have this name, which is also its file's.
bool is_valid_agent_name(std::string_view name);
/// The same as an error for people.
Result<> check_agent_name(std::string_view name);

/// Nothing when the file can't be read or holds no kind of sub-agent.
std::optional<SubagentProfile> read_agent_profile(const std::string& path, std::string_view scope);

/// A kind as a person has described it in the console.
struct ProfileRequest {
  std::string name;
  Json profile;
};
/// Refuses what can't be stored.
Result<ProfileRequest> check_profile_request(const Json& profile);
/// The file's new text. `previous` is the data that the file has held until now.
std::string render_profile_file(const ProfileRequest& request, const JsonObject& previous);

}  // namespace corvid
