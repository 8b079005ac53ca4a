// Signing in to model providers with an account, until a model has answered with it.
#include <gmock/gmock.h>

#include "base/task.h"
#include "program/workshop.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using testing::HasSubstr;
using testing::Not;

Reply json(std::string_view body) {
  return {.steps = {std::string(body)}};
}

/// Plays the services that people sign in to, and the models behind them.
struct Services {
  ModelScript script;
  // Holds back the reply to a renewal until a test opens it.
  Gate renewal;
  std::atomic<int> renewals = 0;
  // The server comes last, so it is destroyed before the script, the gate and the counter that its
  // answers use. It holds a pointer to this object, which therefore must stay where it is.
  ModelServer server{[this](const RecordedRequest& request) { return answer(request); }};

  Services() { script.set_last_answer(ModelReply{.parts = {Say{"Hello"}}}); }

  Reply answer(const RecordedRequest& request) {
    const std::string_view target = request.target;
    // Signing in and renewing share one address, and the refresh token in the body tells them
    // apart. The check has to come before the general answer below, which would hand out the old
    // token again.
    if (target == "/v1/oauth/token" && request.body.contains("secret-refresh")) {
      // Counted before the gate holds the reply, so a second renewal shows even while the first is
      // still waiting.
      ++renewals;
      return {.steps = {renewal, R"({"access_token": "secret-new", "expires_in": 3600})"}};
    }
    if (target == "/v1/oauth/token" && request.body.contains("wrong-code")) return {.status = 400};
    if (target == "/v1/oauth/token")  // a token that has run out when it comes
      return json(R"({"access_token": "secret-old", "refresh_token": "secret-refresh", "expires_in": 60})");
    if (target == "/login/device/code")
      return json(
          R"({"device_code": "secret-device", "user_code": "AB-12", "verification_uri": "http://v", "interval": 0})");
    if (target == "/login/oauth/access_token") return json(R"({"access_token": "secret-refresh"})");
    if (target == "/copilot_internal/v2/token") return json(R"({"token": "secret-new"})");
    // Models accept the renewed token alone, and just as a bearer token. An answer of "Hello" thus
    // proves that the old token was exchanged and that nothing was sent as an API key as well.
    if (request.header("Authorization") == "Bearer secret-new" && request.header("x-api-key").empty())
      return script(request);
    return {.status = 401, .steps = {"Who are you?"}};
  }

  // One server plays all the services, since their paths are enough to tell them apart.
  ProgramOptions program(const std::string& agent_directory) const {
    const std::string url = server.url("");
    return {.environment = {{"CORVID_ANTHROPIC_CLIENT_ID", "client"},
                            {"CORVID_ANTHROPIC_LOGIN_URL", url},
                            {"CORVID_ANTHROPIC_CONSOLE_URL", url},
                            {"CORVID_GITHUB_CLIENT_ID", "client"},
                            {"CORVID_GITHUB_URL", url},
                            {"CORVID_GITHUB_API_URL", url}},
            .agent_directory = agent_directory};
  }
};

struct SignInTest : testing::Test {
  TemporaryFolder folder;
  Services services;

  SignInTest() {
    create_folders(folder / "project").value();
    JsonObject providers;
    // Both providers get a model with the same name but a different API, and both point to the
    // server above, which is already running when this body starts.
    for (const auto& [provider, api] :
         {std::pair{"anthropic", "anthropic-messages"}, std::pair{"github-copilot", "openai-completions"}})
      providers[provider] = {
          {"models", JsonArray{{{"id", "m"}, {"api", api}, {"baseUrl", services.server.url("")}}}}};
    write_file(folder / "agent/models.json", write_json({{"providers", providers}})).value();
  }

