// What an agent works with: its tools and its system prompt, made of what the session's options, its own
// choice and the settings say. The one place that puts them together.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "core/agent/tool_source.h"
#include "harness/harness.h"

namespace corvid {

/// All sources of tools: the built-in ones first. Complete before the first agent starts.
class ToolSources {
 public:
  ToolSources();
  void add(std::unique_ptr<ToolSource> source) { sources_.push_back(std::move(source)); }

  const std::vector<std::unique_ptr<ToolSource>>& all() const { return sources_; }

  /// The tools of a session that nobody has chosen any for.
  std::vector<std::string> usual_tools(const AgentPaths& paths, const std::string& cwd,
                                       const AgentSessionOptions& options = {}) const;
  /// For a session with these tools.
  std::string system_prompt(const AgentPaths& paths, const std::string& cwd,
                            const std::vector<std::string>& tools, const SystemPromptOptions& options = {},
                            const CancelToken& cancel = CancelToken::none()) const;
  /// Asks every source, as ToolSource::end_work.
  bool end_work(const std::string& session_id) const;
  /// Of every source, as ToolSource::missed_reports.
  std::vector<SharedMessage> missed_reports(const SessionPlace& session,
                                            const SessionStorage& conversation) const;
  /// Only the name where no source knows more.
  ToolNote note(std::string_view name) const;

 private:
  std::vector<ToolNote> notes() const;

  std::vector<std::unique_ptr<ToolSource>> sources_;
};

/// The equipment of one agent. Any thread may call.
class Equipment {
 public:
  using Names = std::vector<std::string>;

  /// `chosen` is what somebody has chosen for the session, if they have. Who cancels it must not use it.
  Equipment(const ToolSources& sources, ToolSession session, std::optional<Names> chosen,
            const CancelToken& cancel);

  Names usual_tools() const;
  ToolNote note(std::string_view name) const { return sources_.note(name); }

  /// Without names the session has the usual tools again, with all that join later.
  void choose(std::optional<Names> names, const CancelToken& cancel);

  enum class Late : uint8_t { as_chosen, all };
  /// Gets the tools that take a while: those that the choice asks for, or all. False when there was nothing
  /// new. Fails only when cancelled.
  Result<bool> fetch_late_tools(Late which, const CancelToken& cancel);

  /// Ends what the tools that take a while have started. Whoever needs them gets them anew.
  void end_late_tools();

  /// Before each run: an agent that was opened before the search path was whole lacks the engine's
  /// documentation in its prompt. False when there was nothing new.
  bool complete_prompt(const CancelToken& cancel);

  /// What an agent that began now would get in place of this, in short; nothing when it would get the same.
  /// Reads files, and connects to nothing.
  std::optional<std::string> newer(const CancelToken& cancel) const;

  /// Enters tools and system prompt as they are now.
  void apply_to(HarnessSettings& settings) const;

  /// Ends what the agent's tools have started.
  void close();

 private:
  struct Group {  // of one source
    std::vector<SharedTool> tools;
    std::shared_ptr<LateTools> late;  // null: none, or not any more
    std::vector<SharedTool> joined = {};
    std::optional<std::string> origin = {};  // of those that have joined; see ToolSource::late_origin
  };
  struct State {
    std::vector<Group> groups;
    std::optional<Names> chosen;
    Names usual;
    std::string system_prompt;
    bool prompt_is_early = false;  // see complete_prompt
  };

  static Names active_tools(const State& state);
  /// Whether the choice asks for its late tools.
  static bool is_chosen(const State& state, const Group& group);
  /// `readable` gets what the prompt tells the agent to read.
  std::string build_prompt(const Names& tools, AllowedRoots* readable, const CancelToken& cancel) const;

  const ToolSources& sources_;
  const ToolSession session_;
  Guarded<State> state_;
};

}  // namespace corvid
