// What services and programs answer, over real connections and pipes.
#include <csignal>
#include <cstdlib>

#include "base/guarded.h"
#include "base/text.h"
#include "core/git/history.h"
#include "core/git/status.h"
#include "core/git/worktrees.h"
#include "core/mcp/client.h"
#include "core/models/provider_usage.h"
#include "core/oauth/oauth.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "providers/harness.h"
#include "readers/readers.h"
#include "server/engine/engine_state.h"
#include "server/engine/piece_joiner.h"
#include "support/model_server.h"

namespace corvid::test {
namespace {

/// Answers every request with the input.
class InputServer {
 public:
  std::string answer_with(std::string_view input) {
    input_.with([&](std::string& text) { text = input; });
    return server_.url();
  }

 private:
  Reply reply() {
    const std::string text = input_.with([](const std::string& input) { return input; });
    const bool events = text.starts_with("data:") || text.starts_with("event:");
    return {.headers = {{"Content-Type", events ? "text/event-stream" : "application/json"}},
            .steps = {text}};
  }

  Guarded<std::string> input_;
  ModelServer server_{[this](const RecordedRequest&) { return reply(); }};
};

std::string answer_with(std::string_view input) {
  static InputServer server;
  return server.answer_with(input);
}

// A reply is part of every later request, whatever it holds.
void read_model_replies(std::string_view input) {
  const std::string url = answer_with(input);
  for (const std::string_view api : all_apis) {
    ProviderContext context{.messages = {user_says("Hello")}};
    const StreamOptions options{.max_retries = 0};
    const auto reply = ask(model_at(api, url), context, options).final_message();
    if (!reply) throw std::logic_error("a reply without an end");
    context.messages.push_back(std::make_shared<const AgentMessage>(*reply));
    context.messages.push_back(user_says("Go on"));
    for (const std::string_view next : all_apis) (void)ask(model_at(next, url), context, options);
  }
}

void read_mcp_servers(std::string_view input) {
  static const TemporaryFolder folder;
  put_file(folder / "answer", input);
  const McpManners manners{.limit = std::chrono::seconds(5)};
  const auto ask_all = [&](const McpEndpoint& endpoint) {
    const auto client = McpClient::open(endpoint, manners).value();
    (void)client->list_tools(CancelToken::none());
    (void)client->initialize(CancelToken::none());
    (void)client->call_tool("t", JsonObject(), CancelToken::none());
  };
  ask_all({.name = "here",
           .command = {{.program = "sh", .arguments = {"-c", "read question; cat " + folder / "answer"}}}});
  ask_all({.name = "there", .url = answer_with(input)});
}

void read_service_answers(std::string_view input) {
  (void)oauth::find_server_metadata({.url = answer_with(input)}, CancelToken::none());
  (void)oauth::read_pasted_code(input, oauth::BehindHash::state);
  (void)oauth::login_url(input, {{"a", "b"}});
  if (const auto answer = parse_json(input))
    for (const char* provider : {"openrouter", "deepseek", "moonshotai", "zai"})
      (void)parse_provider_usage(provider, *answer);
}

/// Stands in for git, and answers all questions about commits and files with the input.
class ScriptedGit {
 public:
  ScriptedGit() {
    const std::string script = fmt::format(
        "#!/bin/sh\ncase \"$*\" in *rev-parse*) echo {0};; *) cat {0}/output;; esac\n", folder_.path());
    write_file(folder_ / "git", script, 0700).value();
    std::signal(SIGPIPE, SIG_IGN);  // as in the real program
    ::setenv("PATH", (folder_.path() + ":" + std::getenv("PATH")).c_str(), 1);
  }
  const std::string& print(std::string_view input) const {
    put_file(folder_ / "output", input);
    return folder_.path();
  }

 private:
  const TemporaryFolder folder_;
};
// The environment may only change before there are threads.
const ScriptedGit git;

void read_git_output(std::string_view input) {
  const std::string& folder =
      git.print(replace_all(std::string(input), std::string(1, part_separator), std::string(1, '\0')));
  (void)git_status(folder, LineTotals::counted, CancelToken::none());
  (void)git_commit_history(folder, 200, 0, CancelToken::none());
  (void)git_commit_details(folder, "abcdef", CancelToken::none());
  (void)list_git_worktrees(folder, CancelToken::none());
}

void read_engine_lines(std::string_view input) {
  server::EngineState state;
  server::PieceJoiner events([&](const Json& event) { (void)state.take_event(event); });
  for (const std::string_view line : split(input, '\n')) {
    const auto message = parse_json(line);
    if (!message) continue;
    if (string_member(*message, "type") != "response") {
      events.take(*message, line.size() * 1000);  // as if the reply were long
    } else if (const auto report = server::read_response(*message, "")) {
      state.take_report(*report);
    }
  }
  events.tell_all();
  (void)state.has_waiting_messages();
}

constexpr Reader rows[] = {
    {"engine-lines", read_engine_lines},       {"git-output", read_git_output},
    {"mcp-servers", read_mcp_servers},         {"model-replies", read_model_replies},
    {"service-answers", read_service_answers},
};

}  // namespace

const std::span<const Reader> answer_readers = rows;

}  // namespace corvid::test
