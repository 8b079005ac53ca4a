/*
 * Checks which tools and instructions an agent has, when it gets them, and what becomes of
 * messages that arrive around a run. The sources defined here offer a die: one at once, the other
 * when a gate opens. A typical test adds its source before backend() starts the agent, subscribes
 * to the session's events, sends a prompt and waits for "prompt_done". It then reads the request
 * that the scripted model received, since that shows what the agent really had.
 */
#include "core/agent/equipment.h"

#include "agents/fixture.h"
#include "core/mcp/runtime.h"
#include "core/settings/settings.h"
#include "core/settings/tools.h"
#include "core/settings/trust.h"
#include "tools/builtin_tool.h"

namespace corvid::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using Names = std::vector<std::string>;

// Gives the same answer to any arguments, so that its result is easy to find in the request that
// follows. It hands out its definition by reference, and therefore keeps it for as long as it
// lives.
class Dice final : public AgentTool {
 public:
  explicit Dice(std::string name)
      : definition_{.name = std::move(name), .parameters = {{"type", "object"}}} {}
  const Tool& definition() const override { return definition_; }
  AgentToolOutcome execute(const std::string&, const Json&, const CancelToken&,
                           const ToolUpdateSink&) const override {
    return text_result("a six");
  }

 private:
  const Tool definition_;
};

// The note and the tool belong together by the name "roll": the note's text goes into the system
// prompt, the tool into the request's list.
class DiceSource final : public ToolSource {
 public:
  std::vector<ToolNote> notes() const override {
    return {{.name = "roll", .summary = "Roll a die", .guidelines = {"Roll once."}}};
  }
  std::vector<SharedTool> tools(const ToolSession&) const override {
    return {std::make_shared<Dice>("roll")};
  }
};

// Its tool is there once somebody has opened the gate.
class LateSource final : public ToolSource {
 public:
  // Shared by the test, the source and the tools being fetched, whichever of them lives longest.
  // The counter is atomic because a fetch may run on another thread than the test that reads it.
  struct Gate {
    CancelToken open;
    std::atomic<int> fetches = 0;
  };
  explicit LateSource(std::shared_ptr<Gate> gate) : gate_(std::move(gate)) {}

  // A session whose options leave out MCP gets null, which means that there is nothing to wait
  // for.
  std::unique_ptr<LateTools> late_tools(const ToolSession& session) const override {
    class Late final : public LateTools {
     public:
      explicit Late(std::shared_ptr<Gate> gate) : gate_(std::move(gate)) {}
      // Answers from the name alone, before anything is fetched. That is how a run with a choice
      // of "read" can tell that it needn't wait for this source.
      bool may_include(std::string_view name) const override { return name.starts_with("late_"); }
      Result<std::vector<SharedTool>> fetch(const CancelToken& cancel) override {
        ++gate_->fetches;
        const CancelToken woken;
        // Waits for whichever comes first, the gate or the cancellation, by letting both cancel a
        // third token. That token is declared before the two callbacks that refer to it, so it
        // outlives them. Thirty seconds is the longest wait.
        const OnCancel opened(gate_->open, [&] { woken.cancel(); }), stopped(cancel, [&] { woken.cancel(); });
        (void)woken.sleep_for(std::chrono::seconds(30));
        // Cancellation counts even if the gate has opened too. A wait that merely ran out still
        // gives the tool.
        if (cancel.cancelled()) return fail(ErrorKind::cancelled, "cancelled");
        return std::vector<SharedTool>{tool_};
      }

     private:
      const std::shared_ptr<Gate> gate_;
      const SharedTool tool_ = std::make_shared<Dice>("late_roll");
    };
    return session.options.mcp ? std::make_unique<Late>(gate_) : nullptr;
  }

 private:
  const std::shared_ptr<Gate> gate_;
};

Names names_of(const Json& tools) {
  Names names;
  for (const Json& tool : tools.as_array()) names.emplace_back(tool.at("name").get_string());
  return names;
}

TEST_F(AgentsTest, HaveTheToolsOfEverySource) {
  sessions.tool_sources().add(std::make_unique<DiceSource>());
  // Two answers for one run: the first calls the tool, and the second request then carries its
  // result.
  workshop.script.add(ModelReply{{Call{"roll", "{}"}}});
  workshop.script.add(ModelReply{{Say{"Won."}}});
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  command(prompt("Play.").get_object());
  wait_for_event(page, "prompt_done");

  EXPECT_THAT(names_of(request(0).at("tools")),
              UnorderedElementsAre("read", "bash", "edit", "write", "roll"));
  EXPECT_THAT(write_json(request(0).at("system")), HasSubstr("- roll: Roll a die"));
  EXPECT_THAT(write_json(request(1).at("messages")), HasSubstr("a six"));
  // The added tool comes last in the list, after the built-in ones.
  const Json listed = command({{"type", "get_tools"}}).as_array().back();
  EXPECT_EQ(listed.at("name"), "roll");
  EXPECT_EQ(listed.at("active"), true);
  EXPECT_EQ(write_json(listed.at("promptGuidelines")), R"(["Roll once."])");
}

