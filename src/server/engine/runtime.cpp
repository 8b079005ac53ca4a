#include "server/engine/runtime.h"

#include <algorithm>
#include <cstdlib>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "os/environment.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/search_path.h"

namespace corvid::server {
namespace {

// The engine, the node that runs it and its extension, all in one folder.
struct RuntimeFolder {
  std::string folder;
  std::string node;
  std::string package;
  std::string script;
  std::optional<std::string> extension;
};

std::optional<std::string> variable(const char* name) {
  const char* value = std::getenv(name);
  return value && *value ? std::optional<std::string>(value) : std::nullopt;
}

// The engine is started in the session's folder, where a relative path would lead to the project's files.
// A bare name is left as it is, to be looked up on PATH.
std::string program_path(const std::string& name) {
  return name.contains('/') ? absolute_normalized_path(name) : name;
}

std::string own_folder() {
  return parent_path(absolute_normalized_path("/proc/self/exe"));
}

std::optional<std::string> first_file(const std::string& folder,
                                      std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names)
    if (std::string path = join_path(folder, name); is_file(path)) return path;
  return std::nullopt;
}

std::optional<std::string> find_extension(const std::string& folder) {
  return first_file(folder, {"agent-extension/index.js", "agent-extension/index.ts"});
}

std::optional<RuntimeFolder> look_into(const std::string& folder) {
  const std::string package = join_path(folder, "nimbo");
  const auto node = first_file(folder, {"node"});
  const auto script = first_file(package, {"dist/bundle/cli.js", "dist/cli.js"});
  if (!node || !script || !is_file(join_path(package, "package.json"))) return std::nullopt;
  return RuntimeFolder{folder, *node, package, *script, find_extension(folder)};
}

std::optional<RuntimeFolder> find_runtime_folder() {
  if (const auto configured = variable("CORVID_NIMBO_RUNTIME"))
    if (auto found = look_into(absolute_normalized_path(*configured))) return found;
  return look_into(join_path(own_folder(), "nimbo-runtime"));
}

bool is_package(const std::string& folder) {
  return is_file(join_path(folder, "package.json"));
}

// The nearest folder around a file that is a package.
std::optional<std::string> find_package_root(const std::string& file) {
  for (std::string folder = parent_path(file);; folder = parent_path(folder)) {
    if (is_package(folder)) return folder;
    if (folder == parent_path(folder)) return std::nullopt;
  }
}

// The engine beside the link or script that starts it. Its name may have a scope.
std::optional<std::string> find_installed_package(const std::string& program) {
  const std::string packages = join_path(parent_path(program), "node_modules");
  std::vector<std::string> places{packages};
  for (const FolderEntry& entry : list_folder(packages).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with('@')) places.push_back(join_path(packages, entry.name));
  for (const std::string& place : places)
    if (std::string package = join_path(place, "nimbo-coding-agent"); is_package(package)) return package;
  const auto real = canonical_path(program);
  return real ? find_package_root(*real) : std::nullopt;
}

std::optional<std::string> find_engine_package(const std::optional<RuntimeFolder>& runtime) {
  if (const auto configured = variable("NIMBO_PACKAGE_DIR"); configured && is_package(*configured))
    return absolute_normalized_path(*configured);
  if (const auto script = variable("CORVID_NIMBO_JS"))
    if (auto package = find_package_root(absolute_normalized_path(*script))) return package;
  if (runtime) return runtime->package;
  const auto program = find_in_path("nimbo");
  return program ? find_installed_package(*program) : std::nullopt;
}

// What the user has set stays.
void offer(const char* name, const std::string& value) {
  setenv(name, value.c_str(), /*replace=*/0);
}

// In front, and each folder once: our own terminals may start us again.
void put_on_path(const std::string& folder) {
  if (folder.contains(':')) return;
  std::vector<std::string> folders{folder};
  if (const auto path = variable("PATH"))
    for (const std::string_view other : split(*path, ':'))
      if (std::ranges::find(folders, other) == folders.end()) folders.emplace_back(other);
  setenv("PATH", join(folders, ":").c_str(), /*replace=*/1);
}

/// What a program says in the home folder, where no project's files decide.
std::string ask_at_home(ProcessCommand command) {
  command.directory = home_dir().value_or("/");
  const auto answer =
      run_process(command, {.timeout = std::chrono::seconds(5), .output = 4096}, CancelToken::none());
  return answer && answer->exit_code == 0 ? std::string(trim(answer->output)) : "";
}

/// The engine that a version manager starts there. Its node tells what it was given to run, and ends.
std::string find_engine_at_home() {
  Environment environment = current_environment();
  environment["NODE_OPTIONS"] = "--import=data:text/javascript,console.log(process.argv[1]);process.exit()";
  return ask_at_home({.program = "nimbo", .arguments = {"--version"}, .environment = std::move(environment)});
}

}  // namespace

