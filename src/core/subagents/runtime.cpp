#include "core/subagents/runtime.h"

#include <algorithm>
#include <set>

#include "base/log.h"
#include "base/text.h"
#include "core/agent/agent_session.h"
#include "core/agent/session_model.h"
#include "core/agent/start.h"
#include "core/settings/settings.h"
#include "core/subagents/profiles.h"
#include "harness/session/file.h"
#include "os/file_claim.h"

namespace corvid {
namespace {

constexpr size_t parent_context_size = 12'000;
constexpr std::string_view wrap_up =
    "You have reached your turn limit. Wrap up immediately and provide your final answer now.";

AgentSessionOptions session_options(const SubagentProfile& profile) {
  AgentSessionOptions options{.mcp = profile.mcp == "on"};
  options.prompt.with_skills = profile.load_skills;
  options.prompt.selected_skills = profile.skills;
  if (!profile.system_prompt.empty()) {
    if (profile.prompt_mode == "replace")
      options.prompt.replacement = profile.system_prompt;
    else
      options.prompt.extra_sections = {profile.system_prompt};
  }
  // What its servers offer joins these. A choice would hold as it is.
  if (options.mcp) options.tools = profile.tools;
  return options;
}

SessionChoices choices_for(const AgentPaths& paths, const SubagentProfile& profile,
                           const std::optional<Model>& model) {
  SessionChoices choices{.thinking_level = profile.thinking};
  // Holds for the external engine too, should somebody go on there with it.
  if (profile.mcp != "on") choices.tool_names = profile.tools;
  // What is usual may change, and holds then.
  const auto usual = find_default_model(paths);
  if (!model || (usual && usual->provider == model->provider && usual->id == model->id)) return choices;
  choices.provider = model->provider;
  choices.model_id = model->id;
  return choices;
}

JsonObject custom_entry(const SubagentNote& note) {
  return {{"customType", note.type}, {"data", note.data}};
}

std::string first_prompt(const SubagentProfile& profile, const SubagentRequest& request) {
  if (!profile.inherit_context) return request.task;
  const std::string context = build_parent_context_prefix(request.parent.file, parent_context_size);
  return context.empty() ? request.task : context + "\n\n---\n\n" + request.task;
}

}  // namespace

struct Subagents::Run {
  struct State {
    SubagentRecord record;
    // While it isn't done, which keeps the session in use.
    LiveSessions::Worker worker = {};
    std::shared_ptr<NativeBackend> backend = {};
    Result<RunOutcome> outcome = {};
    bool at_turn_limit = false;
    bool parent_stopped = false;
  };
  struct Report {
    bool needless = false;  // the parent has fetched the result
    std::weak_ptr<NativeBackend> parent = {};
    std::string queued_id = {};
  };

  explicit Run(const CancelToken& program) : given_up(program.child()), ended(program.child()) {}

  SubagentRecord record() const {
    return state.with([](const State& held) { return held.record; });
  }
  std::shared_ptr<NativeBackend> backend() const {
    return state.with([](const State& held) { return held.backend; });
  }
  /// In the session's file, through its agent as long as that is awake.
  void note(const SubagentNote& note) const {
    const auto agent = backend();
    if (agent && !agent->closing().cancelled()) {
      SessionStorage& session = agent->harness().session();
      (void)session.append_entry(
          {.id = session.next_id(), .content = CustomEntry{std::string(note.type), SharedJson(note.data)}});
    } else {
      (void)append_session_entry(record().session_path, "custom", custom_entry(note));
    }
  }

