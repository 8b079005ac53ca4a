#include "core/git/run.h"

#include "base/task.h"
#include "base/text.h"
#include "core/git/project_filters.h"
#include "os/folder_tree.h"
#include "os/path.h"
#include "os/process.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

// They would make git act on another repository than the folder's.
constexpr const char* misleading_variables[] = {
    "GIT_ALTERNATE_OBJECT_DIRECTORIES",
    "GIT_COMMON_DIR",
    "GIT_CONFIG",
    "GIT_DIR",
    "GIT_GRAFT_FILE",
    "GIT_INDEX_FILE",
    "GIT_NAMESPACE",
    "GIT_NO_REPLACE_OBJECTS",
    "GIT_OBJECT_DIRECTORY",
    "GIT_PREFIX",
    "GIT_REPLACE_REF_BASE",
    "GIT_SHALLOW_FILE",
    "GIT_WORK_TREE",
};

// Whatever a person has set for reading git's output themselves.
constexpr const char* usual_settings[] = {
    "core.quotePath=false",
    "log.showSignature=false",
    "log.showRoot=true",
    "diff.noprefix=false",
    "diff.srcPrefix=a/",
    "diff.dstPrefix=b/",
    "diff.mnemonicPrefix=false",
    "diff.orderFile=/dev/null",  // git fails without that file, and reads whatever it may be
    "diff.renames=true",
    "diff.submodule=short",
    "diff.suppressBlankEmpty=false",
    "i18n.logOutputEncoding=UTF-8",
    // Any program can be named here.
    "core.fsmonitor=false",
};
// Looking writes nothing, and so nobody's hooks run.
constexpr const char* settings_for_looking[] = {"core.hooksPath=/dev/null", "diff.autoRefreshIndex=false"};
// These never compare files with what is stored, for which git passes them through filters.
constexpr std::string_view commands_without_filters[] = {
    "cat-file", "check-ref-format", "for-each-ref", "log", "ls-files", "rev-parse",
    "show",     "symbolic-ref",     "worktree",
};
// In a repository of 50,000 files, git is a quarter faster with large pieces of memory from one place.
constexpr const char* memory_in_large_pieces =
    "glibc.malloc.hugetlb=1:glibc.malloc.top_pad=16777216:glibc.malloc.arena_max=1";
// How many megabytes git gets for a question, and how long its answer may be. It reads some files of a
// repository to their end, and one may be a link to /dev/zero. Those with little are asked about each
// submodule, many side by side. All do for a million files.
struct Room {
  std::string_view command;
  uint64_t memory;
  uint64_t answer;
};
constexpr Room rooms_for_looking[] = {
    {"config", 40, 8},   {"rev-parse", 40, 1},  {"symbolic-ref", 40, 1},
    {"worktree", 40, 8}, {"ls-files", 256, 64},
};
constexpr Room most_room{"", 1024, 64};
constexpr size_t longest_complaint = 64 << 10;

Result<ProcessOutput> run(const std::string& folder, std::vector<std::string> settings,
                          ProcessCommand command, const std::vector<std::string>& arguments,
                          const ProcessLimits& limits, const CancelToken& cancel) {
  settings.insert(settings.end(), std::begin(usual_settings), std::end(usual_settings));
  command.program = "git";
  command.arguments = {"-C", folder};
  for (std::string& setting : settings) {
    command.arguments.emplace_back("-c");
    command.arguments.push_back(std::move(setting));
  }
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  auto result = TRY(run_process(command, limits, cancel));
  if (result.exit_code == 0 || result.truncated) return result;
  const std::string errors = to_utf8(result.errors);
  const std::string_view reason = trim(errors);
  return fail("{}", reason.empty() ? "git command failed" : reason);
}

// A pipe that has the name of one of git's files, in the folder's repository.
std::optional<std::string> find_pipe_for_git(const std::string& folder, const CancelToken& cancel) {
  const auto above = folders_upwards(folder);
  const auto top =
      std::ranges::find_if(above, [](const std::string& place) { return exists(join_path(place, ".git")); });
  const auto tree = FolderTree::open(top == above.end() ? folder : *top);
  std::vector<std::string> pending;
  if (tree) pending.push_back("");
  while (!pending.empty() && !cancel.cancelled()) {
    const std::string place = std::move(pending.back());
    pending.pop_back();
    for (const FolderEntry& entry : tree->list(place).value_or(std::vector<FolderEntry>())) {
      std::string inner = place.empty() ? entry.name : place + '/' + entry.name;
      // The watcher that git may have started leaves a socket, on which nobody waits.
      if (entry.kind == FileKind::other && (entry.name.starts_with(".git") || inner.starts_with(".git/")) &&
          !entry.name.ends_with(".ipc"))
        return inner;
      if (entry.kind == FileKind::folder) pending.push_back(std::move(inner));
    }
  }
  return std::nullopt;
}

/// Options may stand before it, and these have a value of their own.
std::string_view command_of(const std::vector<std::string>& arguments) {
  for (size_t at = 0; at < arguments.size(); ++at) {
    if (!arguments[at].starts_with('-')) return arguments[at];
    if (arguments[at] == "-c" || arguments[at] == "-C") ++at;
  }
  return "";
}