void discover_nimbo_runtime() {
  if (std::getenv("CORVID_NIMBO_CLI")) return;
  const auto runtime = find_runtime_folder();
  if (!runtime) {
    log_warn("corvid::nimbo_runtime",
             "no bundled nimbo runtime found; the standard backend will use the system nimbo");
    return;
  }
  offer("CORVID_NIMBO_RUNTIME", runtime->folder);
  offer("CORVID_NIMBO_NODE", runtime->node);
  offer("CORVID_NIMBO_JS", runtime->script);
  offer("NIMBO_PACKAGE_DIR", runtime->package);
  if (runtime->extension) offer("CORVID_AGENT_EXTENSION", *runtime->extension);
  if (const std::string tools = join_path(runtime->folder, "bin"); is_folder(tools)) put_on_path(tools);
  log_debug("corvid::nimbo_runtime", "using bundled nimbo runtime",
            {{"dir", runtime->folder}, {"node", runtime->node}, {"nimbo", runtime->script}});
}

std::string engine_search_path() {
  const auto first = find_in_path("node");
  if (!first) return search_path();
  static Guarded<std::map<std::string, std::string>> known;  // the real ones, by what stands on PATH
  std::string node = known.with([&](auto& nodes) { return nodes[*first]; });
  if (!is_file(node)) {
    node = ask_at_home({.program = "node", .arguments = {"-p", "process.execPath"}});
    known.with([&](auto& nodes) { nodes[*first] = node; });
  }
  const bool folder_decides = !node.empty() && canonical_path(*first).value_or("") != node;
  if (!folder_decides) return search_path();
  std::string folders = parent_path(node) + ':';
  const auto engine = find_in_path("nimbo", folders + search_path());
  if (engine && parent_path(*engine) == parent_path(*first))
    folders += parent_path(find_engine_at_home()) + ':';
  return absolute_folders(folders + search_path());  // it may have said anything
}

NimboCommand resolve_nimbo_command() {
  if (const auto program = variable("CORVID_NIMBO_CLI")) return {program_path(*program), {}};
  const auto node = variable("CORVID_NIMBO_NODE"), script = variable("CORVID_NIMBO_JS");
  if (node && script) return {program_path(*node), {absolute_normalized_path(*script)}};
  if (const auto runtime = find_runtime_folder()) return {runtime->node, {runtime->script}};
  return {"nimbo", {}};
}

std::optional<SignInHelper> find_sign_in_helper() {
  const auto runtime = find_runtime_folder();
  auto node = variable("CORVID_NIMBO_NODE").transform(program_path);
  if (!node) node = runtime ? std::optional(runtime->node) : find_in_path("node");
  auto package = find_engine_package(runtime);
  if (!node || !package) return std::nullopt;
  return SignInHelper{*std::move(node), *std::move(package)};
}

std::optional<std::string> resolve_agent_extension() {
  if (const auto configured = variable("CORVID_AGENT_EXTENSION"); configured && is_file(*configured))
    return absolute_normalized_path(*configured);
  if (const auto runtime = find_runtime_folder(); runtime && runtime->extension) return runtime->extension;
  return find_extension(own_folder());
}

}  // namespace corvid::server
