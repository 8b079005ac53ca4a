// The tool that lists one folder.
#include "base/text.h"
#include "tools/builtin_tool.h"
#include "tools/list_answer.h"
#include "tools/path.h"
#include "tools/tree_walk.h"

namespace corvid {
namespace {

// Each TRY hands a failure straight back to the caller, so the steps below see only values. The
// path must exist and be a folder before it is listed.
AgentToolOutcome run_ls(const ExecutionToolContext& context, const Json& arguments, const CancelToken& cancel,
                        const ToolUpdateSink&) {
  const LsInput input = TRY(decode_tool_input<LsInput>("ls", arguments));
  // A limit of 0 counts as 1, so a folder that holds something shows at least one entry.
  const uint32_t limit = std::max(input.limit.value_or(500), 1u);
  const HarnessEnv& env = *context.env;
  const std::string path = TRY(resolve_tool_path(env, input.path.value_or("."), cancel));
  if (!TRY(env.path_exists(path, cancel))) return tool_failure("Path not found: " + to_utf8(path));
  // Only the session's own folder may be a link.
  if (path != TRY(env.resolve_path(".", cancel)) && TRY(env.stat_path(path, cancel)).kind != FileKind::folder)
    return tool_failure("Not a directory: " + to_utf8(path));
  auto entries = TRY(env.list_dir(path, cancel));
  if (entries.empty()) return text_result("(empty directory)");

  // Sorting comes before the cut, so that a limit of 3 keeps the first three names and not just
  // the first three that the folder gave.
  sort_by_name(entries, NameOrder::ignoring_case);
  ListAnswer answer;
  for (const FolderEntry& entry : std::span(entries).first(std::min<size_t>(limit, entries.size())))
    answer.add(to_utf8(entry.name) + (entry.kind == FileKind::folder ? "/" : ""));
  // Exactly as many entries as the limit is no cut: 500 of 500 get no note.
  if (entries.size() <= limit) return answer.result("", {});
  // Doubled in 64 bits, since twice a limit of 3000000000 would wrap around in 32.
  return answer.result(
      fmt::format("{} entries limit reached. Use limit={} for more", limit, uint64_t{limit} * 2),
      {.entry_limit_reached = limit});
}

}  // namespace

const BuiltinTool ls_tool{
    .name = "ls",
    .description =
        "List directory contents. Returns entries sorted alphabetically, with a '/' suffix for directories. "
        "Includes dotfiles. Output is truncated to 500 entries or 50KB (whichever is hit first).",
    .parameters = tool_input_schema<LsInput>,
    .reach = ToolReach::Kind::looks_at_files,
    .summary = "List directory contents",
    .run = run_ls,
};

}  // namespace corvid
