// Sessions that run in an external engine, which a scripted program stands in for.
#include <gmock/gmock.h>

#include "base/line_splitter.h"
#include "base/task.h"
#include "program/workshop.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// A workshop whose program starts the scripted engine. The engine's behaviour lies in engine.json,
// which an engine takes up when it starts: a test calls tell() before the engine in question
// starts, and let() creates the file that a waiting step is named after. The log beside the script
// shows afterwards which engines were started.
struct EngineWorkshop : Workshop {
  ProgramOptions program() const {
    ProgramOptions options = Workshop::program();
    // This assignment replaces the whole environment that the base class may have set, so a
    // variable needed from there has to be repeated here.
    options.environment = {
        {"CORVID_NIMBO_CLI", parent_path(absolute_normalized_path("/proc/self/exe")) + "/scripted-engine"},
        {"CORVID_AGENT_EXTENSION", folder / "agent/settings.json"},  // any file serves
        {"ENGINE_SCRIPT", folder / "engine.json"}};
    return options;
  }

  // Writes an empty list, so that a script is there before the first engine starts. Without rows
  // an engine does its usual: it repeats what was said to it and what came before.
  EngineWorkshop() { tell({}); }
  /// What engines do that start from now on, as JSON rows.
  void tell(std::string_view rows) const {
    write_file(folder / "engine.json", fmt::format("[{}]", rows)).value();
  }
  /// Lets a step go on that waits for this.
  void let(std::string_view name) const { write_file(folder / name, "").value(); }

  /// The engines started so far: their process ids.
  std::vector<int64_t> engines() const {
    // The log holds other rows besides the starts. Those with "arguments" are the starts, one for
    // each engine, so the size of the result tells how many there have been.
    std::vector<int64_t> ids;
    LineSplitter lines([&](std::string_view line) {
      const Json about = parse_json(line).value();
      if (find_member(about, "arguments")) ids.push_back(about.at("engine").as_int64());
    });
    // No log yet means that no engine has started, which gives an empty list and no failure.
    lines.add(read_file(folder / "engine.json.log").value_or(""));
    return ids;
  }
};

/// Reads on until a reply says this.
void hear(StreamClient& page, std::string_view text) {
  // The text is sought in the written JSON, so a line break in it must be given in its escaped
  // form, as "\\n" in a C++ literal. There is no limit here: a text that never comes keeps the
  // loop reading.
  while (!write_json(page.event("message_update")).contains(text)) {
  }
}

// Follows one run from prompt to end, then a second one that is aborted. The named waits hold the
// engine at known points, so that each request of the test meets the run in the intended state.
TEST(Engine, WorksForAPageAsOurOwnAgentDoes) {
  const EngineWorkshop workshop;
  // The rows for prompts are used up in order: "Look!" gets the first and "Go on" the second.
  // Nothing ever creates the file "never", so the second run can end by the abort alone.
  workshop.tell(
      R"({"at": "prompt", "do": [{"answer": {"data": {"queued": false}}}, {"say": "Let me"}, {"wait": "half"},
      {"more": " see."}, {"call": {"tool": "read", "arguments": {"path": "a"}}}, {"wait": "steered"},
      {"result": "an a"}, {"say": "One it is."}]},
      {"at": "prompt", "do": [{"answer": {}}, {"say": "This takes long"}, {"wait": "never"}]})");
  // The script must be written before this point, since new_session() already starts an engine.
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  EXPECT_EQ(program.post(url, prompt("Look!")).body, R"({"success":true,"data":{"queued":false}})");
  EXPECT_TRUE(page.event("user_message_entry").at("entryId").is_string());
  // The first half must have reached the page before the engine may go on; otherwise the test
  // could not tell a streamed text from one that came whole.
  hear(page, "Let me");
  workshop.let("half");
  EXPECT_EQ(page.event("tool_execution_start").at("args"), Json({{"path", "a"}}));
  // The tool call is still open here, as its result waits for "steered", so the session has to
  // count as running.
  EXPECT_THAT(program.get("/api/agent/running").body, HasSubstr(R"("runningSessionIds":[")" + session));
  program.post(url, prompt("Only the a", "steer"));
  // Reading the queue's event before letting the engine go on makes sure that the steering message
  // arrived during the tool call.
  EXPECT_THAT(write_json(page.event("queue_update")), HasSubstr("Only the a"));
  workshop.let("steered");
  EXPECT_THAT(write_json(page.event("tool_execution_end")), HasSubstr("an a"));
  EXPECT_EQ(page.event("prompt_done").at("aborted"), false);
  // Asks for the stored conversation and not for the events: the final answer must have got there
  // too.
  EXPECT_THAT(program.get("/api/sessions/" + session + "/context").body, HasSubstr("One it is."));

  // The change has to show in the state that the program gives out, not just in the answer to this
  // command.
  program.post(url, {{"type", "set_model"}, {"provider", "other"}, {"modelId", "b-model"}});
  EXPECT_EQ(program.get(url).json().at("state").at("model").at("id"), "b-model");
  program.post(url, prompt("Go on"));
  hear(page, "This takes long");
  program.post(url, {{"type", "abort"}});
  EXPECT_EQ(page.event("prompt_done").at("aborted"), true);
}

