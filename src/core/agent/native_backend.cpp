#include "core/agent/native_backend.h"

#include <algorithm>

#include "base/log.h"
#include "core/agent/session_model.h"
#include "core/agent/session_records.h"
#include "core/settings/settings.h"
#include "harness/create.h"
#include "harness/error.h"
#include "harness/session/durable_store.h"
#include "harness/session/entry_line.h"
#include "os/remote_disks.h"
#include "tools/inline_images.h"

namespace corvid {
namespace {

// The one that the branch has used last.
std::optional<ContextModel> last_model(const SessionStorage& session) {
  auto id = session.lane_leaf().value_or(std::nullopt);
  while (id) {
    const SharedEntry entry = session.get_entry(*id);
    if (auto model = model_of(*entry)) return model;
    id = entry->parent_id;
  }
  return std::nullopt;
}

// If it is still there.
std::optional<Model> choose_model(const AgentPaths& paths, const SessionStorage& session) {
  if (const auto last = last_model(session))
    if (auto model = find_model(paths, last->provider, last->model_id)) return model;
  return find_default_model(paths);
}

// The newest choice of the branch.
template <class Choice>
std::optional<Choice> last_choice(const SessionStorage& session, EntryType type) {
  const auto entries = session.list_branch_entries({.type = type, .limit = 1});
  if (!entries || entries->empty()) return std::nullopt;
  return *entries->front()->as<Choice>();
}

ContextModel named_by(const ModelChangeEntry& choice) {
  return {choice.provider, choice.model_id};
}

void apply_settings(const Settings& user, HarnessSettings& settings) {
  settings.stream.max_retries = user.request_max_retries;
  settings.stream.max_retry_delay = user.request_max_wait;
  settings.retry = user.retry;
}

}  // namespace

Result<std::unique_ptr<NativeBackend>> NativeBackend::start(SessionPlace place,
                                                            BackendSurroundings surroundings,
                                                            const std::optional<Model>& preferred,
                                                            const CancelToken& cancel) {
  std::unique_ptr<NativeBackend> backend(new NativeBackend(std::move(place), std::move(surroundings)));
  TRY(backend->assemble(preferred, cancel));
  return backend;
}

NativeBackend::~NativeBackend() {
  close();
}

Result<> NativeBackend::assemble(const std::optional<Model>& preferred, const CancelToken& cancel) {
  TRY(expect_disk_to_answer(place_.cwd, cancel));
  const SessionHandle session =
      TRY(open_durable_session_store(around_.paths.sessions_dir, place_.file, &turn_.read_to));
  if (cancel.cancelled()) return fail(ErrorKind::cancelled, "The start of the session's agent was cancelled");
  auto model = preferred ? preferred : choose_model(around_.paths, *session);
  if (!model) return fail("No model selected. Configure a provider in Settings › Models.");
  HarnessSettings settings = collect_settings(*session, *std::move(model), cancel);
  if (cancel.cancelled()) return fail(ErrorKind::cancelled, "The start of the session's agent was cancelled");
  around_.events->begin_backend();
  publishes_ = true;
  harness_ = TRY(create_agent_harness(
      {.session = session,
       .settings = std::move(settings),
       .queue_modes = load_settings(around_.paths, place_.cwd).queue_modes,
       .sinks = {.events = [this](const AgentEvent& event) { handle_event(event); },
                 .notices = [this](const HarnessNotice& notice) { handle_notice(notice); },
                 .prepare_run =
                     [this](const CancelToken& cancel) {
                       if (unwanted_) (void)harness_->abort();
                       take_up_settings(cancel);
                       (void)complete_tools(Equipment::Late::as_chosen, cancel);
                     }}}));
  return {};
}

HarnessSettings NativeBackend::collect_settings(const SessionStorage& session, Model model,
                                                const CancelToken& cancel) {
  const Settings user = load_settings(around_.paths, place_.cwd);
  equipment_.emplace(around_.tool_sources,
                     ToolSession{.paths = around_.paths,
                                 .workspace_roots = around_.workspace_roots,
                                 .place = place_,
                                 .options = around_.options,
                                 .variables = [this] { return session_variables(); },
                                 .publish = [this](Json event) { publish(std::move(event)); }},
                     read_tool_selection(session), cancel);
  chosen_ = {.model = last_choice<ModelChangeEntry>(session, EntryType::model_change),
             .level = last_choice<ThinkingLevelEntry>(session, EntryType::thinking_level_change)};
  // Another program's reply may have come since, or the model is gone.
  if (chosen_.model && named_by(*chosen_.model) != ContextModel{model.provider, model.id})
    chosen_.model.reset();
  const std::string level = chosen_.level ? chosen_.level->thinking_level
                                          : user.default_thinking_level.value_or(usual_thinking_level);
  set_thinking_level_name(level);
  const std::string provider = model.provider;
  HarnessSettings settings{
      .model = std::move(model),
      .thinking_level = enum_value<ThinkingLevel>(level).value_or(ThinkingLevel::off),
      .providers = {new_session_provider(around_.paths, provider)},
      .fit_images = fit_inline_images,
  };
  apply_settings(user, settings);
  equipment_->apply_to(settings);
  return settings;
}

void NativeBackend::take_up_settings(const CancelToken& cancel) {
  if (!expect_disk_to_answer(place_.cwd, cancel)) return;
  const Settings user = load_settings(around_.paths, place_.cwd);
  harness_->set_queue_modes(user.queue_modes);
  const Model old = harness_->settings().value_or(HarnessSettings()).model;
  const auto model = find_model(around_.paths, old.provider, old.id);
  const bool has_new_prompt = equipment_->complete_prompt(cancel);
  (void)harness_->change_settings([&](HarnessSettings& settings) {
    apply_settings(user, settings);
    if (has_new_prompt) equipment_->apply_to(settings);
    // Nobody has chosen another one meanwhile.
    if (model && settings.model.provider == old.provider && settings.model.id == old.id)
      settings.model = *model;
  });
}

Result<> NativeBackend::choose(EntryContent choice, const std::function<void(HarnessSettings&)>& change) {
  std::unique_lock lock(choosing_);
  TRY(harness_->change_settings([&](HarnessSettings& settings) {
    change(settings);
    ++settings.choices;
  }));
  if (const auto* model = std::get_if<ModelChangeEntry>(&choice)) chosen_.model = *model;
  if (const auto* level = std::get_if<ThinkingLevelEntry>(&choice)) chosen_.level = *level;
  TRY(harness_->session().append_entry({harness_->session().next_id(), std::move(choice)}));
  lock.unlock();
  keep_choices();  // after going back, the branch may lack the other one
  return {};
}

// The next agent asks the branch what was chosen. It may have gone on from before the choice, or the reply
// that was under way came from the model before.
void NativeBackend::keep_choices() {
  const std::lock_guard lock(choosing_);
  SessionStorage& session = harness_->session();
  if (chosen_.model && last_model(session) != named_by(*chosen_.model))
    (void)session.append_entry({session.next_id(), *chosen_.model});
  if (!chosen_.level) return;
  const auto level = last_choice<ThinkingLevelEntry>(session, EntryType::thinking_level_change);
  if (!level || level->thinking_level != chosen_.level->thinking_level)
    (void)session.append_entry({session.next_id(), *chosen_.level});
}

Result<> NativeBackend::choose_tools(std::optional<std::vector<std::string>> names) {
  TRY(expect_disk_to_answer(place_.cwd));
  equipment_->choose(std::move(names), closing());
  return harness_->change_settings([&](HarnessSettings& settings) {
    equipment_->apply_to(settings);
    ++settings.choices;
  });
}

Result<> NativeBackend::complete_tools(Equipment::Late which, const CancelToken& cancel) {
  TRY(expect_disk_to_answer(place_.cwd, cancel));
  if (!TRY(equipment_->fetch_late_tools(which, cancel))) return {};
  return harness_->change_settings([&](HarnessSettings& settings) { equipment_->apply_to(settings); });
}

Environment NativeBackend::session_variables() const {
  Environment variables{{"NIMBO_SESSION_ID", place_.id}};
  if (const auto settings = harness_->settings()) {
    variables["NIMBO_PROVIDER"] = settings->model.provider;
    variables["NIMBO_MODEL"] = settings->model.id;
  }
  return variables;
}

Result<WritingTurn> NativeBackend::take_turn() {
  const std::lock_guard lock(turns_);
  if (WritingTurn turn = turn_.taken.lock()) return turn;
  auto claim = FileClaim::take(place_.file, std::chrono::seconds(2), closing());
  if (!claim && claim.error().kind == ErrorKind::busy)
    return fail(ErrorKind::busy, "This session is open in another corvid");
  const auto turn = std::make_shared<const FileClaim>(TRY(std::move(claim)));
  turn_.taken = turn;
  return turn;
}

bool NativeBackend::is_behind() {
  const std::lock_guard lock(turns_);
  return has_foreign_entries(harness_->session(), place_.file, turn_.read_to);
}

Result<bool> NativeBackend::prompt(const std::string& text, std::vector<ImageContent> images,
                                   QueueKind queue) {
  const uint32_t stops = stops_;
  const auto turn = speaking_.take("", closing());
  SharedMessage message = new_user_message(text, std::move(images));
  for (bool is_prepared = false;; is_prepared = true) {
    // Not under the lock: large images take a while, in which somebody may want to stop the run.
    if (is_prepared) message = TRY(harness_->prepare_message(std::move(message)));
    const std::lock_guard lock(turnover_);
    if (closing().cancelled()) return harness_closed_error();
    // Whoever has stopped the agent meanwhile doesn't want it to begin anew.
    if (!busy_ && stops == stops_) {
      TRY(run_in_background([this, message] { return harness_->prompt_messages({message}); }));
      return false;
    }
    if (!is_prepared) continue;
    TRY(harness_->queue_prepared(std::move(message), queue));
    break;
  }
  publish_queues();
  return true;
}

Result<> NativeBackend::promise_run(PromisedRun run) {
  const std::lock_guard lock(turnover_);
  if (closing().cancelled()) return harness_closed_error();
  if (busy_) return fail(ErrorKind::busy, "The session is running");
  busy_ = true;
  promised_ = std::move(run);
  return {};
}

Result<> NativeBackend::begin_promised_run(const std::string& prompt) {
  const std::lock_guard lock(turnover_);
  if (closing().cancelled()) return harness_closed_error();
  if (!promised_ || promised_->given_up.cancelled()) return fail_cancelled();
  TRY(run_in_background([this, prompt] { return harness_->prompt(prompt); }));
  on_run_end_ = std::exchange(promised_, std::nullopt)->on_end;
  return {};
}

void NativeBackend::drop_promised_run() {
  const std::lock_guard lock(turnover_);
  if (!std::exchange(promised_, std::nullopt)) return;
  (void)harness_->append_queued_reports();
  busy_ = false;
}

Result<Delivered> NativeBackend::deliver(SharedMessage message, const HarnessHandle::Delivery& how) {
  Delivered delivered{Delivered::How::queued};
  {
    const std::lock_guard lock(turnover_);
    if (closing().cancelled()) return harness_closed_error();
    if (how.queue == QueueKind::next_run) {
      delivered.queued_id = TRY(harness_->queue_for_next_run(std::move(message)));
    } else if (!how.start_run) {
      TRY(harness_->append_message(std::move(message)));
      return Delivered{Delivered::How::appended};
    } else if (!busy_) {
      TRY(run_in_background([this, message] { return harness_->prompt_messages({message}); }));
      return Delivered{Delivered::How::started_run};
    } else {
      // Also when that run hasn't begun yet: it was promised to somebody.
      delivered.queued_id = TRY(harness_->queue_prepared(std::move(message), how.queue));
    }
  }
  publish_queues();
  return delivered;
}

Result<> NativeBackend::abort() {
  std::unique_lock lock(turnover_);
  ++stops_;
  if (const auto promised = promised_) {
    lock.unlock();
    promised->given_up.cancel();
    return {};
  }
  const bool was_busy = busy_;
  unwanted_ = was_busy;  // noted first: a run that begins from now on looks for it
  lock.unlock();
  // A run may wait for the end of somebody's compaction: then both end.
  const bool compacts = harness_->active_operation() == OperationKind::compaction;
  const auto aborted = harness_->abort();
  if (aborted && !compacts) unwanted_ = false;
  // Only now: until its stop, the run could have asked others for work.
  const bool others_ended = around_.tool_sources.end_work(place_.id);
  if (!aborted && !was_busy && !others_ended) return std::unexpected(aborted.error());
  return {};
}

bool NativeBackend::busy() const {
  return busy_ || harness_->active_operation() == OperationKind::run;
}

// With turnover_ held.
Result<> NativeBackend::run_in_background(Run run) {
  const WritingTurn turn = TRY(take_turn());
  const bool was_busy = busy_.exchange(true);  // with a run that was promised
  unwanted_ = false;
  auto started = runs_.start("agent run", [this, turn, run = std::move(run)] { run_to_end(run); });
  if (!started) busy_ = was_busy;
  return started;
}

void NativeBackend::run_to_end(const Run& run) {
  // Whatever breaks a run off, those who wait for its end hear of it.
  const auto attempt = [](const Run& run) -> Result<RunOutcome> {
    try {
      return run();
    } catch (const std::exception& error) {
      return fail("The run broke off: {}", error.what());
    }
  };
  Result<RunOutcome> outcome = attempt([&] {
    queue_missed_reports();
    return run();
  });
  while (true) {
    report_warnings();
    if (shows_queued_ || has_queued_messages()) publish_queues();
    {
      const std::lock_guard lock(turnover_);
      // What waits after an abort or a failure stays in sight, for the user to decide.
      if (!outcome || outcome->end != RunEnd::completed || !has_queued_messages()) {
        // Reports and people's own commands have nobody who would send them again.
        (void)harness_->append_queued_reports();
        busy_ = false;
        // Still under the lock, so that they stand before the events of the next run.
        return report_end(outcome);
      }
    }
    // Came in when the run had looked for the last time.
    outcome = attempt([this] { return harness_->run_queued_messages(); });
  }
}

// They come with what is said next, and begin nothing by themselves.
void NativeBackend::queue_missed_reports() {
  if (!may_miss_reports_.exchange(false)) return;
  for (SharedMessage& report : around_.tool_sources.missed_reports(place_, harness_->session()))
    (void)harness_->queue_for_next_run(std::move(report));
}

bool NativeBackend::has_queued_messages() const {
  const auto queued = harness_->queued_messages();
  return queued && !(queued->steering.empty() && queued->follow_up.empty());
}

void NativeBackend::report_end(const Result<RunOutcome>& outcome) {
  std::optional<std::string> error;
  if (!outcome)
    error = outcome.error().message;
  else if (outcome->end == RunEnd::failed)
    error = outcome->error ? outcome->error->message : "run failed";
  const bool aborted = outcome ? outcome->end == RunEnd::aborted
                               : outcome.error().kind == ErrorKind::cancelled || error->contains("abort");
  // What an ending agent couldn't begin any more waits for the next one.
  if (error && !closing().cancelled()) publish({{"type", "prompt_error"}, {"errorMessage", *error}});
  publish({{"type", "agent_settled"}, {"aborted", aborted}});
  publish({{"type", "prompt_done"}, {"aborted", aborted}});
  if (const auto on_end = std::exchange(on_run_end_, nullptr)) on_end(outcome);
}

void NativeBackend::report_warnings() {
  for (const HarnessWarning& warning : harness_->take_warnings()) {
    log_warn("corvid_core::agent", warning.message, {{"session", place_.id}, {"subject", warning.subject}});
    if (warning.unsent) publish({{"type", "prompt_error"}, {"errorMessage", warning.message}});
  }
}

void NativeBackend::on_turn_end(TurnListener listener) {
  turn_listener_.with([&](TurnListener& held) { held = std::move(listener); });
}

void NativeBackend::handle_event(const AgentEvent& event) {
  around_.events->publish(event);
  if (const auto* end = std::get_if<TurnEndEvent>(&event))
    if (const TurnListener listener = turn_listener_.with(std::identity())) listener(*end);
  // A run has taken a message that waited.
  const auto* start = std::get_if<MessageStartEvent>(&event);
  if (start && harness_ && shows_queued_ && !std::holds_alternative<AssistantMessage>(*start->message))
    publish_queues();
}

void NativeBackend::handle_notice(const HarnessNotice& notice) {
  const auto* progress = std::get_if<CompactionProgressNotice>(&notice);
  if (!progress) return keep_choices();  // a run begins or ends
  summarises_ = progress->active;
  publish({{"type", "compaction"}, {"active", progress->active}});
}

void NativeBackend::publish_queues() {
  const auto queued = harness_->queued_messages();
  if (!queued) return;
  shows_queued_ = !(queued->steering.empty() && queued->follow_up.empty());
  publish({{"type", "queue_update"},
           {"steering", to_json(queued->steering)},
           {"followUp", to_json(queued->follow_up)}});
}

void NativeBackend::take_over_queues(const NativeBackend& closed) {
  harness_->take_over_queues(closed.harness());
  if (has_queued_messages()) publish_queues();
}

Result<SessionStats> NativeBackend::stats() {
  return counted_.with([&](Counted& counted) -> Result<SessionStats> {
    const auto entries = TRY(harness_->session().list_entries({.forward = true, .cursor = counted.last_seq}));
    for (const SharedEntry& entry : entries) {
      if (const auto json = session_entry_to_file_json(*entry)) counted.stats.add(*json);
      counted.last_seq = entry->seq;
    }
    return counted.stats;
  });
}

void NativeBackend::stop() {
  {
    const std::lock_guard lock(turnover_);  // a run either began before, and is aborted, or is refused
    runs_.cancel();
  }
  if (harness_) (void)harness_->abort();
}

void NativeBackend::close() {
  stop();
  if (harness_) harness_->close();
  runs_.wait();
  if (equipment_) equipment_->close();
  if (publishes_.exchange(false)) around_.events->end_backend();
}

}  // namespace corvid