TEST_F(AgentsTest, GetLateToolsWhenARunNeedsThem) {
  const auto gate = std::make_shared<LateSource::Gate>();
  sessions.tool_sources().add(std::make_unique<LateSource>(gate));
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  // Sends a prompt, waits for its end and returns the tools named in the latest request, which is
  // this run's own.
  const auto run = [&] {
    command(prompt("Play.").get_object());
    wait_for_event(page, "prompt_done");
    return names_of(request(workshop.model.request_count() - 1).at("tools"));
  };

  // Somebody's own choice that names none of them.
  command({{"type", "set_tools"}, {"toolNames", {"read"}}});
  EXPECT_THAT(run(), ElementsAre("read"));
  // Nothing was fetched, because may_include() denies the one chosen name. Had the run fetched, it
  // would have hung at the closed gate.
  EXPECT_EQ(gate->fetches, 0);

  // The prompt is there at once, and a run that waits or hasn't begun can be stopped.
  command({{"type", "set_tools"}});
  // Without names, set_tools has taken the choice back, so both runs need the late tools and the
  // gate is still closed. In the first round the prompt's "message_end" shows that the run is
  // under way; in the second the abort follows the prompt directly.
  for (const bool has_begun : {true, false}) {
    command(prompt("Play.").get_object());
    if (has_begun) wait_for_event(page, "message_end");
    command({{"type", "abort"}});
    wait_for_event(page, "prompt_done");
  }
  // The one request is that of the run with "read". Neither of the stopped runs got as far as the
  // model.
  EXPECT_EQ(workshop.model.request_count(), 1);

  gate->open.cancel();
  EXPECT_THAT(run(), Contains("late_roll"));
  command({{"type", "set_tools"}, {"toolNames", {"read"}}});
  EXPECT_THAT(run(), ElementsAre("read"));
  // A late tool can be chosen by name, and then nothing else is offered.
  command({{"type", "set_tools"}, {"toolNames", {"late_roll"}}});
  EXPECT_THAT(run(), ElementsAre("late_roll"));
}

// Whoever is told of a change that is none learns to pass over the next.
TEST_F(AgentsTest, KnowWhetherTheyWouldGetSomethingElse) {
  sessions.tool_sources().add(new_mcp_tool_source());
  const std::string project = workshop.folder / "project";
  const auto servers = [&](const std::string& folder, const char* entries) {
    ASSERT_TRUE(write_file(folder + "/mcp.json", fmt::format(R"({{"mcpServers": {{{}}}}})", entries)));
  };
  const auto agent = backend();
  // Asks whether equipment put together now would differ from what the agent has. The agent takes
  // up nothing in this test, so each answer compares with the same starting point and not with the
  // row before.
  const auto has_news = [&] { return agent->equipment().newer(CancelToken::none()).has_value(); };
  servers(paths.agent_dir, R"("a": {"command": "true"})");
  EXPECT_FALSE(has_news()) << "a run will find the server by itself";
  // Asking for the tools settles what the agent has. A new server was no news before this;
  // afterwards it is, as the row "a server" shows.
  command({{"type", "get_tools"}});

  // Each change stays in force for the rows below, so their order matters. Trusting the project
  // adds its server "b" and is news; taking the trust back leads to the starting point and is
  // none. In the same way "c" in place of "a" is news until "a" returns. Once only "read" is
  // chosen, neither the changed tool settings nor the loss of all servers makes a difference.
  const struct {
    const char* what;
    std::function<void()> change;
    bool is_news;
  } changes[] = {
      {"a server in a project that nobody trusts",
       [&] { servers(project + "/.nimbo", R"("b": {"command": "true"})"); }, false},
      {"no to what nobody has used", [&] { ASSERT_TRUE(set_trust(paths, project, false)); }, false},
      {"yes", [&] { ASSERT_TRUE(set_trust(paths, project, true)); }, true},
      {"no again", [&] { ASSERT_TRUE(set_trust(paths, project, false)); }, false},
      {"a server that is off",
       [&] {
         // A server that is switched off counts as one that isn't there.
         servers(paths.agent_dir, R"("a": {"command": "true"}, "c": {"command": "true", "enabled": false})");
       },
       false},
      {"a server", [&] { servers(paths.agent_dir, R"("c": {"command": "true"})"); }, true},
      {"the old one again", [&] { servers(paths.agent_dir, R"("a": {"command": "true"})"); }, false},
      {"instructions", [&] { ASSERT_TRUE(write_file(project + "/AGENTS.md", "Whistle.")); }, true},
      {"none", [&] { ASSERT_TRUE(remove_file(project + "/AGENTS.md")); }, false},
      {"another tool", [&] { ASSERT_TRUE(set_tool_settings(paths, {{"builtinTools", {"read", "ls"}}})); },
       true},
      {"a choice of one's own", [&] { command({{"type", "set_tools"}, {"toolNames", {"read"}}}); }, false},
      {"a server whose tools aren't chosen", [&] { servers(paths.agent_dir, ""); }, false},
  };
  for (const auto& [what, change, is_news] : changes) {
    change();
    EXPECT_EQ(has_news(), is_news) << what;
  }
}

