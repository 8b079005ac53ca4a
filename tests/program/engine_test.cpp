// Sessions of the external engine in the real program, with a scripted engine.
#include <gmock/gmock.h>

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/temporary_folder.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using testing::HasSubstr;

Json prompt(std::string_view text, std::string_view behavior = "") {
  return {{"type", "prompt"}, {"message", text}, {"streamingBehavior", behavior}};
}

class Engine : public testing::Test {
 protected:
  Engine() { create_folders(folder_ / "project").value(); }

  /// For the engines that start from then on.
  void set_script(std::string_view rows) { write_file(folder_ / "script", rows).value(); }
  /// Lets a script go on where it waits for this word.
  void say(const std::string& word) { write_file(folder_ / word, "").value(); }
  /// What engines were told, and how they were started.
  std::string log() const { return read_file(folder_ / "script.log").value_or(""); }
  /// How often a text stands there.
  size_t told(std::string_view text) const {
    return split(replace_all(log(), text, "\x01"), '\x01').size() - 1;
  }

  ProgramOptions options(Environment more = {}) const {
    more["CORVID_NIMBO_CLI"] = parent_path(absolute_normalized_path("/proc/self/exe")) + "/scripted-engine";
    if (is_file(folder_ / "script")) more["ENGINE_SCRIPT"] = folder_ / "script";
    return {.environment = more, .agent_directory = folder_ / "agent"};
  }
  Answer start_session(const Program& program, JsonObject more = {}) const {
    more["cwd"] = folder_ / "project";
    more.emplace("type", "ensure_session");
    return program.post("/api/agent/new", more);
  }
  std::string new_session(const Program& program) const {
    const Answer answer = start_session(program);
    if (answer.status != 200) throw std::runtime_error(answer.body + program.output());
    return std::string(answer.json().at("sessionId").get_string());
  }

  const TemporaryFolder folder_;
};

TEST_F(Engine, WorksForAPageAsOurOwnAgentDoes) {
  set_script(R"([{"at": "prompt", "do": [{"answer": {"data": {"queued": false}}}, {"say": "Let me see."},
      {"call": {"tool": "read", "arguments": {"path": "a"}}}, {"wait": "steered"}, {"result": "an a"},
      {"say": "One it is."}]},
      {"at": "prompt", "do": [{"answer": {}}, {"say": "This takes long"}, {"wait": "never"}]}])");
  const Program program(options());
  const std::string session = new_session(program), url = "/api/agent/" + session;
  StreamClient page(program);
  page.subscribe("agent:" + session);
  EXPECT_EQ(program.post(url, prompt("Look!")).body, R"({"success":true,"data":{"queued":false}})");
  EXPECT_TRUE(page.event("user_message_entry").at("entryId").is_string());
  page.event("message_update");
  page.event("tool_execution_start");
  EXPECT_THAT(program.get("/api/agent/running").body, HasSubstr(R"("runningSessionIds":[")" + session));
  program.post(url, prompt("Only the a", "steer"));
  EXPECT_THAT(write_json(page.event("queue_update")), HasSubstr("Only the a"));
  say("steered");
  EXPECT_EQ(page.event("prompt_done").at("aborted"), false);
  EXPECT_THAT(program.get("/api/sessions/" + session + "/context").body, HasSubstr("One it is."));

  program.post(url, {{"type", "set_model"}, {"provider", "other"}, {"modelId", "b-model"}});
  EXPECT_EQ(program.get(url).json().at("state").at("model").at("id"), "b-model");
  program.post(url, prompt("Go on"));
  page.event("message_update");
  program.post(url, {{"type", "abort"}});
  EXPECT_EQ(page.event("prompt_done").at("aborted"), true);
}

}  // namespace
}  // namespace corvid::test
