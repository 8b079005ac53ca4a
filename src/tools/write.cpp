// The tool that makes a file or replaces its whole content.
#include "os/path.h"
#include "tools/builtin_tool.h"
#include "tools/file_mutation_queue.h"
#include "tools/path.h"

namespace corvid {
namespace {

AgentToolOutcome run_write(const ExecutionToolContext& context, const Json& arguments,
                           const CancelToken& cancel, const ToolUpdateSink&) {
  const WriteInput input = TRY(decode_tool_input<WriteInput>("write", arguments));
  const std::string path = TRY(context.env->resolve_path(normalize_tool_path_text(input.path), cancel));
  const FileTurn turn = TRY(take_file_turn(path, cancel));
  // Somebody may have removed it meanwhile: made anew, it would lack all that was there.
  if (const std::string& folder = context.env->base_dir(); path_is_within(path, folder) && !is_folder(folder))
    return std::unexpected(FsError{"working directory does not exist", folder, ErrorKind::not_found});
  TRY(context.env->write_file(path, input.content, cancel));
  return text_result("Successfully wrote to " + input.path);
}

constexpr std::string_view guidelines[] = {"Use write only for new files or complete rewrites."};

}  // namespace

const BuiltinTool write_tool{
    .name = "write",
    .description =
        "Write content to a file. Creates the file if it doesn't exist, overwrites if it does. Automatically "
        "creates parent directories.",
    .parameters = tool_input_schema<WriteInput>,
    .reach = ToolReach::Kind::changes_file,
    .constrained = true,
    .summary = "Create or overwrite files",
    .guidelines = guidelines,
    .run = run_write,
};

}  // namespace corvid
