#include "core/git/project_filters.h"

#include <map>
#include <set>

#include "base/parallel.h"
#include "base/text.h"

namespace corvid {
namespace {

// As Git LFS writes them, also into a project's settings when it is asked to.
constexpr std::pair<std::string_view, std::string_view> lfs_filters[] = {
    {"filter.lfs.clean", "git-lfs clean -- %f"},
    {"filter.lfs.smudge", "git-lfs smudge -- %f"},
    {"filter.lfs.process", "git-lfs filter-process"},
};

/// The settings that name programs for files.
struct Filters {
  std::set<std::string> of_projects;
  std::map<std::string, std::string> own;  // the person's, with their values
};

bool is_lfs_extension(std::string_view name) {
  return equals_ignoring_ascii_case(name.substr(0, 14), "lfs.extension.");
}

bool names_program(std::string_view name) {
  return (name.starts_with("filter.") || is_lfs_extension(name)) &&
         (name.ends_with(".clean") || name.ends_with(".smudge") || name.ends_with(".process"));
}

/// Takes git's list of all settings: "local", "filter.x.clean\nprogram".
Filters read_filters(std::string_view settings) {
  Filters filters;
  // A project's settings may be long, and a list of their parts would be longer.
  const auto next_part = [&] {
    const std::string_view part = settings.substr(0, settings.find('\0'));
    settings.remove_prefix(std::min(part.size() + 1, settings.size()));
    return part;
  };
  while (!settings.empty()) {
    const std::string_view scope = next_part(), setting = next_part();
    const size_t end = std::min(setting.find('\n'), setting.size());
    const std::string name(setting.substr(0, end));
    if (!names_program(name)) continue;
    if (scope == "system" || scope == "global" || scope == "command")
      filters.own[name] = setting.substr(std::min(end + 1, setting.size()));
    else
      filters.of_projects.insert(name);
  }
  return filters;
}

struct Repository {
  Filters filters;
  std::vector<std::string> submodules;
};

Result<Repository> read_repository(const std::string& folder, const GitQuestion& ask, size_t threads) {
  Result<Filters> filters;
  Result<std::vector<std::string>> submodules;
  std::atomic<bool> failed = false;
  for_each_in_parallel(
      2,
      [&](size_t part) {
        if (part == 0)
          failed = !(submodules = find_submodules(folder, ask));
        else if (failed)
          return;
        else if (const auto settings = ask(folder, {"config", "--list", "--show-scope", "-z"}))
          filters = read_filters(*settings);
        else
          filters = std::unexpected(settings.error());
      },
      threads);
  Repository repository;
  repository.submodules = TRY(std::move(submodules));
  repository.filters = TRY(std::move(filters));
  return repository;
}

Result<Filters> find_filters(const std::string& folder, const GitQuestion& ask) {
  // Git takes a submodule's own folder for its repository, and never one above it.
  const GitQuestion ask_submodule = [&](const std::string& place, std::vector<std::string> question) {
    question.insert(question.begin(), "--git-dir=.git");
    return ask(place, question);
  };
  Filters filters;
  std::vector<Result<Repository>> repositories{read_repository(folder, ask, /*threads=*/2)};
  std::set<std::string> known;
  while (!repositories.empty()) {
    std::vector<std::string> submodules;
    for (auto& answer : repositories) {
      Repository repository = TRY(std::move(answer));
      filters.of_projects.merge(repository.filters.of_projects);
      for (auto& [name, value] : repository.filters.own) filters.own[name] = std::move(value);
      for (const std::string& place : repository.submodules)
        if (known.insert(place).second) submodules.push_back(place);
    }
    repositories.assign(submodules.size(), {});
    std::atomic<bool> failed = false;  // one is enough, and the others may take long
    for_each_in_parallel(submodules.size(), [&](size_t i) {
      if (failed) return;
      repositories[i] = read_repository(submodules[i], ask_submodule, /*threads=*/1);
      if (!repositories[i]) failed = true;
    });
  }
  return filters;
}

/// What stands in for a project's own program.
std::string_view harmless_value(std::string_view name) {
  if (is_lfs_extension(name)) return "cat";
  const auto lfs = std::ranges::find(lfs_filters, name, [](const auto& row) { return row.first; });
  return lfs == std::end(lfs_filters) ? "" : lfs->second;
}

}  // namespace

Result<> switch_off_project_filters(Environment& environment, const std::string& folder,
                                    const GitQuestion& ask) {
  const Filters filters = TRY(find_filters(folder, ask));
  std::map<std::string, std::string> settings;
  for (const std::string& name : filters.of_projects) {
    const auto own = filters.own.find(name);
    settings[name] = own == filters.own.end() ? harmless_value(name) : own->second;
    // Git would fail without the filter.
    if (!is_lfs_extension(name)) settings[name.substr(0, name.rfind('.')) + ".required"] = "false";
  }
  // Behind those that the person may have set in this way. An argument couldn't hold a name with a "=".
  uint64_t count = parse_unsigned(environment["GIT_CONFIG_COUNT"]).value_or(0);
  for (const auto& [name, value] : settings) {
    environment[fmt::format("GIT_CONFIG_KEY_{}", count)] = name;
    environment[fmt::format("GIT_CONFIG_VALUE_{}", count++)] = value;
  }
  environment["GIT_CONFIG_COUNT"] = std::to_string(count);
  return {};
}

}  // namespace corvid
