// The system prompt of a session.
//
// Model services charge far less for a beginning that they have seen before: the same situation
// always gives the same text.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "core/settings/paths.h"
#include "os/allowed_roots.h"

namespace corvid {

/// What people and models are told of a tool before anyone calls it.
struct ToolNote {
  std::string name;
  std::string summary = {};                  // its line in the system prompt; empty: none
  std::vector<std::string> guidelines = {};  // and what the prompt says on its use
  /// A section of the prompt about it, for agents that work in that folder; may be empty.
  std::function<std::string(const std::string& cwd)> section = {};
};

struct SystemPromptOptions {
  /// The whole prompt, in place of all that follows.
  std::optional<std::string> replacement;
  /// Added after the project's instructions.
  std::vector<std::string> extra_sections;
  bool with_skills = true;
  /// The whole text of these skills, in place of a list of all.
  std::optional<std::vector<std::string>> selected_skills;
  /// Gets the files and folders that the model is told to read, by the prompt or by whoever calls a skill.
  AllowedRoots* readable = nullptr;
};

/// Made of the files that lie there now. Never fails: what can't be read counts as absent, and a
/// log line names it. `tools` are the session's active ones. Whoever cancels it gets part of a prompt.
std::string build_system_prompt(const AgentPaths& paths, const std::string& cwd,
                                const std::vector<ToolNote>& tools, const SystemPromptOptions& options = {},
                                const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
