// Tools as the Anthropic Messages API wants them described.
#pragma once

#include <set>
#include <string_view>
#include <vector>

#include "ai/message.h"
#include "ai/model.h"
#include "ai/providers/json_writer.h"
#include "ai/tool.h"

namespace corvid::anthropic {

/// The tools by name, which keeps the service's cache valid. Those that a result brought into the
/// conversation are deferred: the model sees them from there on.
struct ToolPlan {
  std::vector<const Tool*> loaded;
  std::vector<const Tool*> deferred;
  std::set<std::string_view> deferred_names() const;
};
ToolPlan plan_tools(const Model& model, const std::vector<SharedMessage>& messages,
                    const std::vector<Tool>& tools);

/// Writes the list. `cache_control` goes to the last loaded tool; null: nowhere.
void write_tools(JsonWriter& json, const Model& model, const ToolPlan& plan, const Json& cache_control);

}  // namespace corvid::anthropic
