#include "core/resources/packages.h"

#include <algorithm>

#include "base/text.h"
#include "core/resources/services.h"
#include "core/settings/settings.h"
#include "core/settings/trust.h"
#include "http/url.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

/// Whether a name from outside can become folders below the one that it is put into.
bool stays_inside(std::string_view path) {
  if (path.find_first_of(std::string_view("\\\0", 2)) != std::string_view::npos) return false;
  return std::ranges::none_of(split(path, '/'), [](std::string_view segment) {
    return segment.empty() || segment == "." || segment == "..";
  });
}

/// npm takes other texts for addresses, files or options.
bool is_npm_name(std::string_view name) {
  const size_t slash = name.starts_with('@') ? name.find('/') : std::string_view::npos;
  if (name.starts_with('@') && slash == std::string_view::npos) return false;
  const auto is_part = [](std::string_view part) {
    return !part.empty() && !std::string_view("._-").contains(part[0]) &&
           std::ranges::all_of(part, [](char letter) {
             return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
                    (letter >= '0' && letter <= '9') || std::string_view("._~-").contains(letter);
           });
  };
  for (const char* ending : {".tgz", ".tar", ".tar.gz"})
    if (name.ends_with(ending)) return false;
  if (slash == std::string_view::npos) return is_part(name);
  return is_part(name.substr(1, slash - 1)) && is_part(name.substr(slash + 1));
}

NpmPackage parse_npm(std::string_view text) {
  text = trim(text);
  const size_t name_start = text.starts_with('@') ? text.find('/') : 0;  // "@scope/name@1"
  const size_t at = name_start == std::string_view::npos ? name_start : text.find('@', name_start);
  if (at == std::string_view::npos) return {std::string(text), std::nullopt};
  const std::string_view version = text.substr(at + 1);
  return {std::string(text.substr(0, at)),
          version.empty() ? std::nullopt : std::optional<std::string>(version)};
}

/// Cuts off the branch, tag or commit behind "@".
std::optional<std::string> cut_revision(std::string_view& path) {
  const size_t at = path.find('@');
  if (at == 0 || at == std::string_view::npos || at + 1 == path.size()) return std::nullopt;
  std::string_view revision = path.substr(at + 1);
  while (revision.ends_with('/')) revision.remove_suffix(1);
  path = path.substr(0, at);
  return revision.empty() ? std::nullopt : std::optional<std::string>(revision);
}

std::optional<GitPackage> parse_git_url(const std::string& text) {
  const auto url = http::parse_url(text);
  if (!url) return std::nullopt;
  std::string_view path = url->path;
  while (skip_prefix(path, "/")) {
  }
  auto revision = cut_revision(path);
  const size_t host_start = url->text.find("://") + 3;
  std::string address = url->text.substr(0, url->text.find_first_of("/?#", host_start));
  address += '/' + std::string(path);
  if (!url->query.empty()) address += '?' + url->query;
  if (!url->fragment.empty()) address += '#' + url->fragment;
  while (address.ends_with('/')) address.pop_back();
  return GitPackage{address, url->host, std::string(path), std::move(revision)};
}

std::optional<GitPackage> parse_git_address(std::string_view text) {
  const bool marked = !text.starts_with("git://") && skip_prefix(text, "git:");
  text = trim(text);
  skip_prefix(text, "git+");
  const std::string whole =
      skip_prefix(text, "github:") ? git_host_address() + '/' + std::string(text) : std::string(text);
  for (const char* scheme : {"https://", "http://", "ssh://", "git://"})
    if (whole.starts_with(scheme)) return parse_git_url(whole);

  const bool short_ssh = skip_prefix(text, "git@");  // git@host:owner/repo
  if (!short_ssh && !marked) return std::nullopt;
  const size_t end = text.find(short_ssh ? ':' : '/');
  if (end == std::string_view::npos) return std::nullopt;
  const std::string host(text.substr(0, end));
  text.remove_prefix(end + 1);
  auto revision = cut_revision(text);
  const std::string path(text);
  if (short_ssh) return GitPackage{fmt::format("git@{}:{}", host, path), host, path, std::move(revision)};
  if (!host.contains('.') && host != "localhost") return std::nullopt;
  return GitPackage{fmt::format("https://{}/{}", host, path), host, path, std::move(revision)};
}

