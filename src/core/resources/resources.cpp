#include "core/resources/resources.h"

#include <algorithm>
#include <set>

#include "core/resources/filter.h"
#include "core/settings/json_file.h"
#include "core/settings/settings.h"
#include "core/settings/trust.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

using Texts = std::vector<std::string>;
using Files = std::vector<ResourceFile>;

/// A settings file's list for one kind, and what its entries are taken from.
struct Listed {
  ResourceScope scope;
  std::string base;
  Texts entries;
};

/// Folder by folder, so that what lies in "review" comes before "review-code".
bool comes_first(const ResourceFile& one, const ResourceFile& other) {
  const auto rank = [](char c) { return c == '/' ? 0 : static_cast<unsigned char>(c); };
  return std::ranges::lexicographical_compare(one.path, other.path, {}, rank, rank);
}

class Finder {
 public:
  Finder(const AgentPaths& paths, const std::string& project, ResourceKind kind, const CancelToken& cancel)
      : paths_(paths), project_(project), kind_(kind), cancel_(cancel), folder_name_(enum_text(kind)) {}

  Resources find() {
    result_.project_trusted = load_trust(paths_, project_).trusted;
    for (const ConfiguredPackage& package : load_configured_packages(paths_, project_)) add_package(package);

    const Listed of_user = listed(ResourceScope::user, paths_.agent_dir, load_global_settings(paths_));
    if (result_.project_trusted) {
      const Listed of_project = listed(ResourceScope::project, join_path(project_, project_config_dir),
                                       load_project_settings(project_));
      add_listed(of_project);
      add_folder(join_path(of_project.base, folder_name_), of_project);
      if (kind_ == ResourceKind::skills) add_shared_skills_of_project(of_project);
    }
    add_listed(of_user);
    if (const auto home = home_dir(); home && kind_ == ResourceKind::skills)
      add_shared_skills(join_path(*home, ".agents"), of_user);
    add_folder(join_path(paths_.agent_dir, folder_name_), of_user);

    std::ranges::stable_sort(result_.found, {}, precedence);
    remove_repeated();
    return std::move(result_);
  }

 private:
  Listed listed(ResourceScope scope, std::string base, const JsonObject& settings) const {
    return {scope, std::move(base), text_elements(settings.if_contains(folder_name_)).value_or(Texts())};
  }

  void add_package(const ConfiguredPackage& package) {
    if (!package.is_there) {
      result_.missing_packages.push_back(package.source);
      return;
    }
    const std::string& root = *package.folder;
    const auto filters = text_elements(package.entry.if_contains(folder_name_));
    const Json* autoload = package.entry.if_contains("autoload");
    if (filters ? filters->empty() : autoload && *autoload == Json(false)) return;

    const Texts places = manifest_files(root, kind_).value_or(Texts{join_path(root, folder_name_)});
    Files files = find_resource_files(kind_, places, cancel_);
    const auto source = parse_package_source(package.source);
    const bool local = source && std::holds_alternative<LocalPackage>(source->package);
    if (!filters && files.empty() && local && kind_ == ResourceKind::extensions && is_folder(root))
      files = {{root, absolute_normalized_path(root)}};  // the folder itself is the extension
    const ResourceFilter filter(filters.value_or(Texts()));
    for (ResourceFile& file : files) {
      const bool enabled = !filters || filter.enables(file.path, root);
      result_.found.push_back({std::move(file), package.source, package.scope, root, root, enabled});
    }
  }

  void add_listed(const Listed& list) {
    const auto [locations, filters] = split_resource_list(list.entries, list.base);
    const ResourceFilter filter(filters);
    for (ResourceFile& file : find_resource_files(kind_, locations, cancel_)) {
      const bool enabled = filter.enables(file.path, list.base);
      result_.found.push_back({std::move(file), "local", list.scope, std::nullopt, list.base, enabled});
    }
  }

  void add_found(Files files, const std::string& base, const Listed& list) {
    const ResourceFilter filter(list.entries);
    std::ranges::sort(files, comes_first);
    for (ResourceFile& file : files) {
      const bool enabled = filter.enables_unlisted(file.path, base);
      result_.found.push_back({std::move(file), "auto", list.scope, std::nullopt, base, enabled});
    }
  }

  void add_folder(const std::string& folder, const Listed& list) {
    add_found(find_resource_files(kind_, {folder}, cancel_), list.base, list);
  }

  /// The folder `.agents` belongs to no single program.
  void add_shared_skills(const std::string& agents_folder, const Listed& list) {
    add_found(find_skill_files(join_path(agents_folder, "skills"), PlainSkills::below_top, cancel_),
              agents_folder, list);
  }

  /// Those of the project's folder and of all above it up to the repository's, the nearest first.
  void add_shared_skills_of_project(const Listed& of_project) {
    const std::string of_home = join_path(home_dir().value_or(""), ".agents/skills");
    const std::string place = absolute_normalized_path(project_);
    Texts folders = folders_upwards(place);
    const auto repository =
        std::ranges::find_if(folders, [](const auto& folder) { return exists(join_path(folder, ".git")); });
    if (repository != folders.end()) folders.erase(repository + 1, folders.end());
    const RemoteDisks disks;
    const bool home_answers = disks.answer(of_home, cancel_);
    for (const std::string& folder : folders) {
      const std::string skills = join_path(folder, ".agents/skills");
      if (disks.answer(skills, cancel_) && !is_of_stranger(folder, ".agents/skills", place) &&
          !(home_answers && same_path(skills, of_home)))
        add_shared_skills(join_path(folder, ".agents"), of_project);
    }
  }

  static int precedence(const Resource& resource) {
    if (resource.package_root) return 4;
    return (resource.scope == ResourceScope::project ? 0 : 2) + (resource.source == "local" ? 0 : 1);
  }

  void remove_repeated() {
    std::set<std::string> places;
    std::erase_if(result_.found,
                  [&](const Resource& resource) { return !places.insert(resource.file.place).second; });
  }

  const AgentPaths& paths_;
  const std::string& project_;
  const ResourceKind kind_;
  const CancelToken& cancel_;
  const std::string folder_name_;
  Resources result_;
};

}  // namespace

Resources find_resources(const AgentPaths& paths, const std::string& project, ResourceKind kind,
                         const CancelToken& cancel) {
  return Finder(paths, project, kind, cancel).find();
}

}  // namespace corvid
