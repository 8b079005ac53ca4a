#include "agent/tool_calls.h"

#include <algorithm>
#include <atomic>
#include <deque>

#include "ai/schema.h"
#include "base/diagnostics.h"
#include "base/log.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "base/time.h"

namespace corvid {
namespace {

// A tool may wait for something that can't be cancelled, such as a dead network folder. With what comes after
// it, a stop takes two seconds at most.
constexpr std::chrono::milliseconds stop_patience{1800};

struct Outcome {
  AgentToolResult result;
  bool is_error = false;
};

Outcome failure(std::string_view text) {
  return {.result = {.content = {TextContent{.text = text}}}, .is_error = true};
}

// Rises with every result of the process, so that results keep their order when sorted by time.
int64_t next_result_time() {
  static std::atomic<int64_t> last = 0;
  int64_t previous = last, next;
  do next = std::max(now_ms(), previous + 1);
  while (!last.compare_exchange_weak(previous, next));
  return next;
}

std::optional<std::string> find_identity_fault(const ToolCall& call) {
  if (trim(call.id).empty())
    return fmt::format("Tool call for {} was rejected: provider returned an empty tool-call id", call.name);
  if (trim(call.name).empty()) return "Tool call was rejected: provider returned an empty tool name";
  return std::nullopt;
}

const SharedTool* find_tool(const std::vector<SharedTool>& tools, std::string_view name) {
  const auto found = std::ranges::find(tools, name, [](const SharedTool& tool) { return tool->name(); });
  return found == tools.end() ? nullptr : &*found;
}

// Whether a call has to wait until an earlier one of its reply has ended.
bool must_follow(const ToolReach& later, const ToolReach& earlier) {
  using enum ToolReach::Kind;
  switch (later.kind) {
    case looks_at_files:
      return earlier.kind == changes_file || earlier.kind == runs_command;
    case changes_file:
      return earlier.kind == looks_at_files || earlier.kind == runs_command ||
             (earlier.kind == changes_file && earlier.file == later.file);
    case runs_command:
    case other:
      return earlier.kind == changes_file;
  }
  return false;
}

// The calls of one reply, from their start to their results. Tools run on tasks; everything else, every
// event included, happens on the thread of the run, which hears of them through one queue.
class ToolCallBatch {
 public:
  ToolCallBatch(const std::vector<SharedTool>& tools, const CancelToken& cancel, const AgentEventSink& emit)
      : tools_(tools), cancel_(cancel), emit_(emit), tasks_(cancel) {}
  // A tool may have left something running that still reports.
  ~ToolCallBatch() { reports_->close(); }

  // False for a call that can't even be named.
  bool start(const ToolCall& call) {
    slots_.push_back({.call = call});
    if (const auto fault = find_identity_fault(call)) {
      end(slots_.back(), failure(*fault));
      return false;
    }
    emit_(ToolStartEvent{call.id, call.name, call.arguments});
    if (auto refused = run_or_refuse(slots_.size() - 1)) end(slots_.back(), *std::move(refused));
    return true;
  }

  void refuse(const ToolCall& call, std::string_view reason) {
    slots_.push_back({.call = call});
    emit_(ToolStartEvent{call.id, call.name, call.arguments});
    end(slots_.back(), failure(reason));
  }

  // Waits for the calls that run, then adds the results that are new to the conversation.
  void finish() {
    while (running_ > 0)
      if (auto report = next_report())
        handle(*std::move(report));
      else
        leave_behind();
    for (; announced_ < slots_.size(); ++announced_) announce(slots_[announced_]);
  }

  ToolCallResults take_results() {
    const auto terminates = [](const Slot& slot) { return slot.outcome->result.terminate; };
    return {.messages = std::move(messages_),
            .terminate = !slots_.empty() && std::ranges::all_of(slots_, terminates)};
  }

 private:
  struct Slot {
    ToolCall call;
    ToolArguments arguments = {};  // as the tool gets them
    std::optional<Outcome> outcome = {};
    SharedTool waits = {};  // for earlier calls, before it runs this one
    ToolReach reach = {};
  };
  struct Report {
    size_t slot;
    std::variant<AgentToolResult, Outcome> content;  // so far, or in the end
  };

  std::optional<Outcome> run_or_refuse(size_t slot) {
    const ToolCall& call = slots_[slot].call;
    const SharedTool* tool = find_tool(tools_, call.name);
    if (!tool) return failure(fmt::format("Tool {} not found", call.name));
    if (!call.arguments.whole())
      return failure(
          fmt::format("Tool call {} was not executed: its arguments break off or aren't valid JSON. "
                      "Re-issue the tool call with complete arguments.",
                      call.name));
    auto arguments = (*tool)->prepare_arguments(call.arguments);
    if (!arguments) return failure(arguments.error().text());
    auto checked = validate_tool_arguments((*tool)->definition(), *arguments);
    if (!checked) return failure(checked.error().message);
    if (cancel_.cancelled()) return failure("Operation aborted");
    slots_[slot].arguments = *std::move(checked);
    slots_[slot].waits = *tool;
    run_what_may_run();
    return std::nullopt;
  }

  void run_what_may_run() {
    for (size_t slot = 0; slot < slots_.size(); ++slot) {
      if (!slots_[slot].waits) continue;
      // Earlier calls may have made links.
      slots_[slot].reach = slots_[slot].waits->reach(slots_[slot].arguments);
      const auto earlier = std::span(slots_).first(slot);
      const auto holds_up = [&](const Slot& one) {
        return !one.outcome && must_follow(slots_[slot].reach, one.reach);
      };
      if (std::ranges::none_of(earlier, holds_up)) run_on_task(slot);
    }
  }