std::optional<GitPackage> parse_git(std::string_view text) {
  auto package = parse_git_address(text);
  if (!package) return std::nullopt;
  std::string_view path = package->path;
  while (skip_prefix(path, "/")) {
  }
  while (path.ends_with('/')) path.remove_suffix(1);
  if (path.ends_with(".git")) path.remove_suffix(4);
  package->path = std::string(path);
  if (package->host.contains('/') || !stays_inside(package->host)) return std::nullopt;
  if (!package->path.contains('/') || !stays_inside(package->path)) return std::nullopt;
  return package;
}

std::string package_base(const AgentPaths& paths, const std::string& project, ResourceScope scope) {
  return scope == ResourceScope::project ? join_path(project, project_config_dir) : paths.agent_dir;
}

Result<std::string> install_dir(const std::string& base, const PackageSource& source) {
  if (const auto* npm = std::get_if<NpmPackage>(&source.package)) {
    if (!is_npm_name(npm->name))
      return fail(ErrorKind::invalid, "\"{}\" is no name of an npm package", npm->name);
    return join_path(base, "npm/node_modules/" + npm->name);
  }
  if (const auto* git = std::get_if<GitPackage>(&source.package))
    return join_path(base, fmt::format("git/{}/{}", git->host, git->path));
  return join_path(base, std::get<LocalPackage>(source.package).path);
}

std::optional<std::string> copy_of(const std::string& base, const LocalPackage& package) {
  const std::string name = file_name(package.path);
  const std::string copy = join_path(base, "git/local/" + name);
  return stays_inside(name) && exists(copy) ? std::optional(copy) : std::nullopt;
}

std::optional<std::string> find_folder(const std::string& base, std::string_view text,
                                       const RemoteDisks& disks) {
  const auto source = parse_package_source(text);
  if (!source) return std::nullopt;
  const auto folder = install_dir(base, *source);
  if (!folder) return std::nullopt;
  const auto* local = std::get_if<LocalPackage>(&source->package);
  if (!local || !disks.answer(*folder) || exists(*folder)) return *folder;
  return copy_of(base, *local).value_or(*folder);
}

void add_packages(std::vector<ConfiguredPackage>& packages, const JsonObject& settings, ResourceScope scope,
                  const std::string& base) {
  const Json* entries = settings.if_contains("packages");
  if (!entries || !entries->is_array()) return;
  const RemoteDisks disks;
  for (const Json& entry : entries->get_array()) {
    const auto source =
        entry.is_string() ? std::string_view(entry.get_string()) : string_member(entry, "source");
    if (!source) continue;
    auto folder = find_folder(base, *source, disks);
    const bool is_there = folder && disks.answer(*folder) && exists(*folder);
    packages.push_back({.source = std::string(*source),
                        .scope = scope,
                        .entry = entry.is_object() ? entry.get_object() : JsonObject(),
                        .folder = std::move(folder),
                        .is_there = is_there});
  }
}

}  // namespace

Result<PackageSource> parse_package_source(std::string_view text) {
  text = trim(text);
  const std::string whole(text);
  if (text.empty()) return fail(ErrorKind::invalid, "source is required");
  if (skip_prefix(text, "npm:")) return PackageSource{whole, parse_npm(text)};
  if (auto git = parse_git(text)) return PackageSource{whole, *std::move(git)};
  for (const char* prefix : {"git:", "https://", "http://", "ssh://", "git@"})
    if (text.starts_with(prefix)) return fail(ErrorKind::invalid, "invalid git source");
  for (const char* prefix : {"/", "./", "../"})
    if (text.starts_with(prefix)) return PackageSource{whole, LocalPackage{whole}};
  if (text.starts_with("~/")) return PackageSource{whole, LocalPackage{expand_tilde(whole)}};
  return PackageSource{"npm:" + whole, parse_npm(text)};
}

Result<std::string> package_install_dir(const AgentPaths& paths, const std::string& project,
                                        ResourceScope scope, std::string_view source) {
  const PackageSource parsed = TRY(parse_package_source(source));
  return install_dir(package_base(paths, project, scope), parsed);
}

std::optional<std::string> local_package_copy(const AgentPaths& paths, const std::string& project,
                                              ResourceScope scope, const LocalPackage& package) {
  return copy_of(package_base(paths, project, scope), package);
}

std::vector<ConfiguredPackage> load_configured_packages(const AgentPaths& paths, const std::string& project) {
  std::vector<ConfiguredPackage> packages;
  if (load_trust(paths, project).trusted)
    add_packages(packages, load_project_settings(project), ResourceScope::project,
                 package_base(paths, project, ResourceScope::project));
  add_packages(packages, load_global_settings(paths), ResourceScope::user, paths.agent_dir);
  return packages;
}

}  // namespace corvid
