#include "tools/builtin_tool.h"

#include "os/path.h"
#include "os/remote_disks.h"
#include "tools/path.h"

namespace corvid {
namespace {

constexpr const BuiltinTool* all_tools[] = {&read_tool, &bash_tool, &edit_tool, &write_tool,
                                            &grep_tool, &find_tool, &ls_tool};

Tool define(const BuiltinTool& tool, const ExecutionToolContext& context) {
  Tool definition{
      .name = std::string(tool.name),
      .description = std::string(tool.description),
      .parameters = tool.parameters(),
      .constrained_sampling = std::nullopt,
  };
  if (tool.constrained) definition.constrained_sampling = JsonSchemaSampling{ConstrainedStrictness::prefer};
  if (tool.adapt) tool.adapt(definition, context);
  return definition;
}

class TableTool final : public AgentTool {
 public:
  TableTool(const BuiltinTool& tool, const ExecutionToolContext& context)
      : tool_(tool), context_(context), definition_(define(tool, context)) {}

  const Tool& definition() const override { return definition_; }
  Result<Json, AgentLoopError> prepare_arguments(Json arguments) const override {
    return tool_.prepare ? tool_.prepare(std::move(arguments)) : std::move(arguments);
  }
  ToolReach reach(const Json& arguments) const override {
    if (tool_.reach != ToolReach::Kind::changes_file) return {tool_.reach};
    const std::string text = normalize_tool_path_text(string_member(arguments, "path").value_or(""));
    const std::string path = context_.env->resolve_path(text, CancelToken::none()).value_or(text);
    // One file may have several names. A disk that is silent can't tell.
    return {tool_.reach, expect_disk_to_answer(path) ? absolute_normalized_path(path) : path};
  }
  AgentToolOutcome execute(const std::string&, const Json& arguments, const CancelToken& cancel,
                           const ToolUpdateSink& on_update) const override {
    return tool_.run(context_, arguments, cancel, on_update);
  }

 private:
  const BuiltinTool& tool_;
  const ExecutionToolContext context_;
  const Tool definition_;
};

}  // namespace

std::span<const BuiltinTool* const> builtin_tools() {
  return all_tools;
}

const BuiltinTool* builtin_tool_by_name(std::string_view name) {
  const auto tool = std::ranges::find(all_tools, name, &BuiltinTool::name);
  return tool == std::end(all_tools) ? nullptr : *tool;
}

SharedTool new_builtin_tool(const BuiltinTool& tool, const ExecutionToolContext& context) {
  return std::make_shared<TableTool>(tool, context);
}

std::vector<SharedTool> new_builtin_tools(const ExecutionToolContext& context) {
  std::vector<SharedTool> tools;
  for (const BuiltinTool* tool : all_tools) tools.push_back(new_builtin_tool(*tool, context));
  return tools;
}

AgentToolResult text_result(std::string_view text, SharedJson details) {
  AgentToolResult result;
  result.content.push_back(TextContent{.text = text, .text_signature = std::nullopt});
  result.details = std::move(details);
  return result;
}

std::unexpected<AgentLoopError> tool_failure(std::string message) {
  return std::unexpected(AgentLoopError{AgentLoopErrorKind::tool, std::move(message)});
}

std::unexpected<AgentLoopError> invalid_arguments(std::string message) {
  return std::unexpected(AgentLoopError{AgentLoopErrorKind::validation, std::move(message)});
}

}  // namespace corvid
