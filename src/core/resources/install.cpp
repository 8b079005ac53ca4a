#include "core/resources/install.h"

#include <algorithm>

#include "base/text.h"
#include "core/resources/package_folders.h"
#include "core/settings/json_file.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

/// What an entry may say of which files count; all empty means that the package is off.
constexpr const char* filters[] = {"extensions", "skills", "prompts", "themes"};

Result<std::string> settings_file(const AgentPaths& paths, const PackageChoice& choice) {
  if (choice.scope != ResourceScope::project) return settings_json_path(paths);
  if (choice.project.empty()) return fail("cwd is required for a project package");
  return join_path(join_path(choice.project, project_config_dir), "settings.json");
}

std::optional<std::string_view> source_of(const Json& entry) {
  return entry.is_string() ? std::string_view(entry.get_string()) : string_member(entry, "source");
}

/// Changes the list of packages; `change` gets an empty one where there is none.
Result<> change_packages(const AgentPaths& paths, const PackageChoice& choice,
                         const std::function<Result<>(JsonArray&)>& change) {
  const std::string file = TRY(settings_file(paths, choice));
  TRY(change_json_file(file, [&](JsonObject& settings) -> Result<> {
    Json* stored = settings.if_contains("packages");
    if (stored && !stored->is_array()) return fail("packages is not an array");
    JsonArray packages = stored ? stored->get_array() : JsonArray();
    TRY(change(packages));
    if (stored || !packages.empty()) settings["packages"] = std::move(packages);
    return {};
  }));
  return {};
}

/// Where each source's files belong; nothing for one that can't be read.
std::optional<std::string> place_of(const AgentPaths& paths, const PackageChoice& choice,
                                    std::string_view source) {
  auto place = package_install_dir(paths, choice.project, choice.scope, source);
  return place ? std::optional(*std::move(place)) : std::nullopt;
}

/// The folder that npm works in, from that of one of its packages.
std::string npm_folder_of(const std::string& package_folder, const NpmPackage& package) {
  return package_folder.substr(0, package_folder.size() - ("/node_modules/" + package.name).size());
}

/// One package has one entry: another version of it is another source at the same place.
Result<> list_package(const AgentPaths& paths, const PackageChoice& choice, const std::string& source) {
  return change_packages(paths, choice, [&](JsonArray& packages) -> Result<> {
    const auto place = place_of(paths, choice, source);
    for (Json& entry : packages) {
      const auto listed = source_of(entry);
      if (!listed || place_of(paths, choice, *listed) != place) continue;
      if (parse_package_source(*listed)->text == source) return {};
      if (entry.is_object())
        entry.get_object()["source"] = source;
      else
        entry = source;
      return {};
    }
    packages.emplace_back(source);
    return {};
  });
}

}  // namespace

Result<std::string> npm_specifier(const NpmPackage& package) {
  if (!package.version) return package.name;
  const std::string_view version = *package.version;
  const bool is_file = version.ends_with(".tgz") || version.ends_with(".tar") || version.ends_with(".tar.gz");
  if (is_file || version.starts_with('.') || version.find_first_of("/\\:") != std::string_view::npos)
    return fail(ErrorKind::invalid, "\"{}\" is no version of an npm package", version);
  return fmt::format("{}@{}", package.name, version);
}

Result<> install_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel) {
  const PackageSource source = TRY(parse_package_source(choice.source));
  const std::string folder = TRY(package_install_dir(paths, choice.project, choice.scope, choice.source));
  // Whether the settings can be changed shows before anything is fetched.
  TRY(change_packages(paths, choice, [](JsonArray&) { return Result<>(); }));
  if (const auto* npm = std::get_if<NpmPackage>(&source.package)) {
    const std::string named = TRY(npm_specifier(*npm));
    // Without a version, npm would stay with the major one that it finds in its own list.
    const std::string wanted = npm->version ? named : named + "@latest";
    TRY(change_npm_folder(npm_folder_of(folder, *npm), {"install", "--no-audit", "--no-fund", wanted},
                          cancel));
  } else if (const auto* git = std::get_if<GitPackage>(&source.package)) {
    TRY(install_git_package(*git, folder, cancel));
  } else if (!exists(folder)) {
    return fail(ErrorKind::not_found, "local package path does not exist");
  }
  return list_package(paths, choice, source.text);
}

Result<> update_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel) {
  const PackageSource source = TRY(parse_package_source(choice.source));
  if (std::holds_alternative<LocalPackage>(source.package)) return {};
  return install_package(paths, choice, cancel);
}

Result<> remove_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel) {
  const auto place = place_of(paths, choice, choice.source);
  bool needed = false;  // by another entry
  TRY(change_packages(paths, choice, [&](JsonArray& packages) -> Result<> {
    JsonArray kept;
    for (Json& entry : packages) {
      const auto listed = source_of(entry);
      if (listed == choice.source) continue;
      needed = needed || (listed && place && place_of(paths, choice, *listed) == place);
      kept.push_back(std::move(entry));
    }
    packages = std::move(kept);
    return {};
  }));
  if (needed || !place) return {};
  const PackageSource source = TRY(parse_package_source(choice.source));
  if (const auto* npm = std::get_if<NpmPackage>(&source.package)) {
    const std::string npm_folder = npm_folder_of(*place, *npm);
    if (!exists(npm_folder)) return {};
    return change_npm_folder(npm_folder, {"uninstall", "--no-audit", "--no-fund", npm->name}, cancel);
  }
  if (std::holds_alternative<GitPackage>(source.package)) return remove_tree(*place);
  const auto copy =
      local_package_copy(paths, choice.project, choice.scope, std::get<LocalPackage>(source.package));
  return copy ? remove_tree(*copy) : Result<>();
}

Result<> set_package_enabled(const AgentPaths& paths, const PackageChoice& choice, bool enabled) {
  return change_packages(paths, choice, [&](JsonArray& packages) -> Result<> {
    const auto found =
        std::ranges::find_if(packages, [&](const Json& entry) { return source_of(entry) == choice.source; });
    if (found == packages.end()) return fail("Package is not configured");
    if (found->is_string() && enabled) return {};
    JsonObject entry = found->is_object() ? found->get_object() : JsonObject{{"source", choice.source}};
    for (const char* filter : filters)
      if (enabled)
        entry.erase(filter);
      else
        entry[filter] = JsonArray();
    *found = entry.size() > 1 ? Json(std::move(entry)) : Json(choice.source);
    return {};
  });
}

}  // namespace corvid
