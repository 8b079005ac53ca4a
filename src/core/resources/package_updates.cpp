#include "core/resources/package_updates.h"

#include "base/text.h"
#include "core/resources/package_folders.h"
#include "core/resources/package_list.h"
#include "core/settings/project_file.h"
#include "os/path.h"

namespace corvid {
namespace {

/// The version that npm would install. For a range it prints a line for each, such as "a@1.2.0 '1.2.0'".
std::optional<std::string> latest_version(const AgentPaths& paths, const std::string& specifier,
                                          const CancelToken& cancel) {
  const auto printed = run_npm(paths.agent_dir, {"view", specifier, "version"}, cancel);
  if (!printed) return std::nullopt;
  std::string_view version = *printed;
  version.remove_prefix(version.find_last_of("\n ") + 1);
  if (version.size() > 1 && version.starts_with('\'')) version = version.substr(1, version.size() - 2);
  return std::string(version);
}

}  // namespace

JsonArray check_package_updates(const AgentPaths& paths, const std::vector<PackageChoice>& packages,
                                const CancelToken& cancel) {
  JsonArray updates;
  for (const PackageChoice& package : packages) {
    const auto source = parse_package_source(package.source);
    const auto folder = package_install_dir(paths, package.project, package.scope, package.source);
    if (!source || !folder || cancel.cancelled()) continue;
    const auto* npm = std::get_if<NpmPackage>(&source->package);
    const auto specifier = npm ? npm_specifier(*npm) : source->text;
    if (!specifier) continue;
    JsonObject update{{"source", package.source},
                      {"scope", scope_text(package.scope)},
                      {"displayName", *specifier},
                      {"type", npm ? "npm" : "git"},
                      {"state", "unsupported"}};
    if (npm) {
      const auto latest = latest_version(paths, *specifier, cancel);
      const Json manifest = read_project_json_file(join_path(*folder, "package.json")).value_or(Json());
      if (latest)
        update["state"] = string_member(manifest, "version") == *latest ? "up-to-date" : "update-available";
      update["message"] = to_json(latest);
    }
    updates.push_back(std::move(update));
  }
  return updates;
}

}  // namespace corvid