  // Starts a session of its own for each call, so that several threads can ask at once. What it
  // returns is JSON, so the text Hello comes back with its quotes.
  std::string ask_model(const Program& program, std::string_view provider) const {
    const Answer made = program.post("/api/agent/new", {{"cwd", folder / "project"},
                                                        {"type", "ensure_session"},
                                                        {"backend", "quick"},
                                                        {"provider", provider},
                                                        {"modelId", "m"}});
    const std::string session(made.json().at("sessionId").get_string());
    StreamClient page(program);
    // The page listens before the prompt is sent. Otherwise a quick answer could be done before
    // anybody hears of it.
    page.subscribe("agent:" + session);
    program.post("/api/agent/" + session, prompt("Hi"));
    page.event("prompt_done");
    const Json text = program.post("/api/agent/" + session, {{"type", "get_last_assistant_text"}}).json();
    return write_json(text.at("data").at("text"));
  }
};

TEST_F(SignInTest, OutlastsTheConnectionOfItsPageAndItsFirstToken) {
  const Program program(services.program(folder / "agent"));
  std::string told;
  // Each call opens a page and closes it again on return, so the sign-in has to live on without a
  // connection. The event may have come along with the subscription or may still be on its way. In
  // the first case it is taken from the list, where its content lies under "data".
  const auto follow = [&] {
    StreamClient page(program);
    page.subscribe("auth:anthropic");
    const Json event = page.events().empty() ? page.event("auth") : page.events().front().at("data");
    told += write_json(event);
    return std::string(event.at("token").get_string());
  };
  const std::string token = follow();
  EXPECT_THAT(told, HasSubstr("/oauth/authorize?code=true&client_id=client&"));
  // The same token means that the second page joined the sign-in of the first instead of beginning
  // another.
  EXPECT_EQ(follow(), token);

  StreamClient page(program);
  page.subscribe("auth:anthropic");
  const auto answer = [&] {
    return program.post("/api/auth/login/anthropic", {{"token", token}, {"code", "secret-code"}}).status;
  };
  EXPECT_EQ(answer(), 200);
  page.event("success");
  // The code has been taken, so the token stands for nothing any more.
  EXPECT_EQ(answer(), 404);

  // All of them find that the token has run out.
  std::vector<std::string> texts(5);
  // Declared after the texts, which its threads write to. Each thread has its own string, and the
  // vector doesn't grow, so the references stay valid.
  TaskGroup conversations;
  for (std::string& text : texts)
    (void)conversations.start("conversation", [&] { text = ask_model(program, "anthropic"); });
  // No conversation can get the new token before this, so those that come while the first renewal
  // is held have to share it. Without this line they would all wait for the reply.
  services.renewal.open();
  conversations.wait();
  EXPECT_THAT(texts, testing::Each("\"Hello\""));
  // Five conversations and one renewal: each asking for itself would make five.
  EXPECT_EQ(services.renewals, 1);
  // The reply to the renewal brings no refresh token, so the old one has to be kept beside the new
  // access token. Losing it would make the next renewal impossible.
  EXPECT_THAT(read_file(folder / "agent/auth.json").value(),
              testing::AllOf(HasSubstr("secret-new"), HasSubstr("secret-refresh")));
  for (const Json& event : page.events()) told += write_json(event);
  // The tokens and the code of this test all begin with "secret", so one search covers what pages
  // were told, what the program printed and what it says about its providers.
  EXPECT_THAT(told + program.output() + program.get("/api/auth/providers").body, Not(HasSubstr("secret")));
}

// The first page stays connected to the failed sign-in throughout, and must not keep a later page
// from getting a fresh one.
TEST_F(SignInTest, BeginsAnewWhileAnotherPageShowsThatOneHasFailed) {
  const Program program(services.program(folder / "agent"));
  const auto token_for = [](StreamClient& page) {
    page.subscribe("auth:anthropic");
    const Json event = page.events().empty() ? page.event("auth") : page.events().front().at("data");
    return event.at("token");
  };
  StreamClient first(program);
  const Json token = token_for(first);
  program.post("/api/auth/login/anthropic", {{"token", token}, {"code", "wrong-code"}});
  first.event("error");
  // Pages hear of it a moment before it is over.
  Json next = token;
  // A page that comes too early is still given the old token, so it tries again with a new
  // connection, up to 100 times.
  for (int tries = 0; next == token && tries < 100; ++tries) {
    StreamClient second(program);
    next = token_for(second);
  }
  EXPECT_NE(next, token);
}

TEST_F(SignInTest, WithACodeThatIsTypedElsewhere) {
  const Program program(services.program(folder / "agent"));
  // The stream has to end by itself after the success, or reading all of it would not return. The
  // service names an interval of 0, which pages see as 1, and no time of expiry, for which they
  // are told 900 seconds.
  http::ClientResponse stream = program.send({.url = "/api/auth/login/github-copilot"});
  const std::string told = stream.read_all(1 << 20).value();
  EXPECT_EQ(told,
            "data: {\"type\":\"device_code\",\"userCode\":\"AB-12\",\"verificationUri\":\"http://v\","
            "\"intervalSeconds\":1,\"expiresInSeconds\":900}\n\ndata: {\"type\":\"success\"}\n\n");
  // Here "secret-refresh" is the account's access token. The program has to exchange it for
  // "secret-new" before the model answers.
  EXPECT_EQ(ask_model(program, "github-copilot"), "\"Hello\"");
}

// A small package takes the place of the engine's own. Its login reports whether it can see the
// password in its environment, asks for a name, and returns that name as the access token. It also
// returns the device id in three forms: put into a string, as it is, and called as a function.
TEST_F(SignInTest, ByTheEnginesOwnPackageTwiceAtOnce) {
  write_file(folder / "engine/package.json", "{}").value();
  write_file(folder / "engine/node_modules/@a/nimbo-ai/package.json",
             R"({"type": "module", "exports": {"./providers/all": "./all.js"}})")
      .value();
  write_file(folder / "engine/node_modules/@a/nimbo-ai/all.js", R"js(
export const builtinProviders = () => [{ id: 'xai', auth: { oauth: { login: async (person, { getDeviceId: id }) => {
  person.notify({ type: 'progress', message: process.env.NIMBO_WEB_PASSWORD ?? 'no password' });
  return { access: await person.prompt({ type: 'text', message: 'Who?' }), device: [`${id}`, id, id()] };
} } } }];
)js")
      .value();
  ProgramOptions options = services.program(folder / "agent");
  options.environment["NIMBO_PACKAGE_DIR"] = folder / "engine";
  const Program program(options);
  struct Page {
    http::ClientResponse stream;
    std::string told = {};
    // Searches everything told so far, so text that has already arrived is found without reading
    // on. A stream that ends or fails first throws, with what it did tell, instead of waiting for
    // ever.
    const std::string& read_to(std::string_view text) {
      while (!told.contains(text))
        if (const auto piece = stream.read(); piece && !piece->empty())
          told += *piece;
        else
          throw std::runtime_error("the sign-in has only told: " + told);
      return told;
    }
  };
  // Both sign-ins are under way before either is answered, so they can't simply follow one
  // another.
  Page first{program.send({.url = "/api/auth/login/xai"})},
      second{program.send({.url = "/api/auth/login/xai"})};
  const auto token_of = [](Page& page) {
    // A reference to the page's own text, so it also sees what the next read adds.
    const std::string& told = page.read_to("prompt_request");
    page.read_to("\"token\":\"oauth-xai-");
    const size_t begin = told.find("oauth-xai-");
    return told.substr(begin, told.find('"', begin) - begin);
  };
  const std::string tokens[] = {token_of(first), token_of(second)};
  EXPECT_NE(tokens[0], tokens[1]);
  EXPECT_THAT(first.told, HasSubstr("no password"));
  // The second is answered first, to show that a name goes to the sign-in whose token comes with
  // it. The file holds Bob after the first round and must hold Ann after the second.
  for (Page* page : {&second, &first}) {
    const bool is_first = page == &first;
    const std::string name = is_first ? "Ann" : "Bob";
    program.post("/api/auth/login/xai", {{"token", tokens[is_first ? 0 : 1]}, {"code", name}});
    page->read_to("\"success\"");
    EXPECT_THAT(read_file(folder / "agent/auth.json").value(), HasSubstr(name));
  }
  const Json id = parse_json(read_file(folder / "agent/settings.json").value()).value().at("deviceId");
  const Json stored = parse_json(read_file(folder / "agent/auth.json").value()).value();
  // All three forms must be stored as the same id that the settings keep, so the id has to work as
  // a string, in JSON and as a function.
  EXPECT_EQ(stored.at("xai").at("device"), Json(JsonArray{id, id, id}));
  // This one has nobody left to ask. Nothing of it may stay when the program has ended.
  Page left{program.send({.url = "/api/auth/login/xai"})};
  left.read_to("prompt_request");
}

}  // namespace
}  // namespace corvid::test