Result<ProcessOutput> ask(const std::string& folder, const std::vector<std::string>& arguments,
                          const Environment& environment, size_t limit, const CancelToken& cancel) {
  const auto known = std::ranges::find(rooms_for_looking, command_of(arguments), &Room::command);
  const Room& room = known == std::end(rooms_for_looking) ? most_room : *known;
  return run(folder, {std::begin(settings_for_looking), std::end(settings_for_looking)},
             {.environment = environment, .memory = room.memory << 20}, arguments,
             {.timeout = 12s, .output = std::min(limit, room.answer << 20), .errors = longest_complaint},
             cancel);
}

Result<Environment> find_environment(const std::string& folder, bool compares_files,
                                     const CancelToken& cancel) {
  Environment environment = git_environment();
  // What a repository lacks would be fetched with any program that it names for that.
  environment["GIT_NO_LAZY_FETCH"] = "1";
  environment.emplace("GLIBC_TUNABLES", memory_in_large_pieces);
  if (!compares_files) return environment;
  TRY(switch_off_project_filters(
      environment, folder, [&](const auto& place, const auto& question) -> Result<std::string> {
        auto answer = TRY(ask(place, question, environment, SIZE_MAX, cancel));
        if (answer.truncated) return fail(ErrorKind::too_large, "git {} has no end", command_of(question));
        return std::move(answer.output);
      }));
  return environment;
}

// Git would wait for whoever writes into a pipe among its files. We look for one only when it takes long.
template <class Look>
auto watch_for_pipes(const std::string& folder, const CancelToken& cancel, const Look& look)
    -> decltype(look(cancel)) {
  std::optional<std::string> pipe;
  const CancelToken over = cancel.child();
  TaskGroup watch(over);
  // Without a thread for it, git's time limit has to do.
  (void)watch.start("git", [&] {
    if (!watch.token().sleep_for(500ms)) return;
    pipe = find_pipe_for_git(folder, watch.token());
    if (pipe) over.cancel();
  });
  auto result = look(over);
  watch.cancel();
  watch.wait();
  if (pipe) return fail("{} is a pipe, which git can't read", to_utf8(*pipe));
  return result;
}

Result<ProcessOutput> look(const std::string& folder, const std::vector<std::string>& arguments, size_t limit,
                           const CancelToken& cancel, const Environment* harmless = nullptr) {
  return watch_for_pipes(folder, cancel, [&](const CancelToken& over) -> Result<ProcessOutput> {
    if (harmless) return ask(folder, arguments, *harmless, limit, over);
    const bool compares_files = std::ranges::count(commands_without_filters, command_of(arguments)) == 0;
    const Environment environment = TRY(find_environment(folder, compares_files, over));
    return ask(folder, arguments, environment, limit, over);
  });
}

}  // namespace

Environment git_environment() {
  Environment environment = scrub_child_env(current_environment());
  for (const char* name : misleading_variables) environment.erase(name);
  environment["LC_ALL"] = "C";
  environment["GIT_TERMINAL_PROMPT"] = "0";
  // A status that is killed while it refreshes the index would leave the index locked.
  environment["GIT_OPTIONAL_LOCKS"] = "0";
  // A file called "[id].tsx" is no pattern.
  environment["GIT_LITERAL_PATHSPECS"] = "1";
  return environment;
}

Result<std::string> run_git(const std::string& folder, const std::vector<std::string>& arguments,
                            const CancelToken& cancel) {
  auto output = TRY(run_git_capped(folder, arguments, SIZE_MAX, cancel));
  if (output.truncated) return fail(ErrorKind::too_large, "git {} has no end", command_of(arguments));
  return std::move(output.text);
}

Result<Environment> harmless_git_environment(const std::string& folder, const CancelToken& cancel) {
  return watch_for_pipes(folder, cancel, [&](const CancelToken& over) {
    return find_environment(folder, /*compares_files=*/true, over);
  });
}

Result<CappedGitOutput> run_git_capped(const std::string& folder, const std::vector<std::string>& arguments,
                                       size_t limit, const CancelToken& cancel, const Environment* harmless) {
  auto result = TRY(look(folder, arguments, limit, cancel, harmless));
  const bool is_text = is_utf8(result.output);
  return CappedGitOutput{is_text ? std::move(result.output) : to_utf8(result.output), result.truncated};
}

Result<std::string> run_git_for_bytes(const std::string& folder, const std::vector<std::string>& arguments,
                                      size_t limit, const CancelToken& cancel) {
  auto result = TRY(look(folder, arguments, limit, cancel));
  if (result.truncated) return fail(ErrorKind::too_large, "more than {} bytes", limit);
  return std::move(result.output);
}

Result<> change_with_git(const std::string& folder, const std::vector<std::string>& arguments,
                         const CancelToken& cancel, std::chrono::minutes limit) {
  TRY(run(folder, {}, {.environment = git_environment()}, arguments,
          {.timeout = limit, .errors = longest_complaint, .grace = 5s}, cancel));
  return {};
}

std::vector<std::string> split_nul_records(const CappedGitOutput& output) {
  std::string_view text = output.text;
  // Nothing, when there is no separator at all.
  if (output.truncated) text = text.substr(0, text.rfind('\0') + 1);
  std::vector<std::string> records;
  for (const std::string_view record : split(text, '\0'))
    if (!record.empty()) records.emplace_back(record);
  return records;
}

std::optional<std::string> ask_git(const std::string& folder, const std::vector<std::string>& arguments,
                                   const CancelToken& cancel) {
  const auto output = run_git(folder, arguments, cancel);
  const std::string_view text = output ? trim(*output) : std::string_view();
  return text.empty() ? std::nullopt : std::optional(std::string(text));
}

}  // namespace corvid
