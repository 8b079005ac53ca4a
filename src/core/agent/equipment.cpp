/*
 * Collects tools and their notes from all sources, and keeps for one agent the tools and the
 * system prompt that apply_to enters into the harness settings. The constructor makes one group
 * per source and then calls choose, which sets names and prompt; fetch_late_tools adds to the
 * groups what takes longer to get. A group is matched with its source by index alone, so sources
 * must not be added or reordered once an Equipment exists. Prompts are built and tools fetched
 * without the lock on the state, so complete_prompt and fetch_late_tools check afterwards whether
 * what they started from still holds.
 */
#include "core/agent/equipment.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "core/settings/tools.h"
#include "os/search_path.h"
#include "tools/builtin_tool.h"

namespace corvid {
namespace {

using Names = Equipment::Names;

class BuiltinTools final : public ToolSource {
 public:
  std::vector<ToolNote> notes() const override {
    std::vector<ToolNote> notes;
    for (const BuiltinTool* tool : builtin_tools())
      notes.push_back({.name = std::string(tool->name),
                       .summary = std::string(tool->summary),
                       .guidelines = {tool->guidelines.begin(), tool->guidelines.end()}});
    return notes;
  }
  // Makes new tools at each call, with an environment built from the session's own directory and
  // workspace roots.
  std::vector<SharedTool> tools(const ToolSession& session) const override {
    return new_builtin_tools({.env = std::make_shared<HarnessEnv>(session.place.cwd, session.workspace_roots),
                              .session_variables = session.variables});
  }
};

bool holds(const Names& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

}  // namespace

// Being first matters where names clash: note() and Equipment::apply_to keep the first of a name,
// so a built-in tool wins over one that another source brings.
ToolSources::ToolSources() {
  add(std::make_unique<BuiltinTools>());
}

std::vector<ToolNote> ToolSources::notes() const {
  std::vector<ToolNote> notes;
  for (const auto& source : sources_) std::ranges::move(source->notes(), std::back_inserter(notes));
  return notes;
}

bool ToolSources::end_work(const std::string& session_id) const {
  bool ended = false;
  // `|=` asks the remaining sources even after one has said yes. With `||` their work would go on.
  for (const auto& source : sources_) ended |= source->end_work(session_id);
  return ended;
}

std::vector<SharedMessage> ToolSources::missed_reports(const SessionPlace& session,
                                                       const SessionStorage& conversation) const {
  std::vector<SharedMessage> reports;
  for (const auto& source : sources_)
    std::ranges::move(source->missed_reports(session, conversation), std::back_inserter(reports));
  return reports;
}

// The loop keeps the list from notes() alive until it ends, so the note can be moved out of it.
ToolNote ToolSources::note(std::string_view name) const {
  for (ToolNote& note : notes())
    if (note.name == name) return std::move(note);
  return {.name = std::string(name)};
}

Names ToolSources::usual_tools(const AgentPaths& paths, const std::string& cwd,
                               const AgentSessionOptions& options) const {
  // Taken as it stands, without a look at the settings: an empty list means no tools at all.
  if (options.tools) return *options.tools;
  // The settings choose among the built-in tools, and may name others.
  Names names = load_default_tools(paths, cwd);
  // Tools from other sources are added without being asked for, but a built-in one that the
  // settings leave out stays out. If the settings name a and b, and another source has b and c,
  // the result is a, b, c.
  for (const ToolNote& note : notes())
    if (!builtin_tool_by_name(note.name) && !holds(names, note.name)) names.push_back(note.name);
  return names;
}

std::string ToolSources::system_prompt(const AgentPaths& paths, const std::string& cwd, const Names& tools,
                                       const SystemPromptOptions& options, const CancelToken& cancel) const {
  // Gathered once for all names, where note() would ask every source again for each name.
  const std::vector<ToolNote> known = notes();
  std::vector<ToolNote> active;
  for (const std::string& name : tools) {
    const auto found = std::ranges::find(known, name, &ToolNote::name);
    // A name that no source knows still gets into the prompt, as a note with nothing but the name.
    // The order is that of `tools`.
    active.push_back(found == known.end() ? ToolNote{.name = name} : *found);
  }
  return build_system_prompt(paths, cwd, active, options, cancel);
}

Equipment::Equipment(const ToolSources& sources, ToolSession session, std::optional<Names> chosen,
                     const CancelToken& cancel)
    : sources_(sources), session_(std::move(session)) {
  std::vector<Group> groups;
  // A source without any tools gets a group too, or the indexes of groups and sources would no
  // longer agree.
  for (const auto& source : sources_.all())
    groups.push_back({.tools = source->tools(session_), .late = source->late_tools(session_)});
  state_.with([&](State& state) { state.groups = std::move(groups); });
  choose(std::move(chosen), cancel);
}

Names Equipment::usual_tools() const {
  return sources_.usual_tools(session_.paths, session_.place.cwd, session_.options);
}

void Equipment::choose(std::optional<Names> names, const CancelToken& cancel) {
  Names usual = usual_tools();
  // Asked before the prompt is built. If the search path becomes whole in the meantime, the prompt
  // still counts as early and is built once more; asked afterwards, a prompt that lacks something
  // could pass as complete.
  const bool is_early = !is_search_path_whole();
  std::string prompt = build_prompt(names ? *names : usual, &session_.workspace_roots, cancel);
  // All four change under one lock, so apply_to cannot pair the names of one choice with the
  // prompt of another.
  state_.with([&](State& state) {
    state.chosen = std::move(names);
    state.usual = std::move(usual);
    state.system_prompt = std::move(prompt);
    state.prompt_is_early = is_early;
  });
}

// With null for `readable`, as newer() passes it, a prompt is built for comparison only and the
// agent's workspace roots are not handed on.
std::string Equipment::build_prompt(const Names& tools, AllowedRoots* readable,
                                    const CancelToken& cancel) const {
  SystemPromptOptions options = session_.options.prompt;
  options.readable = readable;
  return sources_.system_prompt(session_.paths, session_.place.cwd, tools, options, cancel);
}

bool Equipment::complete_prompt(const CancelToken& cancel) {
  if (!state_.with([](const State& state) { return state.prompt_is_early; })) return false;
  await_search_path(cancel);
  // Asked again instead of taken for granted, because a cancelled wait can end before the search
  // path is whole. The flag then stays set and the next call tries again.
  const bool is_early = !is_search_path_whole();
  // Copied out so that the prompt can be built without the lock. The copy of the choice later
  // shows whether somebody has chosen anew meanwhile.
  const auto [chosen, usual] =
      state_.with([](const State& state) { return std::pair(state.chosen, state.usual); });
  std::string prompt = build_prompt(chosen ? *chosen : usual, &session_.workspace_roots, cancel);
  return state_.with([&](State& state) {
    if (state.chosen != chosen) return false;  // and has a prompt of its own
    state.system_prompt = std::move(prompt);
    state.prompt_is_early = is_early;
    return true;
  });
}

// Without a choice, every group that has late tools is asked for. With one, at least one chosen
// name must be possible in the group, so an empty choice asks for none. The test for null comes
// first, since is_included uses the pointer.
bool Equipment::is_chosen(const State& state, const Group& group) {
  const auto is_included = [&](const std::string& name) { return group.late->may_include(name); };
  return group.late && (!state.chosen || std::ranges::any_of(*state.chosen, is_included));
}

// Works on a list taken under the lock, whose shared pointers keep the late tools alive even if
// end_late_tools or close drops them during the fetch. When a fetch fails, the groups that joined
// before it stay joined. A group that is fetched again keeps its first origin until end_late_tools
// clears it.
Result<bool> Equipment::fetch_late_tools(Late which, const CancelToken& cancel) {
  struct Wanted {
    size_t group;
    std::shared_ptr<LateTools> late;
    std::optional<std::string> origin;
  };
  auto wanted = state_.with([&](const State& state) {
    std::vector<Wanted> wanted;
    for (size_t i = 0; i < state.groups.size(); ++i) {
      const Group& group = state.groups[i];
      if (group.late && (which == Late::all || is_chosen(state, group)))
        wanted.push_back({i, group.late, group.origin});
    }
    return wanted;
  });
  bool changed = false;
  for (auto& [group, late, origin] : wanted) {
    // Before they are: what changes meanwhile is new.
    if (!origin) origin = sources_.all()[group]->late_origin(session_);
    auto tools = TRY(late->fetch(cancel));
    changed |= state_.with([&](State& state) {
      Group& joining = state.groups[group];
      // close() leaves null here and end_late_tools another object, so tools fetched from what has
      // ended are dropped.
      if (joining.late != late) return false;  // ended meanwhile
      joining.origin = std::move(origin);
      // The new list is stored either way; only a difference from the former one counts as a
      // change.
      return std::exchange(joining.joined, tools) != tools;
    });
  }
  return changed;
}

void Equipment::end_late_tools() {
  std::vector<std::shared_ptr<LateTools>> anew;
  for (const auto& source : sources_.all()) anew.push_back(source->late_tools(session_));
  // Those of before may wait for their end, so they go when the lock is free again.
  state_.with([&](State& state) {
    for (size_t i = 0; i < anew.size(); ++i) {
      // A group that close() has emptied stays empty, so tools that take a while do not come back
      // after closing.
      if (!state.groups[i].late) continue;
      std::swap(state.groups[i].late, anew[i]);
      state.groups[i].joined.clear();
      state.groups[i].origin.reset();
    }
  });
}

// Describes the equipment twice, as the agent has it and as a new agent would get it, and returns
// a hash of the second when they differ. The same news therefore gives the same text each time, by
// which SessionEvents::offer_equipment knows that it has been told. A choice holds for both sides,
// so changed default tools matter only where nobody has chosen.
std::optional<std::string> Equipment::newer(const CancelToken& cancel) const {
  struct Parts {
    Names tools;  // without those that join late
    std::string system_prompt;
    std::map<size_t, std::string> origins;  // of the groups that have joined
    bool operator==(const Parts&) const = default;
  };
  std::optional<Names> chosen;
  bool is_early = false;
  const Parts mine = state_.with([&](const State& state) {
    chosen = state.chosen;
    is_early = state.prompt_is_early;
    Parts parts{.tools = chosen ? *chosen : state.usual, .system_prompt = state.system_prompt};
    // Groups that have not joined yet are left out on both sides: the agent has nothing of them
    // that could be outdated.
    for (size_t i = 0; i < state.groups.size(); ++i)
      if (const Group& group = state.groups[i]; group.origin && is_chosen(state, group))
        parts.origins.emplace(i, *group.origin);
    return parts;
  });
  Parts now{.tools = chosen ? *chosen : usual_tools()};
  // One that is early is put together anew by the next run.
  now.system_prompt = is_early ? mine.system_prompt : build_prompt(now.tools, nullptr, cancel);
  for (const auto& [group, origin] : mine.origins)
    now.origins.emplace(group, sources_.all()[group]->late_origin(session_));
  // After a cancellation the new parts may be incomplete, and a difference would mean nothing.
  if (cancel.cancelled() || now == mine) return std::nullopt;
  std::string text = join(now.tools, " ") + now.system_prompt;
  for (const auto& [group, origin] : now.origins) text += origin;
  return sha256_hex(text);
}

// A choice is returned as it is, even with names whose tools have not joined yet. Otherwise the
// usual names come first, then those joined tools that are not among them.
Names Equipment::active_tools(const State& state) {
  if (state.chosen) return *state.chosen;
  Names names = state.usual;
  for (const Group& group : state.groups)
    for (const SharedTool& tool : group.joined)
      if (!holds(names, tool->name())) names.push_back(tool->name());
  return names;
}

// The settings get the tools of all groups, active or not, and the list of names says which are
// active. Where two have the same name, the earlier group wins, and within a group its own tools
// win over joined ones.
void Equipment::apply_to(HarnessSettings& settings) const {
  state_.with([&](const State& state) {
    settings.tools.clear();
    // No model service takes two tools of one name.
    const auto add = [&](const SharedTool& tool) {
      if (std::ranges::none_of(settings.tools,
                               [&](const auto& other) { return other->name() == tool->name(); }))
        settings.tools.push_back(tool);
    };
    for (const Group& group : state.groups) {
      std::ranges::for_each(group.tools, add);
      std::ranges::for_each(group.joined, add);
    }
    settings.active_tool_names = active_tools(state);
    settings.system_prompt = state.system_prompt;
  });
}

void Equipment::close() {
  // They may wait for their end, so they go when the lock is free again.
  const auto leaving = state_.with([](State& state) {
    std::vector<std::shared_ptr<LateTools>> leaving;
    // Null marks the group as ended for good: fetch_late_tools and end_late_tools pass over it
    // from now on. Tools that have joined stay listed.
    for (Group& group : state.groups) leaving.push_back(std::exchange(group.late, nullptr));
    return leaving;
  });
}

}  // namespace corvid