TEST_F(AgentsTest, KeepWhatPeopleRanWhileTheyWereGettingReady) {
  // Nobody keeps this gate, so it stays closed and the run can't get past its preparations.
  sessions.tool_sources().add(std::make_unique<LateSource>(std::make_shared<LateSource::Gate>()));
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  command(prompt("Play.").get_object());
  // The prompt is in the conversation, while the run still waits for its tools. The command below
  // falls into just that time.
  wait_for_event(page, "message_end");
  command({{"type", "bash"}, {"command", "echo mark"}});
  // Closes the session in the middle of its preparations. The command's output must be in the file
  // all the same; the agent is still held here and can name that file.
  sessions.remove("s");
  EXPECT_THAT(read_file(agent->place().file).value(), HasSubstr(R"("output":"mark\n")"));
}

// A prompt that was accepted runs, whatever the program itself has to say in that moment.
TEST_F(AgentsTest, LoseNoPromptToMessagesOfTheProgram) {
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  // Prompt and report meet at a slightly different moment each time, so many rounds give a rare
  // order a chance to occur.
  for (int i = 0; i < 50; ++i) {
    const Gate both_came;  // the run isn't over before
    workshop.script.add(ModelReply{{both_came, Say{"Yes."}}});
    // False because the agent was at rest and the prompt began a run. The report below finds that
    // run and is queued.
    ASSERT_EQ(agent->prompt("From a person", {}, QueueKind::follow_up), false);
    const auto message = std::make_shared<const AgentMessage>(UserMessage{.content = SharedText("A report")});
    const auto delivered = agent->deliver(message, {});
    ASSERT_TRUE(delivered) << delivered.error().message;
    EXPECT_EQ(delivered->how, Delivered::How::queued);
    both_came.open();
    wait_for_event(page, "prompt_done");
  }
  // The last request holds the whole conversation, so a message that was lost or doubled in any
  // round changes the counts.
  const std::string conversation = write_json(request(workshop.model.request_count() - 1).at("messages"));
  const auto count = [&](std::string_view text) {
    size_t found = 0;
    for (size_t at = 0; (at = conversation.find(text, at)) != std::string::npos; ++at) ++found;
    return found;
  };
  EXPECT_EQ(count("From a person"), 50);
  EXPECT_EQ(count("A report"), 50);
}

TEST_F(AgentsTest, HearTheEndOfATurnBeforeTheNextRequest) {
  workshop.script.add(ModelReply{{Call{"ls", "{}"}}});
  workshop.script.add(ModelReply{{Say{"Done."}}});
  const auto agent = backend();
  int turns = 0;
  agent->on_turn_end([&](const TurnEndEvent&) {
    // Only the first turn gets a message, or each turn would lead to another. It has to be in the
    // second request; if the listener were called after that had been made, the text would be
    // missing there.
    if (++turns == 1)
      (void)agent->harness().steer(
          std::make_shared<const AgentMessage>(UserMessage{.content = SharedText("Come to an end.")}));
  });
  auto page = sessions.events("s")->subscribe();
  command(prompt("Look.").get_object());
  wait_for_event(page, "prompt_done");
  EXPECT_EQ(turns, 2);
  EXPECT_THAT(write_json(request(1).at("messages")), HasSubstr("Come to an end."));
}

TEST_F(AgentsTest, TakeUpChangedSettingsWithTheirNextRun) {
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  // The agent has already started, so it can know of this mode only by reading the settings again
  // for its run.
  ASSERT_TRUE(set_queue_modes(paths, {{"followUpMode", "all"}}));
  for (const char* text : {"one", "two"})
    ASSERT_TRUE(agent->harness().follow_up(
        std::make_shared<const AgentMessage>(UserMessage{.content = SharedText(text)})));
  auto page = sessions.events("s")->subscribe();
  command(prompt("Begin.").get_object());
  wait_for_event(page, "prompt_done");
  // One request for "Begin." and one for both follow-ups together. Taken one at a time they would
  // make three.
  EXPECT_EQ(workshop.model.request_count(), 2);
}

}  // namespace
}  // namespace corvid::test
