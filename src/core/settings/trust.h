// Whether the user trusts a project. Whatever a project could use to steer the agent or to run
// something asks here first, each time: the answer holds as soon as the user has given it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/settings/paths.h"

namespace corvid {

struct Trust {
  bool trusted = false;
  std::optional<bool> decided;  // what the user said, if anything
  bool inherited = false;       // it was said of a folder above
  std::optional<std::string> decided_for;
  bool has_resources = false;  // the project has something to be trusted with
};

/// Of what the user said, the nearest folder counts, from the project's own upwards. Without a word
/// a project is trusted only as long as it brings nothing of its own.
Trust load_trust(const AgentPaths& paths, const std::string& project);

/// Whoever else may write above a project has no say in it. Whether `name` in such a folder is theirs, or
/// anything on the way to it: files, folders, links and what they lead to.
bool is_of_stranger(const std::string& folder, std::string_view name, const std::string& project);

/// Notes down the user's decision on a folder, which need not exist yet.
Result<Trust> set_trust(const AgentPaths& paths, const std::string& project, bool trusted);

}  // namespace corvid