// The engine dies with two things open, a run and an unanswered command. Both must come to an end,
// and the next prompt must find an engine that knows the conversation.
TEST(Engine, GoesOnInTheSameConversationAfterItsEngineDied) {
  const EngineWorkshop workshop;
  // The event "asked" tells the test that the command has reached the engine. Without it the
  // engine might die before the command was waiting there.
  workshop.tell(R"({"at": "get_tools", "do": [{"send": {"type": "asked"}}, {"wait": "never"}]},
      {"at": "prompt", "do": [{"answer": {}}, {"say": "I am"}, {"wait": "death"}, {"exit": 3}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post(url, prompt("Who are you?"));
  page.event("message_update");
  // Lives outside the block because the client's task writes to it; it may be read once the block
  // has ended and the task with it.
  Answer waiting;
  {
    TaskGroup client;
    (void)client.start("client", [&] { waiting = program.post(url, {{"type", "get_tools"}}); });
    page.event("asked");
    // Has to come before the death: the next engine takes up the script when it starts, and with
    // the old rows it would die on its prompt again.
    workshop.tell("");
    workshop.let("death");
  }
  EXPECT_EQ(page.event("prompt_error").at("errorMessage"), "nimbo rpc process exited");
  page.event("prompt_done");
  page.event("session_shutdown");
  // The command that was waiting gets an error, and its client is not left hanging.
  EXPECT_EQ(waiting.status, 500);
  EXPECT_EQ(program.get(url).json().at("running"), false);

  EXPECT_EQ(program.post(url, prompt("Are you back?")).status, 200);
  // The new engine knows the question that its predecessor was asked, so the conversation outlived
  // the process.
  hear(page, "Before that came: Who are you?");
  // The one that died and the one that the prompt started.
  EXPECT_EQ(workshop.engines().size(), 2);
}

// Here the engine takes the abort but never acts on it. The program still has to report the run as
// aborted, and the session must stay usable.
TEST(Engine, IsEndedWhenItDoesNotEndItsRun) {
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "prompt", "do": [{"answer": {}}, {"say": "On and on"}, {"wait": "never"}]},
      {"at": "abort", "do": [{"wait": "never"}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post(url, prompt("Talk."));
  hear(page, "On and on");
  // Meant for the engine that follows. The present one keeps to the rows it started with and so
  // goes on ignoring the abort.
  workshop.tell("");
  EXPECT_EQ(program.post(url, {{"type", "abort"}}).status, 200);
  EXPECT_EQ(page.event("prompt_done").at("aborted"), true);
  program.post(url, prompt("Are you back?"));
  // An answer that knows the earlier prompt shows that ending the engine did not cost the session
  // its history.
  hear(page, "Before that came: Talk.");
}

TEST(Engine, ThatHangsAtItsStartHoldsUpNoOtherSessionOfThePage) {
  const EngineWorkshop workshop;
  std::string hanging, other;
  {
    // Both sessions are made while engines still start normally. The block ends this program, so
    // that the next one has to start an engine anew for the first session.
    const Program program(workshop.program());
    hanging = new_session(program, workshop, "rpc");
    other = new_session(program, workshop);
  }
  workshop.tell(R"({"at": "start", "do": [{"wait": "never"}]})");
  const Program program(workshop.program());
  StreamClient page(program);
  // The page sends everything over one connection, the hanging session first. If its messages were
  // worked off strictly one after another, nothing for the other session would get through.
  page.send({{"op", "sub"}, {"id", 1}, {"channel", "agent:" + hanging}});
  page.send({{"op", "cmd"}, {"channel", "agent:" + hanging}, {"payload", {{"type", "get_state"}}}});
  page.send({{"op", "sub"}, {"id", 2}, {"channel", "agent:" + other}});
  // The first confirmation to arrive is that of the second subscription, though the first was sent
  // earlier.
  EXPECT_EQ(page.next("sub_ok").at("id"), 2);
  page.send({{"op", "cmd"}, {"channel", "agent:" + other}, {"payload", {{"type", "get_state"}}}});
  EXPECT_EQ(page.next("cmd_result").at("channel"), Json("agent:" + other));
}

TEST(Engine, IsWokenOnceByCommandsThatComeTogether) {
  const EngineWorkshop workshop;
  std::string session;
  {
    const Program program(workshop.program());
    session = new_session(program, workshop, "rpc");
  }
  // Written after the session was made, since making it needs an engine that starts without
  // waiting.
  workshop.tell(R"({"at": "start", "do": [{"wait": "morning"}]})");
  const Program program(workshop.program());
  // Has its full size from the beginning: the tasks keep references to the elements, which growing
  // the vector would break.
  std::vector<Answer> answers(4);
  {
    TaskGroup clients;
    for (Answer& answer : answers)
      (void)clients.start("client",
                          [&] { answer = program.post("/api/agent/" + session, {{"type", "get_state"}}); });
    workshop.let("morning");
  }
  // Each of the four clients gets a state that names the session, including those for whom no
  // engine of their own was started.
  for (const Answer& answer : answers) EXPECT_THAT(answer.body, HasSubstr(session));
  EXPECT_EQ(workshop.engines().size(), 2);  // one of them before
}

// A fork through the agent gives the session's watchers a shutdown and its caller a new id. After
// that the old and the new session must both work, sharing what came before the fork and nothing
// after it.
TEST(Engine, MovesToAnotherSessionWhileClientsWatch) {
  const EngineWorkshop workshop;
  const Program program(workshop.program());
  const std::string old = new_session(program, workshop, "rpc");
  StreamClient page(program);
  page.subscribe("agent:" + old);
  program.post("/api/agent/" + old, prompt("One."));
  // The fork waits until the first prompt is settled, so that "One." and its answer belong to both
  // sessions.
  page.event("agent_settled");
  const Answer forked = program.post("/api/agent/" + old, {{"type", "fork"}});
  const std::string id(forked.json().at("data").at("newSessionId").as_string());
  EXPECT_NE(id, old);
  page.event("session_shutdown");

  // Both go on, each in its own engine, and neither hears of the other.
  StreamClient other(program);
  other.subscribe("agent:" + id);
  program.post("/api/agent/" + id, prompt("Two."));
  // What came before "Two." is the answer to "One.", so the fork carried the conversation along.
  hear(other, "You said: Two.\\n\\nBefore that came: You said: One.");
  program.post("/api/agent/" + old, prompt("Three."));
  // Names "One." as the message before and not "Two.", which was said in the other session alone.
  hear(page, "You said: Three.\\n\\nBefore that came: You said: One.");
  // One was there before the fork, so keeping both sessions going took one more and not two.
  EXPECT_EQ(workshop.engines().size(), 2);

  // This path makes a copy and notes where it came from: the relation has to name the session that
  // was copied.
  const Json copy = program.post("/api/sessions/" + id + "/fork", JsonObject()).json();
  EXPECT_NE(copy.at("sessionId"), Json(id));
  EXPECT_EQ(copy.at("session").at("relation").at("originSessionId"), Json(id));
}

// Copying a session in the middle of a run must not take the run away from its watchers, unlike a
// fork through the agent, after which they hear a shutdown.
TEST(Engine, StaysWithThoseWhoWatchItsRun) {
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "prompt", "do": [{"answer": {}}, {"say": "This takes"}, {"wait": "copied"},
      {"more": " long."}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc");
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Go."));
  hear(page, "This takes");
  const Json copy = program.post("/api/sessions/" + session + "/fork", JsonObject()).json();
  EXPECT_NE(copy.at("sessionId"), Json(session));
  // The engine may finish its sentence once the copy exists, so the rest surely comes after the
  // copying.
  workshop.let("copied");
  hear(page, "This takes long.");
}

// Nobody else could tell it so.
TEST(Engine, HasOnlyTheChosenToolsAfterItsDeathWithoutAnExtension) {
  // The empty list of tools reaches the engine as an argument of its command line. An engine that
  // replaces a dead one has to get it again, or it would start with its usual tools.
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "prompt", "do": [{"exit": 3}]})");
  ProgramOptions options = workshop.program();
  // Done on a copy of the options, so the program starts as it would where no extension is set up.
  std::erase_if(options.environment,
                [](const auto& variable) { return variable.first == "CORVID_AGENT_EXTENSION"; });
  const Program program(options);
  const Answer made = program.post(
      "/api/agent/new",
      {{"cwd", workshop.folder / "project"}, {"type", "ensure_session"}, {"toolNames", JsonArray()}});
  const std::string url = "/api/agent/" + std::string(made.json().at("sessionId").as_string());
  // The engine exits in place of answering, so the prompt fails and no engine is left for the
  // session.
  EXPECT_EQ(program.post(url, prompt("Go.")).status, 500);
  workshop.tell("");
  EXPECT_EQ(program.post(url, prompt("Go.")).status, 200);
  EXPECT_EQ(workshop.engines().size(), 2);
  const std::string log = read_file(workshop.folder / "engine.json.log").value();
  // The first and the last place differ only if the argument is there at least twice. Were it
  // missing altogether, both searches would give npos and the check would fail as well.
  EXPECT_NE(log.find("--no-tools"), log.rfind("--no-tools"));
}

TEST(Engine, IsFollowedToASessionWhoseFileComesLater) {
  const EngineWorkshop workshop;
  // The first question for the state gets the usual answer. The one after the clone names another
  // session, with a file that does not exist.
  workshop.tell(R"({"at": "get_state", "do": [{"usual": true}]}, {"at": "clone", "do": [{"answer": {}}]},
      {"at": "get_state", "do": [{"answer": {"data": {"sessionId": "later", "sessionFile": "/none.jsonl"}}}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc");
  // The new id is passed on at once, while the session is null because there is no file to read it
  // from.
  EXPECT_EQ(program.post("/api/sessions/" + session + "/fork", JsonObject()).body,
            R"({"sessionId":"later","session":null})");
}

// The engine reports two user messages first and writes them to the session's file later. The page
// must then learn the id of each entry, in the right order, although an older message has the same
// words.
TEST(Engine, MayWriteQuestionsAfterItHasToldOfThem) {
  const EngineWorkshop workshop;
  const auto question = [](int time) {
    return Json{{"role", "user"}, {"content", {{{"type", "text"}, {"text", "Go on"}}}}, {"timestamp", time}};
  };
  // Makes one step of the script, which sends the page's message as ended with the given time.
  const auto told = [&](int time) {
    return write_json({{"send", {{"type", "message_end"}, {"message", question(time)}}}});
  };
  // The second prompt reports the times 5 and 6, waits, and then appends the prepared entries to
  // the session's file. The paths begin at the project's folder, next to which the agent's folder
  // lies.
  workshop.tell(R"({"at": "prompt", "do": [{"usual": true}]}, {"at": "prompt", "do": [{"answer": {}}, )" +
                told(5) + "," + told(6) + R"(, {"wait": "told"},
      {"shell": "tee -a ../agent/sessions/*/* < ../entries > ../copy"}, {"wait": "never"}]})");
  // The first one is stored with another time.
  std::string entries;
  // The times stored are 1 and 6 against the 5 and 6 reported: the second pair matches exactly,
  // the first in its words alone.
  for (const auto& [id, time] : {std::pair("first", 1), {"second", 6}})
    entries += write_json({{"type", "message"}, {"id", id}, {"message", question(time)}}) + "\n";
  write_file(workshop.folder / "entries", entries).value();
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc");
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Go on"));
  // Reads past the events of the first run, whose own entry would otherwise be taken for one of
  // those below.
  page.event("prompt_done");
  program.post("/api/agent/" + session, prompt("Go on"));  // in the same words
  // The file must not be written before the message was reported, as that order is what is tested.
  page.event("message_end");
  workshop.let("told");
  EXPECT_EQ(page.event("user_message_entry").at("entryId"), "first");
  EXPECT_EQ(page.event("user_message_entry").at("entryId"), "second");
}

// A question of the engine goes to all who watch, also to those who come later, and stays open
// until one answer closes it for everybody.
TEST(Engine, AsksTheUserUntilSomeoneAnswers) {
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "prompt", "do": [{"answer": {}}, {"say": "May I?"},
      {"ask": {"id": "q", "method": "confirm", "title": "Delete it?"}}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient one(program), two(program);
  for (StreamClient* page : {&one, &two}) page->subscribe("agent:" + session);
  program.post(url, prompt("Clean up."));
  for (StreamClient* page : {&one, &two})
    EXPECT_EQ(page->event("extension_ui_request").at("title"), "Delete it?");
  // Sessions that wait for a person are listed apart, so the list must hold this one while the
  // question is open and be empty afterwards.
  const auto waiting = [&] { return program.get("/api/agent/running").json().at("awaitingInputSessionIds"); };
  EXPECT_EQ(waiting(), Json(JsonArray{session}));
  StreamClient late(program);
  late.subscribe("agent:" + session);
  // The subscription itself brings the open question along: no further event is waited for here.
  EXPECT_EQ(late.events().back().at("data").at("title"), "Delete it?");

  // The id has to be that of the question, "q". The answer comes by plain request and from none of
  // the three pages, yet all of them must close the question.
  program.post(url, {{"type", "extension_ui_response"}, {"id", "q"}, {"confirmed", true}});
  for (StreamClient* page : {&one, &two, &late}) page->event("extension_ui_closed");
  EXPECT_EQ(waiting(), Json(JsonArray()));
}

// One session changes its backend twice. Each side must see what was said under the other, which
// the texts it is given or answers with show.
TEST(Engine, HandsAConversationToTheNativeAgentAndBack) {
  const EngineWorkshop workshop;
  // One reply is enough, as the native agent is asked once; the other two prompts go to the
  // engine.
  workshop.script.add(ModelReply{{Say{"The native answer."}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post(url, prompt("First."));
  // The change waits for the run to settle, because it may be refused while one is under way.
  page.event("agent_settled");
  const auto move_to = [&](std::string_view backend) {
    const Answer answer = program.post(url, {{"type", "set_backend"}, {"backend", backend}});
    EXPECT_EQ(answer.status, 200) << answer.body;
  };
  move_to("quick");
  program.post(url, {{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "a-model"}});
  program.post(url, prompt("Second."));
  page.event("prompt_done");
  // The native agent's first request to its model already holds the engine's answer, followed by
  // the new prompt.
  EXPECT_THAT(workshop.model.request(0)->body, AllOf(HasSubstr("You said: First."), HasSubstr("Second.")));
  move_to("rpc");
  program.post(url, prompt("Third."));
  hear(page, "Before that came: The native answer.");
}

// One thread asks without pause while the other changes the backend 20 times. No question may be
// refused, lost, stored twice or put out of order by a change.
TEST(Engine, TakesTurnsWithTheNativeAgentWhilePromptsArrive) {
  const EngineWorkshop workshop;
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient pages[]{StreamClient(program), StreamClient(program), StreamClient(program)};
  for (StreamClient& page : pages) page.subscribe("agent:" + session);
  // Shared by both threads: the asking one counts its finished questions, the other waits for the
  // count to move.
  std::atomic<size_t> asked = 0;
  {
    TaskGroup person;
    (void)person.start("person", [&] {
      // The end of the block cancels the token and waits. As it is looked at between questions
      // alone, one that was begun is still finished and counted.
      for (; !person.token().cancelled(); ++asked) {
        const Answer answer = program.post(url, prompt(fmt::format("Question {}.", asked.load())));
        EXPECT_EQ(answer.status, 200) << answer.body;
        // The next question waits until all three pages have heard the end of this one.
        for (StreamClient& page : pages) page.event("prompt_done");
      }
    });
    size_t asked_before = 0;
    // Counts accepted changes alone. Even numbers choose "quick" and odd ones "rpc", so each
    // accepted change is a real one, beginning from the engine that the session was made with.
    for (int changes = 0; changes < 20;) {
      const Answer answer =
          program.post(url, {{"type", "set_backend"}, {"backend", changes % 2 ? "rpc" : "quick"}});
      // A conflict is the one refusal allowed here. The same change is then tried again, since the
      // count has not moved.
      if (answer.status != 200) {
        EXPECT_EQ(answer.status, 409) << answer.body;
        continue;
      }
      // Before the next change the count of questions must have moved on from the one last seen,
      // so that changes and questions alternate and do not come in one burst.
      ++changes;
      while (asked == asked_before) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      asked_before = asked;
    }
  }
  std::vector<std::string> questions, expected;
  // The count is final here, as the asking thread has ended. With 3 questions the list would run
  // from "Question 0." to "Question 2.".
  for (size_t i = 0; i < asked; ++i) expected.push_back(fmt::format("Question {}.", i));
  const Json state = program.post(url, {{"type", "get_state"}}).json();
  LineSplitter lines([&](std::string_view line) {
    const Json entry = parse_json(line).value();
    // Entries without a message, or with one of another role, are left out, so the list holds the
    // user's words in the order of the file.
    const Json& message = member_or_null(entry, "message");
    if (string_member(message, "role") != "user") return;
    const Json& content = message.at("content");  // the engine writes mere texts
    questions.emplace_back((content.is_string() ? content : content.at(0).at("text")).as_string());
  });
  lines.add(read_file(std::string(state.at("data").at("sessionFile").as_string())).value());
  EXPECT_EQ(questions, expected);
}

// An engine that never finishes starting blocks one prompt. Meanwhile other sessions must work,
// and the blocked one can be moved to the native agent.
TEST(Engine, KeepsNobodyWaitingWhileItHangsAtItsStart) {
  const EngineWorkshop workshop;
  std::string session;
  {
    const Program program(workshop.program());
    session = new_session(program, workshop, "rpc");
  }
  workshop.tell(R"({"at": "start", "do": [{"deaf": true}, {"wait": "never"}]})");
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const Program program(workshop.program());
  TaskGroup client;
  Answer waiting;
  (void)client.start("client", [&] { waiting = program.post("/api/agent/" + session, prompt("Hello?")); });
  // Goes on once the session counts as running, which means that the prompt has arrived and is
  // being held up by the engine's start.
  while (program.get("/api/agent/" + session).json().at("running") == Json(false)) {
  }
  const std::string other = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + other);
  program.post("/api/agent/" + other, prompt("Hello?"));
  page.event("prompt_done");
  // Our own agent takes over, with the prompt that had waited for the engine.
  EXPECT_EQ(program.post("/api/agent/" + session, {{"type", "set_backend"}, {"backend", "quick"}}).status,
            200);
  // The answer is written by the other thread, so it may be read only after this wait.
  client.wait();
  EXPECT_EQ(waiting.status, 200) << waiting.body;
}

// Sends the program output that breaks the protocol in several ways: text that is no JSON, a very
// long line, answers to nobody and an answer given twice. Commands must still be answered and
// proper events still passed on.
TEST(Engine, MaySayWhateverItLikes) {
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "get_tools", "do": [{"bytes": "\u00ff\n"}, {"hang_up": true}, {"usual": true}]},
      {"at": "prompt", "do": [{"errors": 3000000}, {"bytes": "no JSON\r\n\u00ff\n"}, {"long_line": 16777216},
      {"answer": {"id": "nobody"}}, {"answer": {}}, {"answer": {}}, {"bytes": "{\"type\":\"odd\"}\r\n"},
      {"bytes": "{\"type\":\"last\"}"}, {"exit": 0}]})");
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop, "rpc"), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  EXPECT_THAT(program.post(url, {{"type", "get_tools"}}).body, HasSubstr("A tool of the engine"));
  EXPECT_EQ(program.post(url, prompt("Speak.")).status, 200);
  // This event ends in CR and LF; the one after it has no line end at all, as the engine exits
  // right behind it. Both must reach the page before the shutdown.
  page.event("odd");
  page.event("last");
  page.event("session_shutdown");
}

// If the engine refuses the model asked for, no session may begin with another: the caller gets
// the engine's own words, and the message is not answered.
TEST(Engine, BeginsWithTheChosenModelOrNotAtAll) {
  const EngineWorkshop workshop;
  workshop.tell(R"({"at": "set_model", "do": [{"answer": {"success": false, "error": "No such model"}}]})");
  const Program program(workshop.program());
  const Answer refused = program.post("/api/agent/new", {{"cwd", workshop.folder / "project"},
                                                         {"provider", "a"},
                                                         {"modelId", "b"},
                                                         {"message", "Who are you?"}});
  EXPECT_EQ(refused.body, R"({"error":"No such model"})");
  // The engine had already been started when it refused, so an empty list shows that it was not
  // kept.
  EXPECT_EQ(program.get("/api/agent/debug").json().at("nimboRpc"), Json(JsonArray()));
}

TEST(Engine, LeavesNothingRunning) {
  // The program's end looks for processes that it has left.
  const EngineWorkshop workshop;
  // Besides the engine there is a child of its own in the background, which has to go as well.
  workshop.tell(R"({"at": "start", "do": [{"deaf": true}, {"shell": "sleep 1000 &"}]})");
  {
    const Program program(workshop.program());
    const std::string deleted = new_session(program, workshop, "rpc");
    EXPECT_EQ(program.ask({.method = "DELETE", .url = "/api/sessions/" + deleted}).status, 200);
    // By the time the deletion is answered the process must be gone already, as nothing is waited
    // for here.
    EXPECT_FALSE(exists(fmt::format("/proc/{}", workshop.engines().at(0))));
    // This session stays open, so its engine is left for the program to end when the block closes.
    new_session(program, workshop, "rpc");
  }
  workshop.tell(R"({"at": "start", "do": [{"deaf": true}]})");
  Program killed(workshop.program());
  new_session(killed, workshop, "rpc");
  // SIGKILL cannot be caught, so none of the program's own clean-up runs, and the engine's end
  // must not depend on it.
  killed.end(SIGKILL);
}

}  // namespace
}  // namespace corvid::test
