// An agent at work in the real program, with a scripted model.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <fstream>

#include "base/text.h"
#include "os/file.h"
#include "program/workshop.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using namespace std::literals;
using testing::HasSubstr;

// The script's answers are used up in order, one for each request to the model. A tool call takes
// two: one that calls and one after the result. So the first prompt makes requests 0 and 1, and
// the question after the restart is request 2.
TEST(Agent, ChangesAFileAndGoesOnAfterARestart) {
  Workshop workshop;
  workshop.script.add(ModelReply{.parts = {Call{"write", R"({"path": "note.txt", "content": "hello"})"}},
                                 .tokens = {.input = 80'000, .cached = 79'000}});
  workshop.script.add(
      ModelReply{.parts = {Say{"The note is written.", 5}}, .tokens = {.input = 90'000, .cached = 0}});
  // Declared outside the block, at whose end the first program stops. The second one is then the
  // only one to work in the same folder.
  std::string session;
  {
    const Program program(workshop.program());
    session = new_session(program, workshop);
    StreamClient page(program);
    // Pages subscribe before the prompt is sent, so that no event is missed. event() reads on to
    // the next one of its type and passes over the others, so the calls must follow the order in
    // which things happen.
    page.subscribe("agent:" + session);
    EXPECT_EQ(page.events()[0].at("data").at("type"), "connected");
    const Answer answer = program.post("/api/agent/" + session, prompt("Write a note."));
    EXPECT_EQ(answer.body, R"({"success":true,"data":{"queued":false}})");

    EXPECT_TRUE(page.event("user_message_entry").at("entryId").is_string());
    EXPECT_EQ(page.event("tool_execution_end").at("isError"), false);
    EXPECT_EQ(read_file(workshop.folder / "project/note.txt").value(), "hello");
    EXPECT_THAT(write_json(page.event("message_update")), HasSubstr("assistantMessageEvent"));
    EXPECT_THAT(write_json(page.event("message_end")), HasSubstr("transcriptNotices"));
    EXPECT_EQ(page.event("prompt_done").at("aborted"), false);
    const Json state = program.get("/api/agent/" + session).json();
    EXPECT_EQ(state.at("state").at("isStreaming"), false);
    EXPECT_EQ(state.at("state").at("model").at("id"), "a-model");
  }

  workshop.script.add(ModelReply{{Say{"Yes."}}});
  const Program program(workshop.program());
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Is it there?"));
  page.event("prompt_done");
  // The new program never saw this answer arrive, so it must have read the conversation from disk.
  EXPECT_THAT(workshop.model.request(2)->body, HasSubstr("The note is written."));
}

// Nobody has started this program in a terminal, so its own PATH is short.
TEST(Agent, FindsProgramsThatOnlyThePersonsShellKnows) {
  Workshop workshop;
  const std::string home = workshop.folder / "home", tools = home + "/my tools";
  // The greeting is there to get in the way: what the shell prints besides must not be taken for a
  // part of PATH. The folder has a space in its name for the same reason.
  write_file(home + "/.bashrc", "echo Welcome; PATH=\"$HOME/my tools:$PATH\"").value();
  write_file(tools + "/my-tool", "#!/bin/sh\necho \"in $PATH.\"", 0755).value();
  workshop.script.add(ModelReply{{Call{"bash", R"({"command": "my-tool"})"}}});
  workshop.script.add(ModelReply{{Say{"Done."}}});
  ProgramOptions options = workshop.program();
  options.environment = {{"HOME", home}, {"SHELL", "bash"}};
  const Program program(options);
  program.post("/api/agent/" + new_session(program, workshop), prompt("Use my tool."));
  // The tool prints its PATH with a full stop behind it. The colon before the folder and the stop
  // after it show that the folder comes last, behind the program's own ones, although .bashrc puts
  // it in front.
  EXPECT_THAT(workshop.model.request(1)->body, HasSubstr(":" + tools + "."));
}

// Also with what it hands on while it is being deleted.
TEST(Agent, IsDeletedWithAllThatWorkForIt) {
  const Workshop workshop;
  create_folders(workshop.folder / "agent/agents").value();
  write_file(workshop.folder / "agent/agents/settings.json", R"({"builtInEnabled": true})").value();
  // With forty calls in one answer, some are likely still being handed on when the deletion comes.
  workshop.script.add(ModelReply{
      std::vector<Part>(40, Call{"subagent", R"({"prompt": "Look there", "description": "a look"})"})});
  // Whoever asks from now on hears nothing, so nobody finishes before the deletion.
  workshop.script.set_last_answer(ModelReply{{Silence{}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  program.post("/api/agent/" + session, prompt("Have somebody look."));
  // Request 0 was the agent's own; the next one shows that a helper is at work.
  ASSERT_TRUE(workshop.model.request(1));
  EXPECT_EQ(program.ask({.method = "DELETE", .url = "/api/sessions/" + session}).status, 200);
  // The helpers' sessions have to be gone as well, not just the one named in the address.
  EXPECT_EQ(program.get("/api/sessions").json().at("sessions"), Json(JsonArray()));
}

TEST(Agent, HearsOnceOfBackgroundWorkWhoseReportACrashHasStopped) {
  const struct {
    Part answer;
    // Looked for in the body of a request, which is JSON, so a line break appears there as a
    // backslash and an "n".
    std::string_view report;
  } cases[] = {{Silence{}, "(general-purpose) interrupted: "},
               {Say{"Found it."}, "(general-purpose) completed:\\n\\nFound it."}};
  for (const auto& [answer, report] : cases) {
    const Workshop workshop;
    write_file(workshop.folder / "agent/agents/settings.json", R"({"builtInEnabled": true})").value();
    // The helper gets a model server of its own. The requests at the first one are then the
    // agent's alone, and their numbers are certain.
    ModelScript others;
    const ModelServer model_of_others(others);
    Json providers = parse_json(read_file(workshop.folder / "agent/models.json").value()).value();
    JsonObject& all = providers.at("providers").as_object();
    // A copy of the scripted provider that differs only in its address; the call below chooses it
    // with "others/a-model".
    all["others"] = all.at("scripted");
    all["others"].as_object()["baseUrl"] = model_of_others.url("");
    write_file(workshop.folder / "agent/models.json", write_json(providers)).value();
    workshop.script.add(ModelReply{{Call{"subagent", R"({"prompt": "Look", "description": "a look",
                                                         "model": "others/a-model", "run_in_background": true})"}}});
    // Keeps the agent's turn from ending, so a report that has come can't be delivered before the
    // crash.
    workshop.script.set_last_answer(ModelReply{{Silence{}}});
    others.set_last_answer(ModelReply{{answer}});
    std::string session;
    {
      Program program(workshop.program());
      session = new_session(program, workshop);
      StreamClient page(program);
      page.subscribe("agent:" + session);
      program.post("/api/agent/" + session, prompt("Have somebody look."));
      ASSERT_TRUE(workshop.model.request(1));
      // Both are waited for: the agent goes on with its turn, and the helper has really begun.
      ASSERT_TRUE(model_of_others.request(0));
      // The report waits for the end of the agent's turn.
      if (std::holds_alternative<Say>(answer)) page.event("queue_update");
      // SIGKILL gives the program no chance to store or tell anything more.
      program.end(SIGKILL);
    }
    workshop.script.set_last_answer(ModelReply{{Say{"I see."}}});
    const Program program(workshop.program());
    StreamClient page(program);
    page.subscribe("agent:" + session);
    // Requests 0 and 1 were made before the crash; each of the two prompts makes one more.
    for (const size_t request : {2, 3}) {
      program.post("/api/agent/" + session, prompt("And?"));
      page.event("prompt_done");
      const std::string body = workshop.model.request(request)->body;
      EXPECT_THAT(body, HasSubstr(report));
      // First and last place are the same, so the report is there exactly once. In the second
      // round it is part of the conversation and must not be added anew.
      EXPECT_EQ(body.find(report), body.rfind(report));
    }
    // Nothing but the two prompts has made the agent ask its model, so the report didn't start a
    // run of its own.
    EXPECT_EQ(workshop.model.request_count(), 4);
  }
}

// Taken sideways: its 2400 by 8 pixels are meant to stand on end.
const std::string photo =
    "/9j/4QAiRXhpZgAASUkqAAgAAAABABIBAwABAAAABgAAAAAAAAD/2wBDABALDA4MChAODQ4SERATGCgaGBYWGDEjJR0oOjM9PDkz"
    "ODdASFxOQERXRTc4UG1RV19iZ2hnPk1xeXBkeFxlZ2P/wAALCAAICWABAREA/8QAFQABAQAAAAAAAAAAAAAAAAAAAAf/xAAUEAEA"
    "AAAAAAAAAAAAAAAAAAAA/9oACAEBAAA/AKAA"s +
    std::string(98, 'A') + "D/2Q==";

TEST(Agent, ShowsTheModelPicturesThatItCanUse) {
  Workshop workshop;
  workshop.script.add(ModelReply{{Call{"read", R"({"path": "photo.jpg"})"}}});
  workshop.script.add(ModelReply{{Say{"It stands."}}});
  write_file(workshop.folder / "project/photo.jpg", base64_decode(photo).value()).value();
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  Json asked = prompt("Does it stand?");
  // The second picture is cut off: 240 characters of Base64 are 180 bytes. It can still be decoded
  // as Base64, but not as a picture.
  asked.as_object()["images"] = {{{"data", photo}, {"mimeType", "image/jpeg"}},
                                 {{"data", photo.substr(0, 240)}, {"mimeType", "image/jpeg"}}};
  program.post("/api/agent/" + session, asked);
  page.event("prompt_done");

  const Json request = parse_json(workshop.model.request(1)->body).value();
  const auto expect_upright = [](const Json& block) {
    const std::string png = base64_decode(block.at("source").at("data").as_string()).value();
    // A PNG begins with 8 bytes of signature and 4 of length. The 12 that follow are the name
    // IHDR, the width and the height, with the highest byte first: 0x07D0 is 2000. At that height
    // 8 of 2400 become 6.67, rounded to 7. The text has zero bytes inside, hence the "s" behind
    // it.
    EXPECT_EQ(png.substr(12, 12), "IHDR\0\0\0\x07\0\0\x07\xD0"s);  // 7 by 2000
  };
  // Message 0 is the prompt and message 2 the result of "read", with the model's call between
  // them. Pictures have to be turned and made smaller on both ways.
  const Json& sent = request.at("messages").at(0).at("content");
  expect_upright(sent.at(1));
  EXPECT_EQ(sent.at(3).at("text"), "[Image resized from 8x2400 to 7x2000.]");
  EXPECT_THAT(write_json(sent.at(4)), HasSubstr("[Image omitted: the image is damaged"));
  const Json& result = request.at("messages").at(2).at("content").at(0).at("content");
  expect_upright(result.at(1));
}

TEST(Agent, AnswersWhatIsAskedMeanwhile) {
  Workshop workshop;
  const Gate gate;
  // The script holds a copy of the gate, and opening the one here lets the answer go on.
  workshop.script.add(ModelReply{{Say{"One"}, gate, More{" and a half"}}});
  workshop.script.add(ModelReply{{Say{"Two"}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post(url, prompt("First?"));
  // From here to the opening of the gate the first run is certainly under way, so the second
  // question has to queue.
  page.event("message_update");
  EXPECT_EQ(program.get("/api/health").json().at("sessions"), 1);
  EXPECT_THAT(program.post(url, prompt("Second?")).body, HasSubstr(R"("queued":true)"));
  EXPECT_THAT(write_json(page.event("queue_update")), HasSubstr("Second?"));
  gate.open();
  // The queue is empty when the run has taken the question, not when it has answered it.
  EXPECT_THAT(write_json(page.event("queue_update")), HasSubstr(R"("followUp":[])"));
  page.event("prompt_done");
  EXPECT_THAT(workshop.model.request(1)->body, HasSubstr("Second?"));
}

TEST(Agent, TellsEveryPageWhatSomebodyHasChosen) {
  Workshop workshop;
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  // The state has this member only while something the agent was started with has changed since.
  const auto has_news = [&] {
    const Json state = program.post(url + "/lease", JsonObject()).json().at("state");
    return find_member(state, "equipmentChangedAt") != nullptr;
  };
  const std::string project = workshop.folder / "project";
  ASSERT_TRUE(write_file(project + "/notes.md", "Whistle."));
  const std::string notes = fmt::format("/api/files{}/notes.md?type=rename", project),
                    instructions = fmt::format("/api/files{}/AGENTS.md?type=rename", project);
  // The rows build on each other. What is chosen for the agent itself leaves no news. Renaming
  // notes.md to AGENTS.md does, until the reload takes it in; then taking it away is news, and
  // putting it back isn't, since the agent has again what it started with.
  const struct {
    std::string path;
    Json body;
    bool leaves_news;
  } choices[] = {
      {url, {{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "a-model"}}, false},
      {url, {{"type", "set_thinking_level"}, {"level", "high"}}, false},
      {url, {{"type", "set_tools"}, {"toolNames", JsonArray{"read"}}}, false},
      {notes, {{"name", "AGENTS.md"}}, true},
      {url, {{"type", "reload"}}, false},
      {instructions, {{"name", "notes.md"}}, true},
      {notes, {{"name", "AGENTS.md"}}, false},  // as it was
  };
  for (const auto& choice : choices) {
    SCOPED_TRACE(write_json(choice.body));
    EXPECT_EQ(program.post(choice.path, choice.body).status, 200);
    // A page may be told to resync for other reasons, too; these are passed over.
    while (page.event("resync").at("reason") != "changed") {
    }
    EXPECT_EQ(has_news(), choice.leaves_news);
  }
}

TEST(Agent, KeepsWhatWaitsWhenItStartsAnew) {
  Workshop workshop;
  const Gate gate;
  // The run can't end before the gate opens, so the second question is still waiting when the
  // reload comes.
  workshop.script.add(ModelReply{{Say{"One"}, gate}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post(url, prompt("First?"));
  page.event("message_update");
  program.post(url, prompt("Second?"));
  // The answer to the reload lists what waits, which shows that starting anew didn't drop it.
  EXPECT_THAT(program.post(url, {{"type", "reload"}}).body, HasSubstr(R"("followUp":["Second?"])"));
  gate.open();
}

TEST(Agent, StopsWithAllItHasStarted) {
  Workshop workshop;
  workshop.script.add(ModelReply{{Call{"bash", R"({"command": "echo begun; sleep 1000"})"}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Wait."));
  // Each run has its own mark, needed below for a stop that comes too late.
  const Json first_run = page.event("agent_start").at("run");
  // Only now does the command exist that the stop has to end.
  page.event("tool_execution_start");
  page.send({{"op", "cmd"},
             {"channel", "agent:" + session},
             {"requestId", "stop"},
             {"payload", {{"type", "abort"}}}});
  const Json done = page.event("prompt_done");
  EXPECT_EQ(done.at("aborted"), true);

  // One that was held up on its way leaves the next run alone.
  workshop.script.add(ModelReply{{Silence{}}});
  // This run gets no answer and can end only by being stopped. The stop with the first run's mark
  // gives null and changes nothing; the one with its own mark works.
  program.post("/api/agent/" + session, prompt("Wait again."));
  const auto stop = [&](const Json& run) {
    return program.post("/api/agent/" + session, {{"type", "abort"}, {"run", run}}).json().at("data");
  };
  EXPECT_EQ(stop(first_run), nullptr);
  EXPECT_NE(stop(page.event("agent_start").at("run")), nullptr);
  page.event("prompt_done");
  // The program's end finds no process left.
}

TEST(Agent, StaysDeletedThoughItWasAtWork) {
  Workshop workshop;
  workshop.script.add(ModelReply{{Call{"bash", R"({"command": "sleep 1000"})"}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Wait."));
  // Deleting has to cope with a command that would run for another 1000 seconds.
  page.event("tool_execution_start");
  EXPECT_EQ(program.ask({.method = "DELETE", .url = "/api/sessions/" + session}).body,
            R"({"ok":true,"deleted":1})");
  // What the stopped run still does must not bring the session back: a prompt finds none, and the
  // list below stays empty.
  EXPECT_EQ(program.post("/api/agent/" + session, prompt("Still there?")).status, 404);
  EXPECT_EQ(program.get("/api/sessions?details=1").json().at("sessions"), Json(JsonArray()));
}

TEST(Agent, SaysWhyAFullFileTakesNoMoreAndGoesOnWhenItDoes) {
  Workshop workshop;
  workshop.script.add(ModelReply{{Say{"Now it fits."}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  rlimit usual{};
  ASSERT_EQ(prlimit(program.id(), RLIMIT_FSIZE, nullptr, &usual), 0);
  // Only the soft limit is lowered. Without privileges a process can't raise its hard limit again,
  // and the test wants the old state back.
  const rlimit tight{.rlim_cur = 1000, .rlim_max = usual.rlim_max};
  ASSERT_EQ(prlimit(program.id(), RLIMIT_FSIZE, &tight, nullptr), 0);
  // The 2000 characters don't fit into a file of at most 1000 bytes, so storing the prompt fails
  // with the system's own message.
  program.post("/api/agent/" + session, prompt(std::string(2000, 'x')));
  EXPECT_THAT(write_json(page.event("prompt_error")), HasSubstr("File too large"));
  page.event("prompt_done");
  ASSERT_EQ(prlimit(program.id(), RLIMIT_FSIZE, &usual, nullptr), 0);
  program.post("/api/agent/" + session, prompt("Again."));
  EXPECT_THAT(write_json(page.event("message_end")), HasSubstr("Again."));
  page.event("prompt_done");
  // The first request the model ever gets is for "Again.". The prompt that couldn't be stored was
  // neither sent nor kept in the conversation.
  EXPECT_THAT(workshop.model.request(0)->body, testing::Not(HasSubstr("xxx")));
}

TEST(Agent, LeavesNothingRunningWhenItIsKilled) {
  Workshop workshop;
  // The inner shell runs in the background of the outer one, so ending the direct child alone
  // would leave it and its sleep behind.
  workshop.script.add(
      ModelReply{{Call{"bash", R"({"command": "sh -c 'echo > begun; sleep 1000' & wait"})"}}});
  const std::string begun = workshop.folder / "project/begun";
  // A named pipe lets the test wait without polling: opening it to read blocks until the command
  // opens it to write.
  ASSERT_EQ(::mkfifo(begun.c_str(), 0600), 0);
  Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  program.post("/api/agent/" + session, prompt("Wait."));
  std::string line;
  std::getline(std::ifstream(begun), line);  // waits for the command
  program.end(SIGKILL);
}

TEST(Agent, LetsACutOffPageGoOnWhereItWas) {
  Workshop workshop;
  const Gate gate;
  // Sent byte by byte, so that there are many events on both sides of the gate.
  workshop.script.add(ModelReply{{Say{"One, two, ", 1}, gate, More{"three.", 1}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), channel = "agent:" + session;
  StreamClient stays(program);
  stays.subscribe(channel);
  std::vector<Json> seen;
  uint64_t cursor = 0;
  {
    StreamClient leaves(program);
    // Beginning at the number that the other page has reached, it gets no greeting, and its events
    // can be compared one by one.
    leaves.subscribe(channel, stays.last_seq());
    program.post("/api/agent/" + session, prompt("Count."));
    leaves.event("message_update");
    // The events and the number of the last one belong together. If the number were taken later
    // than the list, an event between them would be missing in the end.
    seen = leaves.events();
    cursor = leaves.last_seq();
  }
  // Opened only when the page has gone, so the rest of the answer happens without it.
  gate.open();
  // The run is over before the page returns; all it has missed has to come from what the program
  // has kept.
  stays.event("prompt_done");
  StreamClient returns(program);
  returns.subscribe(channel, cursor);
  seen.insert(seen.end(), returns.events().begin(), returns.events().end());
  // All but the greeting.
  EXPECT_EQ(seen, std::vector<Json>(stays.events().begin() + 1, stays.events().end()));
}

TEST(Agent, ShowsALatePageWhatIsUnderWay) {
  Workshop workshop;
  const Gate gate;
  const std::string words(100, 'w');
  // The first command ends at once. The second goes on until the file "go" is there, prints and
  // sleeps, so the test decides when each state is reached.
  workshop.script.add(ModelReply{
      {Say{words}, gate, Call{"bash", R"({"command": "echo quick"})"},
       Call{"bash", R"({"command": "until [ -e go ]; do sleep 0.01; done; echo shown; sleep 1000"})"}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), channel = "agent:" + session;
  StreamClient page(program);
  page.subscribe(channel);
  // Gives the last event that a page gets on subscribing just now, which has to show the state at
  // this moment.
  const auto late_event = [&] {
    StreamClient late(program);
    late.subscribe(channel);
    return write_json(late.events().back().at("data"));
  };
  program.post("/api/agent/" + session, prompt("Begin."));
  // The text can come in several updates, so this reads on to the one that has all of it.
  while (!write_json(page.event("message_update")).contains(words)) {
  }
  EXPECT_THAT(late_event(), AllOf(HasSubstr(R"({"type":"message_start")"), HasSubstr(words)));
  gate.open();
  // Its result is stored when the other one has ended, too.
  page.event("tool_execution_end");
  EXPECT_THAT(late_event(), AllOf(HasSubstr(R"({"type":"tool_execution_end")"), HasSubstr("quick")));
  write_file(workshop.folder / "project/go", "").value();
  while (!write_json(page.event("tool_execution_update")).contains("shown")) {
  }
  EXPECT_THAT(late_event(), AllOf(HasSubstr(R"({"type":"tool_execution_update")"), HasSubstr("shown")));
  program.post("/api/agent/" + session, {{"type", "abort"}});
  page.event("prompt_done");
  // With the run stopped there is nothing under way, and a new page gets just the greeting.
  EXPECT_THAT(late_event(), HasSubstr(R"({"type":"connected","isStreaming":false)"));
}

TEST(Agent, AnswersWhatComesAsARunEnds) {
  Workshop workshop;
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  constexpr int questions = 30;
  // Each question but the first is sent in the short time between the last look for messages and
  // the end of the run. Whether it hits that gap is chance, hence the many rounds.
  for (int i = 0; i < questions; ++i) {
    program.post(url, prompt("And now?"));
    page.event("agent_end");  // the run has looked for messages for the last time
  }
  while (program.get(url).json().at("state").at("isStreaming") == true) page.event("prompt_done");
  const Json stats = program.post(url, {{"type", "get_session_stats"}}).json().at("data");
  // As many answers as questions: none was lost, and no two were answered together.
  EXPECT_EQ(stats.at("userMessages"), questions);
  EXPECT_EQ(stats.at("assistantMessages"), questions);
  // An answer whose script names no tokens counts as 110 here, so 30 make 3300.
  EXPECT_EQ(stats.at("tokens"), questions * 110);
}

TEST(Agent, IsFollowedWithoutASocketToo) {
  Workshop workshop;
  workshop.script.add(ModelReply{{Say{"Yes."}}});
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), url = "/api/agent/" + session;
  http::ClientResponse events = program.send({.url = url + "/events?holder=tab"});
  std::string told;
  // What is read at once may end within an event, so all of it is collected and searched. An empty
  // piece is the end of the stream; without the exception this would go round forever.
  const auto read_on_to = [&](std::string_view text) {
    while (!told.contains(text)) {
      const std::string more = events.read().value();
      if (more.empty()) throw std::runtime_error("the stream ended: " + told);
      told += more;
    }
  };
  read_on_to("}\n\n");
  EXPECT_EQ(told, "data: {\"type\":\"connected\",\"isStreaming\":false,\"pendingExtensionUiIds\":[]}\n\n");
  StreamClient page(program);
  page.subscribe("agent:" + session);
  const Json debug = program.get("/api/agent/debug?session=" + session).json();
  // The stream of events and the page's socket both count.
  EXPECT_EQ(debug.at("server").at("eventStreams").at("total"), 2);
  EXPECT_EQ(debug.at("session").at("eventStreams").at(0).at("holder"), "tab");
  program.post(url, prompt("Is it?"));
  read_on_to(R"({"type":"prompt_done","aborted":false})");
  // The agent starts anew: its stream ends, and the page's channel goes on.
  program.post(url, {{"type", "reload"}});
  // Returns only when the stream has ended, so it proves that the reload closed it.
  EXPECT_TRUE(events.read_all(1 << 20));
  page.event("resync");
  EXPECT_EQ(program.get("/api/agent/none/events").body,
            "data: {\"type\":\"startup_error\",\"errorMessage\":\"Session not found\"}\n\n");
}

TEST(Stream, TellsWhenAFileChanges) {
  Workshop workshop;
  const Program program(workshop.program());
  new_session(program, workshop);  // in whose folder it lies
  // The file doesn't exist yet when the page subscribes to it, so its creation has to count as a
  // change.
  const std::string file = workshop.folder / "project/shown.txt";
  StreamClient page(program);
  page.subscribe("file:" + file);
  write_file(file, "four").value();
  EXPECT_EQ(page.event("change").at("size"), 4);
  // A number that is used again stands for the new channel alone.
  page.subscribe("file:" + file + "2");
  // One channel, not two: the second subscription has taken the place of the first.
  EXPECT_EQ(program.get("/api/agent/debug").json().at("hub").at("channels"), 1);
  // This file lies in no session's folder, so something other than "sub_ok" comes back, and next()
  // throws.
  page.send({{"op", "sub"}, {"id", 2}, {"channel", "file:/etc/passwd"}});
  EXPECT_THROW(page.next("sub_ok"), std::runtime_error);
}

TEST(Agent, SaysWhatItCannotDo) {
  Workshop workshop;
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop), here = workshop.folder / "project";
  // Rows with two mistakes show what is checked first: without a "cwd" the wrong backend isn't
  // mentioned. Names have to match exactly, so neither "Quick" nor "Prompt" is accepted.
  const struct {
    std::string path;
    Json body;
    int status;
    std::string error;
  } cases[] = {
      {"new", {{"type", "x"}, {"backend", "x"}}, 400, "cwd is required"},
      {"new", {{"cwd", here + "/none"}}, 400, "Directory not found: " + here + "/none"},
      {"new", {{"cwd", here}, {"backend", "Quick"}}, 400, "backend must be rpc or quick"},
      {"new",
       {{"cwd", here}, {"backend", "quick"}, {"provider", "scripted"}, {"modelId", "none"}},
       500,
       "Model not found: scripted/none"},
      {"none", {{"type", "get_state"}}, 404, "Session not found"},
      {session, {{"type", "Prompt"}}, 500, "unknown command: Prompt"},
      {session, {{"type", "abort"}}, 500, "No active run to abort"},
      {session, {{"type", "set_backend"}}, 400, "backend is required"},
  };
  // Started without the workshop's options, so it has no provider to choose a model from.
  const Program without_models;
  EXPECT_THAT(without_models.post("/api/agent/new", {{"cwd", here}, {"backend", "quick"}}).body,
              HasSubstr("No model selected. Configure a provider in Settings › Models."));
  for (const auto& [path, body, status, error] : cases) {
    const Answer answer = program.post("/api/agent/" + path, body);
    EXPECT_EQ(answer.status, status) << answer.body;
    EXPECT_EQ(answer.json().at("error"), Json(error));
  }
}

}  // namespace
}  // namespace corvid::test
