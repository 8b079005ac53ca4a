/*
 * Lets an agent start a sub-agent, fetch its result and steer it while it runs. A static table
 * describes the tools, and a single tool class serves its rows: it builds a definition from its
 * row, and on execution packs the arguments, the calling session and the cancel token into a Call
 * for the row's function. That function checks the arguments, asks Subagents to do the work, and
 * turns the record into a result or an error. The tool source at the end makes these tools for a
 * session, but only while the settings enable them.
 */
#include "core/subagents/tools.h"

#include <cmath>

#include "base/text.h"
#include "core/settings/settings.h"
#include "core/subagents/profiles.h"
#include "tools/builtin_tool.h"

namespace corvid {
namespace {

/// What a call works with.
struct Call {
  // The members are references, so a Call must not outlive the execution that it was made for.
  Subagents& subagents;
  const SessionPlace& session;  // whose agent calls
  const Json& arguments;
  const CancelToken& cancel;

  // Where there is no such text the result is empty, so callers need a single check for a missing
  // and an empty argument.
  std::string text(std::string_view key) const { return text_member(arguments, key).value_or(""); }
  /// How long to wait for a result.
  std::chrono::milliseconds patience() const {
    // Zero, negative numbers and NaN count as the usual 1800 seconds, because none of them is
    // greater than 0. The upper bound keeps the product with 1000 within 64 bits. 2.5 becomes 2500
    // ms, while 0.0001 would round to 0 and is raised to 1 ms.
    constexpr double usual = 1800, most = 1e9;
    const double seconds = number_member(arguments, "wait_timeout").value_or(usual);
    return std::chrono::milliseconds(
        std::max<int64_t>(std::llround((seconds > 0 ? std::min(seconds, most) : usual) * 1000), 1));
  }
  /// How it stands when it is done, or when nobody waits any longer.
  std::optional<SubagentRecord> wait_for(const std::string& id) const {
    auto record = subagents.wait_for(id, patience(), cancel);
    // Whoever stops the caller stops it as well, if only in a moment.
    if (record && cancel.cancelled() && !is_final(record->status)) record->status = SubagentStatus::aborted;
    return record;
  }
};

std::unexpected<AgentLoopError> refuse(std::string message) {
  return std::unexpected(AgentLoopError{.message = std::move(message)});
}

// A failed run becomes an error that carries the formatted text alone; details and remark are
// dropped. Any other status, aborted or still running included, makes an ordinary result.
AgentToolOutcome answer(const SubagentRecord& record, std::string_view remark = {}) {
  const std::string text = format_subagent_result_text(record);
  if (record.status == SubagentStatus::failed) return refuse(text);
  JsonObject details = subagent_details_json(record);
  // The remark goes into the details only, in place of any result there. The text stays as it was
  // formatted.
  if (!remark.empty()) details["result"] = remark;
  return text_result(text, Json(std::move(details)));
}

// In the foreground this blocks until the run is final, the patience is used up or the token
// fires. If the wait yields no record, the one from the start is reported instead.
AgentToolOutcome start_subagent(const Call& call) {
  const std::string task(trim(call.text("prompt")));
  if (task.empty()) return refuse("prompt is required");
  // The model and the background flag are passed on as optionals, so start() can tell an argument
  // that was left out from one that was given. A missing description gets a default, although the
  // schema requires one.
  const auto started =
      call.subagents.start({.parent = call.session,
                            .profile = call.text("subagent_type"),
                            .task = task,
                            .description = text_member(call.arguments, "description").value_or("Subagent"),
                            .model = text_member(call.arguments, "model"),
                            .run_in_background = flag_member(call.arguments, "run_in_background")},
                           call.cancel);
  if (!started) return refuse(started.error().message);
  // The record decides, not the argument, which may have been left out.
  if (started->run_in_background)
    return answer(*started, "Its report arrives on its own when it completes; no need to poll.");
  return answer(call.wait_for(started->session_id).value_or(*started));
}

// Without "wait" it reports how the run stands right now. With it, the answer may still be an
// unfinished record, when the patience ends first.
AgentToolOutcome get_subagent_result(const Call& call) {
  const std::string id = call.text("agent_id");
  if (id.empty()) return refuse("agent_id is required");
  const bool waits = flag_member(call.arguments, "wait").value_or(false);
  const auto record = waits ? call.wait_for(id) : call.subagents.read(id);
  if (!record) return refuse("Subagent not found: " + id);
  // Only a final result counts as collected. A look at a run that still works must not mark it,
  // since its real result is yet to come.
  if (is_final(record->status)) call.subagents.mark_result_collected(id);
  return answer(*record);
}

AgentToolOutcome steer_subagent(const Call& call) {
  // The message is trimmed, so one of blanks alone is refused like an empty one. The id is used
  // exactly as given.
  const std::string id = call.text("agent_id"), message(trim(call.text("message")));
  if (id.empty() || message.empty()) return refuse("agent_id and message are required");
  if (const auto sent = call.subagents.steer(id, message); !sent) return refuse(sent.error().message);
  return text_result(fmt::format("Steering message sent to {}.", id));
}

// One tool: what its definition says, and the function that runs it. The views don't own their
// text, so a row has to be filled from literals or other text that lasts as long as the row.
struct Row {
  std::string_view name;
  std::string_view description;
  struct Parameter {
    std::string_view name, type, description;
  };
  std::vector<Parameter> parameters;
  std::vector<std::string_view> required;
  AgentToolOutcome (*run)(const Call& call);
};

// Built at the first call and kept until the program ends. Tools hold references to single rows,
// which stay valid because the vector is const and never grows.
const std::vector<Row>& rows() {
  static const std::vector<Row> rows{
      {.name = "subagent",
       .description =
           "Delegate a focused task to a subagent. Each subagent runs as a separate inspectable Nimbo "
           "session. Use background mode for independent work and foreground mode when the result is "
           "needed immediately.",
       .parameters = {{"subagent_type", "string", "Configured agent profile name. Default: general-purpose."},
                      {"prompt", "string", "The complete task for the subagent."},
                      {"description", "string", "Short activity label shown in the UI."},
                      {"run_in_background", "boolean",
                       "Return immediately and notify this session when complete."},
                      {"wait_timeout", "number", "Seconds to wait for a foreground subagent. Default: 1800."},
                      {"model", "string", "Optional provider/model override."}},
       .required = {"prompt", "description"},
       .run = start_subagent},
      {.name = "get_subagent_result",
       .description = "Retrieve a subagent session's latest result, such as a report no longer in the "
                      "conversation. A background run's report arrives on its own when it completes.",
       .parameters = {{"agent_id", "string", "Subagent session ID."},
                      {"wait", "boolean", "Wait for completion."},
                      {"wait_timeout", "number", "Seconds to wait. Default: 1800."}},
       .required = {"agent_id"},
       .run = get_subagent_result},
      {.name = "steer_subagent",
       .description = "Send a steering message to a currently running subagent session.",
       .parameters = {{"agent_id", "string", "Subagent session ID."},
                      {"message", "string", "Instruction to inject after the current tool execution."}},
       .required = {"agent_id", "message"},
       .run = steer_subagent},
  };
  return rows;
}

// Turns a row into the tool's definition, with the parameters as a JSON schema of type object. For
// steer_subagent the properties are agent_id and message, each with type and description, and
// "required" lists both names.
Tool define(const Row& row) {
  JsonObject properties;
  for (const auto& [name, type, description] : row.parameters)
    properties[name] = {{"type", type}, {"description", description}};
  return {.name = std::string(row.name),
          .description = std::string(row.description),
          .parameters = Json{{"type", "object"},
                             {"properties", std::move(properties)},
                             {"required", JsonArray(row.required.begin(), row.required.end())}}};
}

// One tool for one session. It has no state that changes: what differs between the tools comes
// from the row.
class SubagentTool final : public AgentTool {
 public:
  SubagentTool(const Row& row, Subagents& subagents, SessionPlace session)
      : row_(row), subagents_(subagents), session_(std::move(session)), definition_(define(row)) {}

