// A project folder in which tests call the built-in tools as the agent does.
#pragma once

#include <string>

#include "os/temporary_folder.h"
#include "tools/builtin_tool.h"

namespace corvid {

struct ToolFixture {
  ToolFixture() { add_allowed_root(roots, folder.path()); }

  /// The answer's text, or the error as the model sees it.
  std::string call(const BuiltinTool& tool, const std::string& arguments,
                   const CancelToken& cancel = CancelToken::none()) {
    const auto outcome = run(tool, arguments, cancel);
    return outcome ? join_text_parts(outcome->content, "") : outcome.error().text();
  }
  AgentToolOutcome run(
      const BuiltinTool& tool, const std::string& arguments, const CancelToken& cancel = CancelToken::none(),
      const ToolUpdateSink& on_update = [](const AgentToolResult&) {}) {
    const SharedTool made = new_builtin_tool(tool, context);
    const Json prepared = made->prepare_arguments(parse_json(arguments).value()).value();
    return made->execute("call", prepared, cancel, on_update);
  }

  const TemporaryFolder folder;
  AllowedRoots roots;
  ExecutionToolContext context{.env = std::make_shared<HarnessEnv>(folder.path(), roots)};
};

}  // namespace corvid
