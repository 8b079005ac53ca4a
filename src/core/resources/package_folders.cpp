#include "core/resources/package_folders.h"

#include "base/text.h"
#include "base/turns.h"
#include "core/git/clone.h"
#include "core/git/run.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/staging_folder.h"

namespace corvid {
namespace {

constexpr std::string_view new_manifest =
    "{\n"
    "  \"name\": \"nimbo-extensions\",\n"
    "  \"private\": true\n"
    "}\n";

Result<std::string> run(const std::string& program, const std::string& folder,
                        const std::vector<std::string>& arguments, const CancelToken& cancel) {
  ProcessCommand command{
      .program = program, .arguments = arguments, .directory = folder, .environment = git_environment()};
  // What was published a moment ago counts, and news of npm itself belongs in no message.
  (*command.environment)["npm_config_prefer_online"] = "true";
  (*command.environment)["npm_config_update_notifier"] = "false";
  const ProcessOutput result = TRY(run_process(command, {}, cancel));
  if (result.exit_code != 0) return fail("{}", trim(to_utf8(result.errors)));
  return std::string(trim(to_utf8(result.output)));
}

/// All who change one folder, one after the other.
Turns& turns() {
  static Turns turns;
  return turns;
}

}  // namespace

Result<std::string> run_npm(const std::string& folder, const std::vector<std::string>& arguments,
                            const CancelToken& cancel) {
  return run("npm", folder, arguments, cancel);
}

Result<> change_npm_folder(const std::string& folder, const std::vector<std::string>& arguments,
                           const CancelToken& cancel) {
  const std::string place = absolute_normalized_path(folder);
  const auto turn = turns().take(place, cancel);
  if (!turn) return fail_cancelled();
  const StagingFolder staging = TRY(StagingFolder::make(parent_path(place)));
  const std::string ready = staging / "npm";
  if (exists(place)) TRY(run("cp", staging.path(), {"-a", "--reflink=auto", "--", place, ready}, cancel));
  if (const std::string manifest = join_path(ready, "package.json"); !exists(manifest))
    TRY(write_file(manifest, new_manifest));
  TRY(run_npm(ready, arguments, cancel));
  return change_places(ready, place);
}

Result<> install_git_package(const GitPackage& package, const std::string& folder,
                             const CancelToken& cancel) {
  const auto turn = turns().take(folder, cancel);
  if (!turn) return fail_cancelled();
  const StagingFolder staging = TRY(StagingFolder::make(parent_path(folder)));
  const std::string ready = staging / "package";
  TRY(clone_repository(
      {.address = package.url, .revision = package.revision, .limit = std::chrono::minutes(60)}, ready,
      cancel));
  // What it lacks then shows when it is used.
  if (exists(join_path(ready, "package.json")))
    (void)run_npm(ready, {"install", "--omit=dev", "--no-audit", "--no-fund"}, cancel);
  if (cancel.cancelled()) return fail_cancelled();
  return change_places(ready, folder);
}

}  // namespace corvid