  const Tool& definition() const override { return definition_; }
  AgentToolOutcome execute(const std::string&, const Json& arguments, const CancelToken& cancel,
                           const ToolUpdateSink&) const override {
    // The Call is a temporary that lives until the function returns, so its references hold for
    // the whole run. The values must stand in the order of Call's members.
    return row_.run({subagents_, session_, arguments, cancel});
  }

 private:
  const Row& row_;
  Subagents& subagents_;
  const SessionPlace session_;
  // Built once in the constructor, so definition() can hand out a reference that stays good as
  // long as the tool.
  const Tool definition_;
};

// Both notes() and tools() ask for the settings at every call instead of remembering the answer.
// They must go by the same condition, or the notes would name tools that the session doesn't get.
class SubagentTools final : public ToolSource {
 public:
  SubagentTools(const AgentPaths& paths, Subagents& subagents) : paths_(paths), subagents_(subagents) {}

  std::vector<ToolNote> notes() const override {
    std::vector<ToolNote> notes;
    if (load_agents_settings(paths_).built_in_enabled)
      for (const Row& row : rows()) notes.push_back({.name = std::string(row.name)});
    // Only the first note carries the section, so that the kinds are listed once and not once for
    // each tool. The function captures this source, which must therefore outlive the notes.
    if (!notes.empty()) notes.front().section = [this](const std::string& cwd) { return list_kinds(cwd); };
    return notes;
  }
  std::vector<SharedTool> tools(const ToolSession& session) const override {
    std::vector<SharedTool> tools;
    if (load_agents_settings(paths_).built_in_enabled)
      for (const Row& row : rows())
        tools.push_back(std::make_shared<SubagentTool>(row, subagents_, session.place));
    return tools;
  }
  bool end_work(const std::string& session_id) const override { return subagents_.end_work_for(session_id); }
  std::vector<SharedMessage> missed_reports(const SessionPlace& session,
                                            const SessionStorage& conversation) const override {
    return subagents_.missed_reports(session, conversation);
  }

 private:
  // One line for each profile: line breaks in a description become spaces, so "Reads\ncode" is
  // listed as "Reads code". Without profiles the result is empty, with no tags around nothing.
  std::string list_kinds(const std::string& cwd) const {
    std::string lines;
    for (const SubagentProfile& profile : list_offered_profiles({paths_, cwd}))
      lines += fmt::format("- {}: {}\n", profile.name, replace_all(profile.description, "\n", " "));
    return lines.empty() ? "" : "<subagent_types>\n" + lines + "</subagent_types>";
  }

  // Kept by reference, like the sub-agents: the paths must outlive this source too.
  const AgentPaths& paths_;
  Subagents& subagents_;
};

}  // namespace

std::unique_ptr<ToolSource> new_subagent_tool_source(const AgentPaths& paths, Subagents& subagents) {
  return std::make_unique<SubagentTools>(paths, subagents);
}

}  // namespace corvid