  void run_on_task(size_t slot) {
    // The task owns what it uses: a tool may keep its sink longer than the batch lives.
    const auto started = tasks_.start(
        "tool call", [slot, tool = std::exchange(slots_[slot].waits, nullptr), id = slots_[slot].call.id,
                      arguments = slots_[slot].arguments, cancel = cancel_.child(), reports = reports_] {
          const auto on_update = [slot, reports](const AgentToolResult& result) {
            reports->push({slot, result});
          };
          reports->push({slot, run(*tool, id, arguments, cancel, on_update)});
        });
    if (started)
      ++running_;
    else
      end(slots_[slot], failure(started.error().message));
  }

  static Outcome run(const AgentTool& tool, const std::string& call_id, const Json& arguments,
                     const CancelToken& cancel, const ToolUpdateSink& on_update) {
    try {
      const DiagnosticTimer timer;
      auto result = tool.execute(call_id, arguments, cancel, on_update);
      if (agent_diagnostics_enabled())
        write_diagnostics(fmt::format("RNIMBO_TOOL_DIAGNOSTICS tool={} call_id={} is_error={} execute_ns={}",
                                      tool.name(), call_id, !result, timer.elapsed_ns()));
      return result ? Outcome{*std::move(result)} : failure(result.error().text());
    } catch (const std::exception& exception) {
      log_error("corvid_agent::tool_calls", "a tool call ended by an exception",
                {{"tool", tool.name()}, {"error", exception.what()}});
    } catch (...) {
      log_error("corvid_agent::tool_calls", "a tool call ended by an unknown exception",
                {{"tool", tool.name()}});
    }
    return failure("tool task panicked");
  }

  // Nothing when the run was stopped and the tools don't end.
  std::optional<Report> next_report() {
    if (auto report = reports_->pop(cancel_)) return report;
    abort_what_waits();
    const auto now = std::chrono::steady_clock::now();
    if (!give_up_at_) give_up_at_ = now + stop_patience;
    return reports_->pop_for(std::max(*give_up_at_ - now, std::chrono::nanoseconds(0)));
  }

  void abort_what_waits() {
    for (Slot& slot : slots_)
      if (std::exchange(slot.waits, nullptr)) end(slot, failure("Operation aborted"));
  }

  void leave_behind() {
    for (Slot& slot : slots_) {
      if (slot.outcome) continue;
      log_warn("corvid_agent::tool_calls", "left a tool call behind that can't be stopped",
               {{"tool", slot.call.name}});
      end(slot, failure("Operation aborted, but the tool can't be stopped and may still be at work"));
    }
    running_ = 0;
    tasks_.leave_behind();
  }

  void handle(Report report) {
    Slot& slot = slots_[report.slot];
    if (slot.outcome) return;  // the tool had returned already
    if (auto* outcome = std::get_if<Outcome>(&report.content)) {
      --running_;
      end(slot, std::move(*outcome));
      // What was stopped may have ended before anybody saw that the run was stopped.
      return cancel_.cancelled() ? abort_what_waits() : run_what_may_run();
    }
    emit_(ToolUpdateEvent{slot.call.id, slot.call.name, slot.arguments,
                          std::get<AgentToolResult>(std::move(report.content))});
  }

  void end(Slot& slot, Outcome outcome) {
    emit_(ToolEndEvent{slot.call.id, slot.call.name, outcome.result, outcome.is_error});
    slot.outcome = std::move(outcome);
  }

  void announce(const Slot& slot) {
    const AgentToolResult& result = slot.outcome->result;
    ToolResultMessage message{
        .tool_call_id = slot.call.id,
        .tool_name = slot.call.name,
        .content = result.content,
        .usage = result.usage,
        .added_tool_names = result.added_tool_names,
        .is_error = slot.outcome->is_error,
        .timestamp = next_result_time(),
    };
    if (!result.details->is_null()) message.details = result.details;
    messages_.push_back(std::make_shared<const AgentMessage>(std::move(message)));
    emit_(MessageStartEvent{messages_.back()});
    emit_(MessageEndEvent{messages_.back()});
  }

  const std::vector<SharedTool>& tools_;
  const CancelToken& cancel_;
  const AgentEventSink& emit_;
  std::vector<Slot> slots_;
  size_t running_ = 0;
  size_t announced_ = 0;
  std::optional<std::chrono::steady_clock::time_point> give_up_at_;
  std::vector<SharedMessage> messages_;
  const std::shared_ptr<Queue<Report>> reports_ = std::make_shared<Queue<Report>>();
  TaskGroup tasks_;
};

}  // namespace

ToolCallResults execute_tool_calls(const std::vector<ToolCall>& calls, const std::vector<SharedTool>& tools,
                                   const CancelToken& cancel, const AgentEventSink& emit) {
  const bool side_by_side = std::ranges::all_of(calls, [&](const ToolCall& call) {
    const SharedTool* tool = find_tool(tools, call.name);
    return !tool || (*tool)->may_run_concurrently();
  });
  ToolCallBatch batch(tools, cancel, emit);
  for (const ToolCall& call : calls) {
    const bool started = batch.start(call);
    if (!side_by_side) batch.finish();
    if (started && cancel.cancelled()) break;
  }
  batch.finish();
  return batch.take_results();
}

ToolCallResults refuse_cut_off_tool_calls(const std::vector<ToolCall>& calls, const AgentEventSink& emit) {
  ToolCallBatch batch({}, CancelToken::none(), emit);
  for (const ToolCall& call : calls) {
    batch.refuse(call,
                 fmt::format("Tool call {} was not executed: the response hit the output token limit, so "
                             "its arguments may be truncated. Re-issue the tool call with complete "
                             "arguments.",
                             call.name));
    batch.finish();
  }
  return batch.take_results();
}

}  // namespace corvid
