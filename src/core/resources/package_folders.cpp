#include "core/resources/package_folders.h"

#include "base/text.h"
#include "base/turns.h"
#include "core/git/clone.h"
#include "core/git/run.h"
#include "core/settings/json_file.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/search_path.h"
#include "os/staging_folder.h"

namespace corvid {
namespace {

constexpr std::string_view new_manifest =
    "{\n"
    "  \"name\": \"nimbo-extensions\",\n"
    "  \"private\": true\n"
    "}\n";

/// What npm says of a file that the disk didn't take. To npm that is a warning, and the package is installed.
std::optional<std::string_view> find_unwritten_file(std::string_view errors) {
  for (const std::string_view line : split(errors, '\n'))
    for (const char* problem : {"ENOSPC", "EDQUOT", "EIO"})
      if (line.contains(fmt::format("TAR_ENTRY_ERROR {}", problem))) return line;
  return std::nullopt;
}

Result<std::string> run(const std::string& program, const std::string& folder,
                        const std::vector<std::string>& arguments, const CancelToken& cancel) {
  await_search_path(cancel);
  ProcessCommand command{
      .program = program, .arguments = arguments, .directory = folder, .environment = git_environment()};
  // What was published a moment ago counts, and news of npm itself belongs in no message.
  (*command.environment)["npm_config_prefer_online"] = "true";
  (*command.environment)["npm_config_update_notifier"] = "false";
  (*command.environment)["npm_config_loglevel"] = "warn";
  const ProcessOutput result = TRY(run_process(command, {}, cancel));
  if (result.exit_code != 0) return fail("{}", trim(to_utf8(result.errors)));
  if (const auto problem = find_unwritten_file(result.errors)) return fail("{}", to_utf8(*problem));
  return std::string(trim(to_utf8(result.output)));
}

/// What lies in a folder of packages and is written in place: all but the packages themselves. npm and their
/// scripts put new files there. "node_modules/.bin" holds links only.
std::vector<std::string> written_in_place(const std::string& folder) {
  std::vector<std::string> places;
  const auto add = [&](const std::string& below, auto&& is_written) {
    for (const FolderEntry& entry : list_folder(folder + '/' + below).value_or(std::vector<FolderEntry>()))
      if (is_written(entry.name)) places.push_back(below + entry.name);
  };
  add("", [](const std::string& name) { return name != "node_modules"; });
  add("node_modules/", [](const std::string& name) { return name.starts_with('.') && name != ".bin"; });
  return places;
}

/// A folder of packages once more, for npm to work in. Both share the packages' files, which takes neither
/// time nor room.
Result<> copy_npm_folder(const std::string& from, const std::string& to, const CancelToken& cancel) {
  // Not all file systems can share, nor may we always.
  if (!run("cp", from, {"-a", "--link", "--", ".", to}, cancel)) {
    TRY(remove_tree(to));
    TRY(run("cp", from, {"-a", "--reflink=auto", "--", ".", to}, cancel));
    return {};
  }
  std::vector<std::string> copy{"-a", "--reflink=auto", "--remove-destination", "--parents", "--"};
  const std::vector<std::string> written = written_in_place(from);
  if (written.empty()) return {};
  copy.insert(copy.end(), written.begin(), written.end());
  copy.push_back(to);
  TRY(run("cp", from, copy, cancel));
  // Where this folder is newer than npm's list of it, npm reads all packages anew.
  if (exists(join_path(from, "node_modules")))
    TRY(run("touch", from, {"-r", "node_modules", "--", join_path(to, "node_modules")}, cancel));
  return {};
}

/// All who change one folder, one after the other.
Turns& turns() {
  static Turns turns;
  return turns;
}

}  // namespace

Result<std::string> run_npm(const std::string& folder, std::vector<std::string> arguments,
                            const CancelToken& cancel) {
  // A project above may count this folder among its workspaces. npm would then install there, from where the
  // project's own settings say.
  const auto manifest = read_json_object_file(join_path(folder, "package.json"));
  if (!manifest || !find_member(*manifest, "workspaces")) arguments.emplace_back("--no-workspaces");
  return run("npm", folder, arguments, cancel);
}

Result<> change_npm_folder(const std::string& folder, const std::vector<std::string>& arguments,
                           const CancelToken& cancel) {
  const std::string place = absolute_normalized_path(folder);
  const auto turn = turns().take(place, cancel);
  if (!turn) return fail_cancelled();
  StagingFolder staging = TRY(StagingFolder::make(parent_path(place)));
  const std::string ready = staging / "npm";
  if (exists(place)) TRY(copy_npm_folder(place, ready, cancel));
  if (const std::string manifest = join_path(ready, "package.json"); !exists(manifest))
    TRY(write_file(manifest, new_manifest));
  TRY(run_npm(ready, arguments, cancel));
  TRY(change_places(ready, place));
  std::move(staging).remove_later();
  return {};
}

Result<> install_git_package(const GitPackage& package, const std::string& folder,
                             const CancelToken& cancel) {
  const auto turn = turns().take(folder, cancel);
  if (!turn) return fail_cancelled();
  StagingFolder staging = TRY(StagingFolder::make(parent_path(folder)));
  const std::string ready = staging / "package";
  TRY(clone_repository(
      {.address = package.url, .revision = package.revision, .limit = std::chrono::minutes(60)}, ready,
      cancel));
  if (exists(join_path(ready, "package.json"))) {
    const auto completed = run_npm(ready, {"install", "--omit=dev", "--no-audit", "--no-fund"}, cancel);
    // What a new one lacks shows when it is used. One that works isn't given away for it.
    if (!completed && (cancel.cancelled() || exists(folder))) return std::unexpected(completed.error());
  }
  TRY(change_places(ready, folder));
  std::move(staging).remove_later();
  return {};
}

}  // namespace corvid
