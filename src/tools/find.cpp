// The tool that finds files and folders by a pattern for their paths.
#include "base/glob.h"
#include "base/text.h"
#include "tools/builtin_tool.h"
#include "tools/list_answer.h"
#include "tools/path.h"
#include "tools/tree_walk.h"

namespace corvid {
namespace {

// A pattern of several names may begin to match in any folder.
std::string glob_text(std::string_view written) {
  const std::string pattern(drop_dot_folder(written));
  const bool anywhere =
      pattern.find('/') == std::string::npos || pattern.starts_with('/') || pattern.starts_with("**/");
  return anywhere ? pattern : "**/" + pattern;
}

AgentToolResult list_found(const FolderTree& tree, const Glob& glob, uint32_t limit,
                           const CancelToken& cancel) {
  // The kind is ignored, so folders that match are found too; they get a slash behind their path
  // below.
  const auto wants = [&](const std::string& path, FileKind) { return glob.matches(to_utf8(path)); };
  TreeWalk walk(tree, NameOrder::ignoring_case, wants, cancel);
  ListAnswer answer;
  uint32_t count = 0;
  while (const auto folder = walk.next()) {
    for (const auto& found : folder->found) {
      answer.add(to_utf8(found.path) + (found.kind == FileKind::folder ? "/" : ""));
      if (++count < limit) continue;
      // Reaching the limit is worth a notice only if something is left behind it. With a limit of
      // 2, two finds in all end here and the plain result follows; with a third, the model is told
      // to use limit=4.
      if (found.last && folder->last) break;
      return answer.result(fmt::format("{} results limit reached. Use limit={} for more, or refine pattern",
                                       limit, uint64_t{limit} * 2),
                           {.result_limit_reached = limit});
    }
  }
  return answer.empty() ? text_result("No files found matching pattern") : answer.result("", {});
}

AgentToolOutcome run_find(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink&) {
  const FindInput input = TRY(decode_tool_input<FindInput>("find", arguments));
  const HarnessEnv& env = *context.env;
  const std::string path = TRY(resolve_tool_path(env, input.path.value_or("."), cancel));
  // Asked before the tree is opened, so that a missing path gets this message and not the tree's
  // error.
  if (!TRY(env.path_exists(path, cancel))) return tool_failure("Path not found: " + to_utf8(path));
  const auto glob = Glob::compile(glob_text(input.pattern));
  if (!glob) return invalid_arguments("find pattern invalid: " + glob.error().message);

  const auto tree = env.open_tree(path, cancel);
  // A path to a file doesn't fail the call: there is just nothing to find below it.
  if (!tree && tree.error().kind == ErrorKind::not_directory)
    return text_result("No files found matching pattern");
  if (!tree) return std::unexpected(tree.error());
  // A limit of 0 counts as 1, since list_found compares only after it has added an entry.
  AgentToolResult result = list_found(*tree, *glob, std::max(input.limit.value_or(1000), 1u), cancel);
  // A cancelled walk may have ended early, so its list is dropped and not shown as if it were
  // whole.
  if (cancel.cancelled()) return fail_aborted(path);
  return with_silent_places(std::move(result), *tree);
}

}  // namespace

const BuiltinTool find_tool{
    .name = "find",
    .description =
        "Search for files by glob pattern. Returns matching file paths relative to the search directory. "
        "Skips `.git/` directories. Output is truncated to 1000 results or 50KB (whichever is hit first).",
    .parameters = tool_input_schema<FindInput>,
    .reach = ToolReach::Kind::looks_at_files,
    .summary = "Find files by glob pattern (respects .gitignore)",
    .run = run_find,
};

}  // namespace corvid
