/*
 * Decides which tools a request offers at once and which the service loads later, and writes them
 * as JSON. plan_tools sorts the tools into these two groups by looking at the conversation, and
 * write_tools turns that plan into the array of tools. A plan holds pointers and views, not
 * copies, so the tools it was made from must outlive it.
 */
#include "ai/providers/anthropic/tools.h"

#include <map>

#include "ai/providers/history.h"
#include "ai/providers/tool_schema.h"
#include "ai/strict_schema.h"

namespace corvid::anthropic {
namespace {

// Names of tools that results brought in before any reply called them.
std::set<std::string_view> find_added_tools(const std::vector<SharedMessage>& messages) {
  // The messages are walked in order, so a tool called before a result names it isn't added, while
  // one called only afterwards is. Calls in failed replies don't count. The names are views into
  // the messages.
  std::set<std::string_view> called, added;
  for (const SharedMessage& message : messages) {
    if (const auto* reply = std::get_if<AssistantMessage>(&*message); reply && !reply_failed(*reply))
      for (const Content& block : reply->content)
        if (const auto* call = std::get_if<ToolCall>(&block)) called.insert(call->name);
    if (const auto* result = std::get_if<ToolResultMessage>(&*message))
      for (const std::string& name : result->added_tool_names)
        if (!called.contains(name)) added.insert(name);
  }
  return added;
}

// What the service reads of a schema; `strict` has precedence where it is given.
Json input_schema(const Json& original, std::optional<Json> strict) {
  // `parameters` may refer to either of these, so both must live as long as it is used.
  Json renewed, flat;
  const Json& parameters = without_alternatives(in_newest_words(original, renewed), flat);
  JsonObject schema;
  if (strict) schema = std::move(strict->get_object());
  // emplace leaves a key alone that is already there, which is how `strict` wins. A null `missing`
  // means that an absent key stays absent. Without `strict`, just the five keys below get through.
  const auto add = [&](std::string_view key, const Json& missing) {
    const Json* value = find_member(parameters, key);
    if (value || !missing.is_null()) schema.emplace(key, value ? *value : missing);
  };
  schema.emplace("type", "object");
  add("properties", JsonObject());
  add("required", JsonArray());
  add("definitions", nullptr);
  add("$defs", nullptr);
  return schema;
}

}  // namespace

// The views point into the tools' own names.
std::set<std::string_view> ToolPlan::deferred_names() const {
  std::set<std::string_view> names;
  for (const Tool* tool : deferred) names.insert(tool->name);
  return names;
}

ToolPlan plan_tools(const Model& model, const std::vector<SharedMessage>& messages,
                    const std::vector<Tool>& tools) {
  // The map sorts by name, so the order in which tools are registered doesn't change the request.
  // Of two tools with the same name, the later one is kept.
  std::map<std::string_view, const Tool*> by_name;
  for (const Tool& tool : tools) by_name[tool.name] = &tool;
  std::set<std::string_view> added;
  // Without support for references nothing could bring a deferred tool in, so all are loaded from
  // the start.
  if (compat_of<AnthropicMessagesCompat>(model).supports_tool_references.value_or(true))
    added = find_added_tools(messages);
  ToolPlan plan;
  // Goes over the tools and not the added names, so a name without a tool has no effect.
  for (const auto& [name, tool] : by_name)
    (added.contains(name) ? plan.deferred : plan.loaded).push_back(tool);
  // The service wants one at least to be there from the start.
  if (plan.loaded.empty()) std::swap(plan.loaded, plan.deferred);
  return plan;
}

void write_tools(JsonWriter& json, const Model& model, const ToolPlan& plan, const Json& cache_control) {
  const auto& compat = compat_of<AnthropicMessagesCompat>(model);
  const bool eager = compat.supports_eager_tool_input_streaming.value_or(true);
  const bool strict = compat.supports_strict_tools.value_or(false);
  const bool cached = compat.supports_cache_control_on_tools.value_or(true) && !cache_control.is_null();
  const auto write = [&](const Tool& tool, bool deferred, bool last) {
    // A tool may have no strict form even where the model supports it. It then goes without
    // "strict" and with its ordinary schema.
    auto strict_schema = strict ? strict_parameters(tool) : std::nullopt;
    json.object([&] {
      json.member("name", tool.name);
      json.member("description", tool.description);
      if (eager) json.member("eager_input_streaming", true);
      if (strict_schema) json.member("strict", true);
      json.member("input_schema", input_schema(tool.parameters, std::move(strict_schema)));
      if (deferred) json.member("defer_loading", true);
      if (last && cached) json.member("cache_control", cache_control);
    });
  };
  json.array([&] {
    // The cache mark goes on the last loaded tool, found by comparing pointers. Deferred tools
    // come after it and get none, so the marked part stays the same when they change.
    for (const Tool* tool : plan.loaded) write(*tool, /*deferred=*/false, tool == plan.loaded.back());
    for (const Tool* tool : plan.deferred) write(*tool, /*deferred=*/true, /*last=*/false);
  });
}

}  // namespace corvid::anthropic