  SessionPlace parent;
  std::string prompt;
  std::optional<uint64_t> turn_limit;
  std::atomic<uint64_t> turns = 0;
  const CancelToken given_up;  // somebody stops it
  const CancelToken ended;     // its agent's run is over
  const CancelToken done;      // its record doesn't change any more
  Guarded<State> state;
  Guarded<Report> report;
};

Subagents::Subagents(LiveSessions& sessions)
    : sessions_(sessions), slots_(load_agents_settings(sessions.paths()).max_concurrent) {}

Result<SubagentRecord> Subagents::start(const SubagentRequest& request, const CancelToken& cancel) {
  forget_what_is_over();
  const AgentPaths& paths = sessions_.paths();
  const SubagentProfile profile =
      TRY(resolve_subagent_profile({.paths = paths, .project = request.parent.cwd}, request.profile));
  TRY(check_profile(profile));
  const std::optional<Model> model = model_for(request);

  const auto run = std::make_shared<Run>(tasks_.token());
  run->parent = request.parent;
  run->prompt = first_prompt(profile, request);
  run->turn_limit = profile.max_turns;
  const std::string_view description = trim(request.description);
  SubagentRecord record{.session_id = random_uuid(),
                        .parent_session_id = request.parent.id,
                        .profile = profile.name,
                        .description = description.empty() ? profile.display_name : std::string(description),
                        .task = request.task,
                        .created_at = format_iso_time(now_ms()),
                        .run_in_background = request.run_in_background.value_or(profile.run_in_background)};
  const std::string& id = record.session_id;
  const auto hold = [&](SubagentRecord held) {
    run->state.with([&](Run::State& state) { state.record = std::move(held); });
  };
  hold(record);
  // Known before others can see its file: no list may call it interrupted.
  runs_.with([&](auto& runs) { runs[id] = run; });
  auto started = [&]() -> Result<SubagentRecord> {
    // Whoever stops the parent's run fires its token first, and then ends what stands here.
    if (cancel.cancelled()) return fail_cancelled();
    const NewSession session{
        .cwd = request.parent.cwd,
        .backend = AgentBackendKind::quick,
        .choices = choices_for(paths, profile, model),
        .options = session_options(profile),
        .parent_session = request.parent.file,
        .id = id,
        .entries = {{"custom", custom_entry(descriptor_note(record, request.parent.file))},
                    {"custom", custom_entry(status_note(SubagentStatus::queued))},
                    {"session_info", {{"name", record.description}}}}};
    const auto worker = TRY(start_session(sessions_, session)).worker;
    record.session_path = worker->place().file;
    hold(record);
    const auto begun = begin(run, worker);
    if (!begun) {
      discard_session(sessions_, id, record.session_path);
      return std::unexpected(begun.error());
    }
    return record;
  }();
  if (!started) runs_.with([&](auto& runs) { runs.erase(id); });
  return started;
}

/// Null when none of ours is awake there.
std::shared_ptr<NativeBackend> Subagents::agent_of(const std::string& session_id) const {
  const auto session = std::dynamic_pointer_cast<AgentSession>(sessions_.find(session_id));
  return session ? session->running_backend() : nullptr;
}

/// The one that the call names, or that of the conversation.
std::optional<Model> Subagents::model_for(const SubagentRequest& request) const {
  const std::string named = request.model.value_or("");
  if (const size_t slash = named.find('/'); slash != named.npos)
    if (auto model = find_model(sessions_.paths(), named.substr(0, slash), named.substr(slash + 1)))
      return model;
  const auto backend = agent_of(request.parent.id);
  const auto settings = backend ? backend->harness().settings() : std::unexpected(Error{});
  return settings ? std::optional(settings->model) : std::nullopt;
}

Result<> Subagents::begin(const SharedRun& run, const LiveSessions::Worker& worker) {
  const auto backend = std::dynamic_pointer_cast<AgentSession>(worker)->running_backend();
  if (!backend) return fail("Subagent session closed before it finished");
  run->state.with([&](Run::State& state) {
    state.worker = worker;
    state.backend = backend;
  });
  // Weak, as the run holds the agent: one that never begins would keep both for good.
  const auto on_end = [weak = std::weak_ptr(run)](const Result<RunOutcome>& outcome) {
    const SharedRun run = weak.lock();
    if (!run) return;
    run->state.with([&](Run::State& state) { state.outcome = outcome; });
    run->ended.cancel();
  };
  TRY(backend->promise_run({.given_up = run->given_up, .on_end = on_end}));
  // It was stopped, or its parent deleted, before it stood in line.
  if (run->given_up.cancelled()) return fail_cancelled();
  return tasks_.start("sub-agent", [this, run] { carry_out(run); });
}

void Subagents::carry_out(const SharedRun& run) {
  const bool has_slot = slots_.take(run->parent.id, run->given_up);
  Outcome outcome{.status = SubagentStatus::aborted};
  if (has_slot && !run->given_up.cancelled()) outcome = work(run);
  const bool program_ends = tasks_.token().cancelled();  // then it was interrupted
  if (!program_ends) finish(*run, std::move(outcome));
  if (has_slot) slots_.give_back(run->parent.id);
  run->done.cancel();
  if (!program_ends) report(run);
}

Subagents::Outcome Subagents::work(const SharedRun& run) {
  const auto backend = run->backend();
  // Other programs expect "running" twice in its file: for the start of its agent, and for that of its task.
  for (const auto status : {SubagentStatus::starting, SubagentStatus::running}) {
    run->state.with([&](Run::State& state) { state.record.status = status; });
    run->note(status_note(SubagentStatus::running));
  }
  const auto newest = backend->harness().session().list_entries({.limit = 1});
  const uint64_t seen = newest && !newest->empty() ? newest->front()->seq : 0;

  const auto count_turn = [run, backend = backend.get()](const TurnEndEvent& turn) {
    const uint64_t turns = ++run->turns;
    // One that calls no tools has given its answer.
    if (turns < *run->turn_limit || turn.tool_results.empty()) return;
    if (turns == *run->turn_limit) {
      (void)backend->prompt(std::string(wrap_up), {}, QueueKind::steer);
    } else {
      run->state.with([](Run::State& state) { state.at_turn_limit = true; });
      (void)backend->abort();
    }
  };
  if (run->turn_limit) backend->on_turn_end(count_turn);
  const auto begun = backend->begin_promised_run(run->prompt);
  if (begun) run->ended.wait();
  backend->on_turn_end(nullptr);
  if (!begun && run->given_up.cancelled()) return {.status = SubagentStatus::aborted};

  const auto [outcome, at_turn_limit] =
      run->state.with([](const Run::State& state) { return std::pair(state.outcome, state.at_turn_limit); });
  if (at_turn_limit)
    return {.status = SubagentStatus::failed,
            .error = fmt::format("Subagent reached its turn limit ({}) without completing the task.",
                                 *run->turn_limit)};
  if (backend->closing().cancelled() && !run->given_up.cancelled())
    return {.status = SubagentStatus::failed, .error = "Subagent session closed before it finished"};
  if (!begun) return {.status = SubagentStatus::failed, .error = begun.error().message};
  if (!outcome && outcome.error().kind != ErrorKind::cancelled)
    return {.status = SubagentStatus::failed, .error = outcome.error().message};
  if (outcome && outcome->end == RunEnd::failed)
    return {.status = SubagentStatus::failed,
            .error = outcome->error ? outcome->error->message : "Subagent run failed"};

  std::vector<SharedMessage> said;
  if (const auto entries = backend->harness().session().list_entries({.forward = true, .cursor = seen}))
    for (const SharedEntry& entry : *entries)
      if (const auto* message = std::get_if<MessageEntry>(&entry->content)) said.push_back(message->message);
  return {.status = outcome && outcome->end == RunEnd::completed ? SubagentStatus::completed
                                                                 : SubagentStatus::aborted,
          .result = collect_final_text(said)};
}

void Subagents::finish(Run& run, Outcome outcome) {
  SubagentRecord record = run.record();
  record.status = outcome.status;
  record.result = std::move(outcome.result);
  record.error = std::move(outcome.error);
  record.completed_at = format_iso_time(now_ms());
  run.note(status_note(record.status));
  run.note(result_note(record));
  if (const auto backend = run.backend()) {
    backend->drop_promised_run();
    backend->end_late_tools();
  }
  // What is let go here ends without the lock.
  run.state.with([&](Run::State& state) {
    state.record = std::move(record);
    return std::pair(std::exchange(state.worker, nullptr), std::exchange(state.backend, nullptr));
  });
}

// Telling the parent.

void Subagents::report(const SharedRun& run) {
  const auto [record, parent_stopped] =
      run->state.with([](const Run::State& state) { return std::pair(state.record, state.parent_stopped); });
  if (!record.run_in_background || parent_stopped) return;
  const auto give_up = [&](std::string_view why) {
    // Whoever works for the parent next finds it in that file, as after a restart.
    runs_.with([&](auto& runs) { runs.erase(record.session_id); });
    if (const auto agent = agent_of(run->parent.id)) agent->look_for_missed_reports();
    log_warn("corvid_core::subagents", "a report stays in the sub-agent's session",
             {{"session", record.session_id}, {"parent", run->parent.id}, {"reason", why}});
  };
  const auto parent = sessions_.open(run->parent.id);
  if (!parent) return give_up(parent.error().message);
  const auto session = std::dynamic_pointer_cast<AgentSession>(*parent);
  if (!session) return give_up("the external engine works there now");
  const auto writer = session->take_turn();
  if (!writer) return give_up(writer.error().message);
  const std::shared_ptr<NativeBackend>& backend = writer->agent;
  const auto delivered = run->report.with([&](Run::Report& report) -> Result<> {
    if (report.needless) return {};
    const Delivered done = TRY(backend->deliver(subagent_notification(record), {.queue = QueueKind::steer}));
    report.parent = backend;
    report.queued_id = done.queued_id;
    return {};
  });
  if (!delivered) give_up(delivered.error().message);
}

std::vector<SharedMessage> Subagents::missed_reports(const SessionPlace& parent,
                                                     const SessionStorage& conversation) const {
  std::vector<SharedMessage> reports;
  for (const std::string& id : awaited_subagents(conversation)) {
    if (find(id)) continue;
    auto record = read(id);
    // Whoever has stopped one needs no report.
    if (!record || record->parent_session_id != parent.id || record->status == SubagentStatus::aborted)
      continue;
    // It may work on in another program.
    const auto claim =
        FileClaim::take(record->session_path, std::chrono::milliseconds(0), CancelToken::none());
    if (!claim) continue;
    if (record->status == SubagentStatus::interrupted)
      record->error = "Corvid ended before the work was done";
    reports.push_back(subagent_notification(*record));
  }
  return reports;
}

void Subagents::mark_result_collected(const std::string& id) {
  const SharedRun run = run_of(id);
  if (!run) return;
  const auto report = run->report.with([](Run::Report& held) {
    held.needless = true;
    return held;
  });
  const auto parent = report.queued_id.empty() ? nullptr : report.parent.lock();
  if (parent && parent->harness().cancel_queued_message(report.queued_id).value_or(false))
    parent->publish_queues();
}

// Looking at them.

Subagents::SharedRun Subagents::run_of(const std::string& id) const {
  return runs_.with([&](const auto& runs) {
    const auto found = runs.find(id);
    return found == runs.end() ? nullptr : found->second;
  });
}

std::optional<SubagentRecord> Subagents::find(const std::string& id) const {
  const SharedRun run = run_of(id);
  return run ? std::optional(run->record()) : std::nullopt;
}

std::optional<SubagentRecord> Subagents::read(const std::string& id) const {
  if (auto record = find(id)) return record;
  const auto path = find_session_path(sessions_.paths().sessions_dir, id);
  return path ? read_subagent_record(*path) : std::nullopt;
}

std::optional<SubagentRecord> Subagents::wait_for(const std::string& id, std::chrono::milliseconds patience,
                                                  const CancelToken& cancel) const {
  const SharedRun run = run_of(id);
  if (!run) return read(id);
  const CancelToken woken = cancel.child();
  {
    const OnCancel done(run->done, [&] { woken.cancel(); });
    (void)woken.sleep_for(std::min<std::chrono::milliseconds>(patience, std::chrono::years(1)));
  }
  return run->record();
}

std::vector<std::string> Subagents::parents_at_work() const {
  std::set<std::string> parents;
  runs_.with([&](const auto& runs) {
    for (const auto& [id, run] : runs)
      if (!run->done.cancelled()) parents.insert(run->parent.id);
  });
  return {parents.begin(), parents.end()};
}

// A parent may still fetch a result whose report waits for its turn.
void Subagents::forget_what_is_over() {
  std::vector<SharedRun> over;
  runs_.with([&](const auto& runs) {
    for (const auto& [id, run] : runs)
      if (run->done.cancelled()) over.push_back(run);
  });
  std::erase_if(over, [](const SharedRun& run) {
    const auto parent = run->report.with([](const Run::Report& report) { return report.parent.lock(); });
    return parent && parent->busy();
  });
  runs_.with([&](auto& runs) {
    std::erase_if(runs,
                  [&](const auto& entry) { return std::ranges::find(over, entry.second) != over.end(); });
  });
}

// Speaking to them, and ending them.

Result<> Subagents::steer(const std::string& id, const std::string& message) {
  const SharedRun run = run_of(id);
  LiveSessions::Worker worker;
  bool at_turn_limit = false;
  if (run)
    run->state.with([&](const Run::State& state) {
      worker = state.worker;
      at_turn_limit = state.at_turn_limit;
    });
  if (!worker) return fail("Subagent is not running: {}", id);
  if (at_turn_limit)
    return fail("Subagent reached its turn limit and is stopping; start a new subagent to continue");
  TRY(worker->run_command({{"type", "prompt"}, {"message", message}, {"streamingBehavior", "steer"}}));
  return {};
}

bool Subagents::end_work_for(const std::string& parent_id) {
  std::vector<SharedRun> ending;
  runs_.with([&](const auto& runs) {
    for (const auto& [id, run] : runs)
      if (run->parent.id == parent_id && !run->done.cancelled()) ending.push_back(run);
  });
  // Their own sub-agents are looked for in the same table.
  for (const SharedRun& run : ending) {
    run->state.with([](Run::State& state) { state.parent_stopped = true; });
    run->given_up.cancel();
    if (const auto backend = run->backend()) (void)backend->abort();
  }
  return !ending.empty();
}

}  // namespace corvid
