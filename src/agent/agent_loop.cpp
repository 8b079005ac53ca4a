/*
 * Alternates model replies with tool calls until a reply, a hook or a cancelled token ends the
 * run. Both entry points build an `AgentLoop` for a single run and differ in whether `run` gets a
 * reply to begin with. Each pass in `run` is one turn: waiting messages join the conversation, a
 * reply is requested unless one is at hand, its tool calls run, and the hooks are asked for more.
 * `add` puts new messages both in the context, from which the next request is built, and in the
 * list that the result hands back.
 */
#include "agent/agent_loop.h"

#include <utility>

#include "agent/agent_loop_diagnostics.h"
#include "agent/tool_calls.h"

namespace corvid {
namespace {

class AgentLoop {
 public:
  AgentLoop(AgentContext context, AgentLoopHooks& hooks, const CancelToken& cancel)
      : context_(std::move(context)), hooks_(hooks), cancel_(cancel) {
    if (!context_.system_prompt.empty()) request_.system_prompt = context_.system_prompt;
    for (const SharedTool& tool : context_.tools) request_.tools.push_back(tool->definition());
  }

  // `reply` takes the place of the first turn's, if there is one.
  Result<LoopResult, AgentLoopError> run(SharedMessage reply) {
    emit_(AgentStartEvent{});
    emit_(TurnStartEvent{});
    std::vector<SharedMessage> waiting = hooks_.take_steering_messages();
    while (true) {
      // Both events are sent before `add`, which moves the message away.
      for (SharedMessage& message : std::exchange(waiting, {})) {
        emit_(MessageStartEvent{message});
        emit_(MessageEndEvent{message});
        add(std::move(message));
      }
      if (!reply) reply = TRY(request_reply());
      // Copied, because `reply` is emptied before the last use of the reason.
      const StopReason stop_reason = std::get<AssistantMessage>(*reply).stop_reason;
      const bool failed = stop_reason == StopReason::error;
      // The calls of a failed or aborted reply get no results, though the reply itself is in the
      // conversation already.
      const ToolCallResults results =
          failed || stop_reason == StopReason::aborted ? ToolCallResults() : run_tool_calls(*reply);
      // Emptying `reply` makes the next pass request a new one instead of running the same calls
      // again.
      emit_(TurnEndEvent{std::exchange(reply, nullptr), results.messages});
      if (failed) return end(LoopOutcome::failed);
      if (stop_reason == StopReason::aborted) return end(LoopOutcome::aborted);
      // Asked before the queues are, so that messages still waiting stay with the hooks when the
      // run stops here.
      if (hooks_.should_stop())
        return end(cancel_.cancelled() ? LoopOutcome::aborted : LoopOutcome::completed);

      waiting = hooks_.take_steering_messages();
      // A steering message keeps even a cancelled run going for another turn.
      if (cancel_.cancelled() && waiting.empty()) return end(LoopOutcome::aborted);
      // The model has yet to read the results, unless the tools asked to end the run. Follow-ups
      // are taken only when neither results nor steering messages call for another turn.
      const bool model_waits = !results.messages.empty() && !results.terminate;
      if (!model_waits && waiting.empty()) waiting = hooks_.take_follow_up_messages();
      if (!model_waits && waiting.empty()) return end(LoopOutcome::completed);
      emit_(TurnStartEvent{});
    }
  }

 private:
  void add(SharedMessage message) {
    context_.messages.push_back(message);
    new_messages_.push_back(std::move(message));
  }

  // The event gets a copy of the list before it is moved into the result, so this must be the last
  // step of a run.
  LoopResult end(LoopOutcome outcome) {
    emit_(AgentEndEvent{new_messages_});
    return {outcome, std::move(new_messages_)};
  }

  ToolCallResults run_tool_calls(const AgentMessage& message) {
    const auto& reply = std::get<AssistantMessage>(message);
    const std::vector<ToolCall> calls = collect_tool_calls(reply.content);
    // A reply cut off by the length limit may hold incomplete arguments. Its calls are answered
    // with refusals, which the model reads in the next turn.
    ToolCallResults results = reply.stop_reason == StopReason::length
                                  ? refuse_cut_off_tool_calls(calls, emit_)
                                  : execute_tool_calls(calls, context_.tools, cancel_, emit_);
    for (const SharedMessage& result : results.messages) add(result);
    return results;
  }

