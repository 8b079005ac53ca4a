#include "harness/handle.h"

#include "harness/error.h"
#include "harness/run/context_messages.h"

namespace corvid {

Result<RunOutcome> HarnessHandle::prompt(const std::string& text, std::vector<ImageContent> images) {
  return prompt_messages({new_user_message(text, std::move(images))});
}

Result<RunOutcome> HarnessHandle::prompt_messages(std::vector<SharedMessage> messages) {
  return start_run(*harness_, {.messages = std::move(messages)});
}

Result<RunOutcome> HarnessHandle::run_queued_messages() {
  auto operation = TRY(harness_->begin_run());
  std::vector<QueuedMessage> queued;
  {
    const AgentHarness::Lock held = harness_->lock_admission();
    queued = harness_->queues(held).take(QueueKind::steer);
    if (queued.empty()) queued = harness_->queues(held).take(QueueKind::follow_up);
  }
  if (queued.empty()) {
    // While we looked, a message may have been left for the end of our operation.
    TRY(drain_lane_after_run(*harness_, operation, {}));
    return RunOutcome{.end = RunEnd::nothing_to_do};
  }
  return execute_run(*harness_, std::move(operation), {.queued = std::move(queued)});
}

// Nobody hands a harness any skills or templates.
Result<RunOutcome> HarnessHandle::run_skill(const std::string& name, const std::string& /*arguments*/) {
  return fail(ErrorKind::not_found, "No skill named '{}'", name);
}

Result<RunOutcome> HarnessHandle::run_prompt_template(const std::string& name,
                                                      const std::string& /*arguments*/) {
  return fail(ErrorKind::not_found, "No prompt template named '{}'", name);
}

Result<RunOutcome> HarnessHandle::submit_message(SharedMessage message, const Delivery& delivery) {
  message = TRY(prepare_message(std::move(message)));
  while (true) {
    AgentHarness::Lock held = harness_->lock_admission();
    TRY(harness_->require_open());
    const auto active = harness_->active_operation();
    if (delivery.queue == QueueKind::next_run || (delivery.start_run && active == OperationKind::run)) {
      std::string id = TRY(harness_->queues(held).enqueue(std::move(message), delivery.queue));
      return RunOutcome{.end = RunEnd::queued, .entry_id = std::move(id)};
    }
    if (!delivery.start_run) {
      auto appended = TRY(append_context_message(*harness_, std::move(held), std::move(message)));
      return RunOutcome{.end = appended.queued ? RunEnd::queued : RunEnd::appended,
                        .entry_id = std::move(appended.id)};
    }
    if (!active) {
      auto operation = TRY(harness_->begin_operation(OperationKind::run, held));
      held.unlock();
      return execute_run(*harness_, std::move(operation), {.messages = {std::move(message)}});
    }
    held.unlock();
    harness_->wait_for_compaction();
  }
}

Result<std::string> HarnessHandle::append_message(SharedMessage message) {
  return TRY(append_context_message(*harness_, harness_->lock_admission(), std::move(message))).id;
}

Result<SharedMessage> HarnessHandle::prepare_message(SharedMessage message) const {
  const HarnessSettings settings = TRY(harness_->settings());
  return fit_images_of_message(std::move(message), settings.fit_images, CancelToken::none());
}

Result<std::string> HarnessHandle::enqueue(SharedMessage message, QueueKind queue) {
  message = TRY(prepare_message(std::move(message)));
  return queue_prepared(std::move(message), queue);
}

Result<std::string> HarnessHandle::queue_prepared(SharedMessage message, QueueKind queue) {
  const AgentHarness::Lock held = harness_->lock_admission();
  TRY(harness_->require_open());
  return harness_->queues(held).enqueue(std::move(message), queue);
}

Result<std::string> HarnessHandle::steer(SharedMessage message) {
  return enqueue(std::move(message), QueueKind::steer);
}

Result<std::string> HarnessHandle::follow_up(SharedMessage message) {
  return enqueue(std::move(message), QueueKind::follow_up);
}

Result<std::string> HarnessHandle::queue_for_next_run(SharedMessage message) {
  return enqueue(std::move(message), QueueKind::next_run);
}

Result<bool> HarnessHandle::cancel_queued_message(const std::string& id) {
  const AgentHarness::Lock held = harness_->lock_admission();
  TRY(harness_->require_open());
  return harness_->queues(held).cancel(id);
}

Result<QueuedTexts> HarnessHandle::queued_messages() const {
  const AgentHarness::Lock held = harness_->lock_admission();
  TRY(harness_->require_open());
  QueuedTexts texts;
  for (const QueuedMessage& item : harness_->queues(held).waiting(QueueKind::steer))
    texts.steering.push_back(queued_message_text(*item.message));
  for (const QueuedMessage& item : harness_->queues(held).waiting(QueueKind::follow_up))
    texts.follow_up.push_back(queued_message_text(*item.message));
  return texts;
}

Result<QueuedTexts> HarnessHandle::clear_queue() {
  const AgentHarness::Lock held = harness_->lock_admission();
  TRY(harness_->require_open());
  QueuedTexts texts;
  for (const QueuedMessage& item : harness_->queues(held).clear()) {
    (item.queue == QueueKind::steer ? texts.steering : texts.follow_up)
        .push_back(queued_message_text(*item.message));
    const auto* user = std::get_if<UserMessage>(item.message.get());
    const auto* content = user ? std::get_if<std::vector<Content>>(&user->content) : nullptr;
    for (const Content& block : content ? *content : std::vector<Content>())
      if (const auto* image = std::get_if<ImageContent>(&block)) texts.images.push_back(*image);
  }
  return texts;
}

Result<> HarnessHandle::append_queued_reports() {
  harness_->queues(harness_->lock_admission()).leave_to_context();
  TRY(flush_pending_context(*harness_));
  return {};
}

void HarnessHandle::take_over_queues(const HarnessHandle& closed) {
  std::vector<QueuedMessage> waiting;
  {
    const AgentHarness::Lock held = closed.harness_->lock_admission();
    for (const QueueKind queue :
         {QueueKind::steer, QueueKind::follow_up, QueueKind::next_run, QueueKind::context})
      std::ranges::copy(closed.harness_->queues(held).waiting(queue), std::back_inserter(waiting));
  }
  const AgentHarness::Lock held = harness_->lock_admission();
  harness_->queues(held).put_back(std::move(waiting));
}

Result<bool> HarnessHandle::abort_run(const std::string& run_id) {
  const auto aborted = harness_->abort(run_id);
  if (!aborted && aborted.error().kind != ErrorKind::not_found) return std::unexpected(aborted.error());
  return aborted.has_value();
}

void HarnessHandle::set_queue_modes(const QueueModes& modes) {
  harness_->queues(harness_->lock_admission()).set_modes(modes);
}

Result<> HarnessHandle::set_auto_compaction(bool enabled) {
  return change_settings([&](HarnessSettings& settings) { settings.compaction.enabled = enabled; });
}

Result<> HarnessHandle::navigate_tree(const std::string& target_id) {
  const AgentHarness::Lock held = harness_->lock_admission();
  if (harness_->active_operation()) return busy_tree_error();
  return session().set_lane_leaf("main", target_id.empty() ? std::nullopt : std::optional(target_id));
}

Result<> HarnessHandle::record_usage(const Usage& usage, const std::optional<std::string>& entry_id,
                                     const std::optional<SharedJson>& details) {
  TRY(harness_->require_open());
  const SharedRecord run = session().open_operation();
  return session().append_record(
      {.id = session().next_id(),
       .content = UsageRecord{.usage = usage,
                              .cause = UsageCause::assistant,
                              .run_id = run ? std::optional(run->id) : std::nullopt,
                              .entry_id = entry_id,
                              .details = details}});
}

Result<std::optional<RunOutcome>> HarnessHandle::run_result(const std::string& run_id) const {
  const auto records =
      TRY(session().list_records({.type = RecordType::operation_finished, .run_id = run_id}));
  if (records.empty()) return std::nullopt;
  const auto& finished = *records.front()->as<OperationFinished>();
  if (finished.outcome == OperationOutcome::declined) return std::nullopt;
  RunOutcome outcome{.end = finished.outcome == OperationOutcome::completed ? RunEnd::completed
                            : finished.outcome == OperationOutcome::aborted ? RunEnd::aborted
                                                                            : RunEnd::failed};
  if (outcome.end == RunEnd::failed)
    outcome.error = finished.error.value_or(OperationError{"failed", "run failed"});
  // The newest reply from before that moment.
  EntryQuery query{.type = EntryType::message, .limit = 1, .cursor = records.front()->seq};
  while (!outcome.reply) {
    const auto entries = TRY(session().list_entries(query));
    if (entries.empty()) break;
    if (entries[0]->message<AssistantMessage>()) outcome.reply = entries[0]->as<MessageEntry>()->message;
    query.cursor = entries[0]->seq;
  }
  return outcome;
}

Result<std::optional<ToolCallLocation>> HarnessHandle::find_tool_call(const std::string& tool_call_id) const {
  const auto entries = TRY(session().list_branch_entries({.forward = true}));
  for (const SharedEntry& entry : entries) {
    if (const auto* result = entry->message<ToolResultMessage>();
        result && result->tool_call_id == tool_call_id)
      return ToolCallLocation{tool_call_id, result->tool_name, entry->id};
    const auto* reply = entry->message<AssistantMessage>();
    for (const ToolCall& call : reply ? collect_tool_calls(reply->content) : std::vector<ToolCall>())
      if (call.id == tool_call_id) return ToolCallLocation{call.id, call.name, entry->id};
  }
  return std::nullopt;
}

}  // namespace corvid
