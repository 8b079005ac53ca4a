#include "harness/session/file.h"
#include "os/path.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::StartsWith;

class BashOutputTest : public RoutesTest {
 protected:
  BashOutputTest() {
    write_file(output, "all \xFF of it").value();
    const std::string message = fmt::format(
        R"({{"type":"message","id":"a","message":{{"role":"bashExecution","fullOutputPath":"{}"}}}})",
        output);
    create_session_file(state.paths.sessions_dir, {.cwd = "/w", .id = "own", .lines = message + "\n"})
        .value();
    create_folder(parent_path(of_agent)).value();
    write_file(of_agent, "what the agent ran").value();
    const std::string result = fmt::format(
        R"({{"type":"message","id":"a","message":{{"role":"toolResult","details":{{"full_output_path":"{}"}}}}}})",
        of_agent);
    create_session_file(state.paths.sessions_dir, {.cwd = "/w", .id = "agent", .lines = result + "\n"})
        .value();
    const std::string mention = fmt::format(
        R"({{"type":"message","id":"a","message":{{"role":"user","content":"Full output: {}"}}}})", output);
    create_session_file(state.paths.sessions_dir, {.cwd = "/w", .id = "other", .lines = mention + "\n"})
        .value();
  }
  ~BashOutputTest() override {
    (void)remove_file(output);
    (void)remove_tree(parent_path(of_agent));
  }

  const std::string of_agent = join_path(temporary_directory(), "tmp-" + random_hex(16) + "/bash-1.log");
  const std::string output = join_path(temporary_directory(), "nimbo-bash-" + random_hex(16) + ".log");
};

TEST_F(BashOutputTest, IsShownToItsSessionAlone) {
  const std::string elsewhere = folder / "nimbo-bash-1.log";
  write_file(elsewhere, "x").value();
  const struct {
    std::string session, query, answer;
  } cases[] = {
      {"own", "path=" + output, "200 {\"success\":true,\"data\":{\"output\":\"all \xEF\xBF\xBD of it\"}}"},
      {"agent", "path=" + of_agent, R"(200 {"success":true,"data":{"output":"what the agent ran"}})"},
      {"own", "path=" + of_agent, R"(403 {"error":"forbidden"})"},
      {"own", "", R"(400 {"error":"path required"})"},
      {"own", "path=/etc/passwd", R"(400 {"error":"invalid path"})"},
      {"own", "path=" + elsewhere, R"(400 {"error":"invalid path"})"},
      {"own", "path=/tmp/nimbo-bash-none.log", R"(404 {"error":"full output unavailable"})"},
      {"other", "path=" + output, R"(403 {"error":"forbidden"})"},
      {"none", "path=" + output, R"(404 {"error":"Session not found"})"},
  };
  for (const auto& [session, query, answer] : cases)
    EXPECT_EQ(ask("GET", "agent/" + session + "/bash-output", "", query), answer) << query;

  write_file(output, std::string((5 << 20) + 1, 'x')).value();
  EXPECT_THAT(ask("GET", "agent/own/bash-output", "", "path=" + output),
              StartsWith(R"(413 {"error":"Full output is too large to display (limit 5242880)"));
}

}  // namespace
}  // namespace corvid::server