  // Brings the request up to date with the conversation. What it holds already isn't converted again.
  void prepare_request() {
    if (auto messages = hooks_.before_request(context_.messages)) {
      // The new messages replace the context for good, so the request is rebuilt from nothing.
      context_.messages = *std::move(messages);
      request_.messages.clear();
      converted_ = 0;
    }
    const auto& messages = context_.messages;
    auto added = hooks_.convert_messages({messages.begin() + converted_, messages.end()});
    std::ranges::move(added, std::back_inserter(request_.messages));
    // Counts the context's messages, not the converted ones, as the hook may return more or fewer.
    // After a request with one message, a context of four has those from index 1 converted, and
    // the count becomes 4.
    converted_ = messages.size();
  }

  Result<SharedMessage, AgentLoopError> request_reply() {
    AgentLoopDiagnostics diagnostics{.input_messages = context_.messages.size(),
                                     .tools = context_.tools.size()};
    {
      const TimedSection section(diagnostics.convert_ns);
      prepare_request();
      diagnostics.llm_messages = request_.messages.size();
    }
    AssistantEventStream stream = [&] {
      const TimedSection section(diagnostics.stream_open_ns);
      return hooks_.stream_reply(request_);
    }();
    // Has to be set before the first `count_event`, which reads this timer.
    diagnostics.stream.emplace();
    const auto emit = [&](const AgentEvent& event) {
      const TimedSection section(diagnostics.emit_ns);
      ++diagnostics.emit_calls;
      emit_(event);
    };

    bool started = false;
    while (auto event = stream.next_event()) {
      diagnostics.count_event();
      const TimedSection section(diagnostics.fold_ns);
      // The last event isn't passed on as an update; the finished message is taken from the stream
      // below.
      if (event->terminal()) break;
      if (event->kind == AssistantEventKind::start) {
        started = true;
        emit(MessageStartEvent{std::make_shared<const AgentMessage>(*event->message)});
      } else if (started) {
        emit(MessageUpdateEvent{*std::move(event)});
      }
    }
    const auto reply = stream.final_message();
    if (!reply)
      return std::unexpected(AgentLoopError{AgentLoopErrorKind::provider,
                                            "assistant-message event stream ended without a terminal event"});
    const auto message = std::make_shared<const AgentMessage>(*reply);
    add(message);
    // A stream can end without a start event. Sending one here gives every message end its start.
    if (!started) emit(MessageStartEvent{message});
    emit(MessageEndEvent{message});
    return message;
  }

  AgentContext context_;
  AgentLoopHooks& hooks_;
  const CancelToken& cancel_;
  // Captures `this`, so a copied or moved loop would still call the hooks through the old object.
  const AgentEventSink emit_ = [this](const AgentEvent& event) { hooks_.emit(event); };
  std::vector<SharedMessage> new_messages_;
  ProviderContext request_;
  size_t converted_ = 0;  // of the context's messages, how many the request holds
};

}  // namespace

Result<LoopResult, AgentLoopError> start_agent_loop(AgentContext context, AgentLoopHooks& hooks,
                                                    const CancelToken& cancel) {
  return AgentLoop(std::move(context), hooks, cancel).run(nullptr);
}

Result<LoopResult, AgentLoopError> continue_agent_loop(AgentContext context, AgentLoopHooks& hooks,
                                                       const CancelToken& cancel) {
  // Taken before the context is moved. The reply is part of the context already, so it isn't among
  // the new messages. The check comes before the loop is built, so a refusal sends no events.
  const SharedMessage last = context.messages.empty() ? nullptr : context.messages.back();
  if (!last || !std::holds_alternative<AssistantMessage>(*last))
    return std::unexpected(AgentLoopError{
        AgentLoopErrorKind::invalid_state,
        "cannot continue from an assistant whose tools already ran: the last message is not an "
        "             assistant message"});
  return AgentLoop(std::move(context), hooks, cancel).run(last);
}

}  // namespace corvid
