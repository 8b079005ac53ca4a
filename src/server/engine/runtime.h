// Where the external engine program is, and what belongs to it. Only looks at files and variables.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/sign_in/sign_in.h"

namespace corvid::server {

/// How the engine is started: its own arguments follow these.
struct NimboCommand {
  std::string program;  // a path, or a name to be looked up on PATH
  std::vector<std::string> arguments;
};

/// Tells the engine's runtime folder, if there is one, to all children in our environment. Call it
/// before the first thread exists.
void discover_nimbo_runtime();

/// Never fails: a program that isn't there is found missing when it is started.
NimboCommand resolve_nimbo_command();

/// PATH for an engine in a folder that nobody trusts. Version managers put a program of theirs in the place
/// of node and the engine, which asks the folder's files what to run: those that the person has at home come
/// before it.
std::string engine_search_path();

/// What runs the sign-ins of the engine's own package; nothing when there is no node, or no such package.
std::optional<SignInHelper> find_sign_in_helper();

/// The file of the extension that runs inside the engine and answers on its control connection. Never
/// taken from the current folder, which may be anyone's.
std::optional<std::string> resolve_agent_extension();

}  // namespace corvid::server
