// What child processes see of our environment.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace corvid {

using Environment = std::map<std::string, std::string>;

/// Ours, with all folders of `search_path`. Neither programs nor libraries come from the folder in which
/// somebody starts something.
Environment current_environment();

/// Whether a variable configures this server or looks like a credential: no child should get it
/// unless someone sets it for that child.
bool is_scrubbed_env_name(std::string_view name);
/// Leaves such variables out.
Environment scrub_child_env(Environment environment);

/// What the agent's shell commands inherit: scrubbed, and without the marks of the session and
/// trace that this server itself may have been started from.
Environment inherited_shell_env();

/// The shell that the system starts for the person whose account we run in.
std::optional<std::string> account_shell();

}  // namespace corvid
