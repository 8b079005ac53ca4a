#include "core/resources/package_list.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "core/settings/project_file.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr std::array kinds{ResourceKind::extensions, ResourceKind::skills, ResourceKind::prompts,
                           ResourceKind::themes};

JsonObject no_counts() {
  JsonObject counts;
  for (const ResourceKind kind : kinds) counts[enum_text(kind)] = 0;
  return counts;
}

void add_to(JsonObject& counts, ResourceKind kind, int64_t number = 1) {
  Json& count = counts[enum_text(kind)];
  count = count.as_int64() + number;
}

std::string relative_path(const Resource& resource) {
  if (resource.file.path == resource.base_dir) return "";  // a folder that is one extension
  const auto below = path_below(resource.file.path, resource.base_dir);
  return to_utf8(below ? *below : resource.file.path);
}

JsonObject resource_item(const Resource& resource, ResourceKind kind) {
  std::string_view one = enum_text(kind);
  one.remove_suffix(1);
  return {{"kind", one},
          {"name", resource_name(resource.file.path, kind)},
          {"path", to_utf8(resource.file.path)},
          {"relativePath", relative_path(resource)}};
}

/// What one package brings.
struct Contents {
  JsonObject counts = no_counts();
  JsonArray resources;
};

/// The text behind the last "@", unless that belongs to the address.
Json revision_in(const std::string& source) {
  const size_t at = source.rfind('@');
  if (at == std::string::npos || at + 1 == source.size() ||
      source.find_first_of("/:", at) != std::string::npos)
    return nullptr;
  return Json(source.substr(at + 1));
}

Json configured_version(const std::string& text) {
  const auto source = parse_package_source(text);
  if (!source || std::holds_alternative<LocalPackage>(source->package)) return nullptr;
  const auto* npm = std::get_if<NpmPackage>(&source->package);
  return npm ? to_json(npm->version) : revision_in(text);
}

bool is_off(const JsonObject& entry) {
  return std::ranges::all_of(kinds, [&](ResourceKind kind) {
    const Json* filter = entry.if_contains(enum_text(kind));
    return filter && filter->is_array() && filter->get_array().empty();
  });
}

Json text_or_null(const Json& value, std::string_view key) {
  return to_json(text_member(value, key));
}

JsonObject package_item(const ConfiguredPackage& package, Contents contents) {
  const auto source = parse_package_source(package.source);
  Json manifest;
  if (package.is_there) {
    const std::string folder = is_folder(*package.folder) ? *package.folder : parent_path(*package.folder);
    manifest = read_project_json_file(join_path(folder, "package.json")).value_or(Json());
  }
  const bool off = is_off(package.entry);
  const std::string_view state = off                           ? "disabled"
                                 : !contents.resources.empty() ? "loaded"
                                 : package.is_there            ? "installed"
                                                               : "missing";
  return {
      {"source", package.source},
      {"scope", scope_text(package.scope)},
      {"canCheckForUpdates", source && !std::holds_alternative<LocalPackage>(source->package)},
      {"filtered", !package.entry.empty()},
      {"disabled", off},
      {"installedPath", package.folder ? Json(to_utf8(*package.folder)) : Json()},
      {"packageName", text_or_null(manifest, "name")},
      {"version", text_or_null(manifest, "version")},
      {"configuredVersion", configured_version(package.source)},
      {"description", text_or_null(manifest, "description")},
      {"counts", std::move(contents.counts)},
      {"resources", std::move(contents.resources)},
      {"state", state},
  };
}

JsonObject warning(const std::string& source, std::string_view message) {
  return {{"type", "warning"}, {"source", source}, {"message", message}};
}

/// Puts the list together from what is found of each kind.
class Lister {
 public:
  Lister(const AgentPaths& paths, const std::string& project, const CancelToken& cancel)
      : paths_(paths), project_(project), cancel_(cancel) {}

  JsonObject list() {
    for (const ResourceKind kind : kinds) add_resources(kind);
    std::vector<ConfiguredPackage> packages = load_configured_packages(paths_, project_);
    std::ranges::stable_partition(
        packages, [](const ConfiguredPackage& package) { return package.scope != ResourceScope::project; });
    JsonArray items;
    for (const ConfiguredPackage& package : packages) {
      items.push_back(package_item(package, std::move(contents_[{package.scope, package.source}])));
      if (!package.is_there)
        problems_.push_back(warning(package.source, "Configured package path was not found."));
    }
    return {{"packages", std::move(items)},
            {"standaloneExtensions", sorted_extensions()},
            {"totals", std::move(totals_)},
            {"diagnostics", std::move(problems_)},
            {"projectResourcesLoaded", project_trusted_}};
  }

 private:
  void add_resources(ResourceKind kind) {
    const Resources resources = find_resources(paths_, project_, kind, cancel_);
    project_trusted_ = resources.project_trusted;
    if (kind == kinds[0])
      for (const std::string& source : resources.missing_packages)
        problems_.push_back(warning(source, "Package is configured but not installed yet."));
    for (const Resource& resource : resources.found) {
      const bool stands_alone = !resource.package_root && kind == ResourceKind::extensions;
      if (resource.enabled && (resource.package_root || stands_alone)) add_to(totals_, kind);
      if (stands_alone) {
        JsonObject item = resource_item(resource, kind);
        item["scope"] = scope_text(resource.scope);
        item["enabled"] = resource.enabled;
        extensions_.emplace(resource_name(resource.file.path, kind), std::move(item));
      } else if (resource.enabled && resource.package_root) {
        Contents& contents = contents_[{resource.scope, resource.source}];
        add_to(contents.counts, kind);
        contents.resources.push_back(resource_item(resource, kind));
      }
    }
  }

  JsonArray sorted_extensions() {
    JsonArray items;
    for (auto& [name, item] : extensions_) items.push_back(std::move(item));
    return items;
  }

  const AgentPaths& paths_;
  const std::string& project_;
  const CancelToken& cancel_;
  std::map<std::pair<ResourceScope, std::string>, Contents> contents_;
  std::multimap<std::string, JsonObject> extensions_;  // by name, those of one name as they were found
  JsonObject totals_ = no_counts();
  JsonArray problems_;
  bool project_trusted_ = false;
};

}  // namespace

std::string_view scope_text(ResourceScope scope) {
  return scope == ResourceScope::project ? "project" : "global";
}

std::string resource_name(const std::string& path, ResourceKind kind) {
  const std::string file = file_name(path);
  const bool is_index = kind == ResourceKind::extensions && (file == "index.ts" || file == "index.js");
  const bool is_skill = kind == ResourceKind::skills && equals_ignoring_ascii_case(file, "SKILL.md");
  if (is_index || is_skill) return to_utf8(file_name(parent_path(path)));
  const size_t dot = file.rfind('.');
  return to_utf8(dot == 0 ? file : file.substr(0, dot));
}

JsonObject list_packages(const AgentPaths& paths, const std::optional<std::string>& project,
                         const CancelToken& cancel) {
  return Lister(paths, project.value_or(paths.agent_dir), cancel).list();
}

}  // namespace corvid
