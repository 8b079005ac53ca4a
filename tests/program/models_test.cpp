// A model server of the user's own, from its address to a model that can be chosen.
#include <gmock/gmock.h>

#include "base/text.h"
#include "program/workshop.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

// Shared on purpose: the servers accept this value alone, and the tests search answers and output
// for it to see that it was not given away.
constexpr const char* key = "top-secret-key";

// Plays the user's model server. It checks the key first, then gives the list of models in two
// pages, and then answers chats according to the model named in the body, so that each model's
// name stands for one kind of server behaviour.
Reply serve(const RecordedRequest& request) {
  const std::string target = request.target;
  const std::string sent(request.header("Authorization"));
  // Repeats the header that was sent, so that the test can see whether the program masks a key
  // which comes back in an error.
  if (sent != std::string("Bearer ") + key) return {.status = 401, .steps = {"Wrong: " + sent}};
  // Has an id twice, one that is no chat model, and a sign that more follows. Whoever stops at
  // this page never learns of "two".
  if (target == "/v1/models")
    return {.steps = {R"({"data": [{"id": "one"}, {"id": "one"}, {"id": "text-embedding"}], )"
                      R"("has_more": true, "last_id": "text-embedding"})"}};
  if (target == "/v1/models?after_id=text-embedding")
    return {.steps = {R"({"data": [{"id": "two"}], "has_more": false})"}};
  // Refuses only when a tool is really listed; without tools "two" answers like the others.
  const bool refuses = request.body.contains(R"("two")") && request.body.contains(R"("tools":[{"type")");
  if (refuses) return {.status = 400, .steps = {"two does not support tools"}};
  // A request for "three" gets through only without this parameter.
  if (request.body.contains(R"("three")") && request.body.contains("max_tokens"))
    return {.status = 400, .steps = {"Unsupported parameter: 'max_tokens'"}};
  if (target == "/v1/chat/completions") return {.steps = {"OK"}};
  // Reached when /v1 is added to an address that already ends in it. The reply is an error in JSON
  // and, unlike the last line, sets no status of its own.
  if (target == "/v1/v1/chat/completions") return {.steps = {R"({"error": "No such endpoint"})"}};
  return {.status = 404};
}

// Goes the way of a user: find the server's models, try one out, save the provider, refresh and
// choose. Along the way neither answers nor output may show the key.
TEST(Models, OfAServerOfOnesOwn) {
  const ModelServer server(serve);
  const Program program({.environment = {{"MODEL_KEY", key}}});
  const std::string base_url = server.url("/v1");
  // The key can be given as the name of an environment variable, "$MODEL_KEY", so the
  // configuration need not hold the key itself.
  const auto provider = [&](std::string_view api_key) {
    return Json{{"baseUrl", base_url}, {"api", "openai-completions"}, {"apiKey", api_key}};
  };

  const Answer found = program.post("/api/models-config/discover",
                                    {{"providerName", "mine"}, {"provider", provider("$MODEL_KEY")}});
  EXPECT_EQ(found.status, 200);
  // The address already ended in /v1, so the list is found at /v1/models and not below a second
  // /v1.
  EXPECT_EQ(found.json().at("endpoint"), Json(base_url + "/models"));
  // Uses a key that the server does not accept. Both paths get the same body, although the search
  // for models has no use for the model in it.
  const auto refused = [&](std::string_view path) {
    return program
        .post(std::string(path), {{"providerName", "mine"},
                                  {"provider", provider("!echo other-secret")},
                                  {"model", {{"id", "one"}}}})
        .body;
  };
  // The server sent the wrong key back in its text; in the answer three asterisks stand in its
  // place.
  EXPECT_THAT(refused("/api/models-config/discover"),
              testing::HasSubstr("Upstream returned HTTP 401 Unauthorized: Wrong: Bearer ***"));
  // A failed trial is a result like any other, with its time, and not an error of the request.
  EXPECT_THAT(refused("/api/models-config/test"), testing::HasSubstr(R"({"ok":false,"latencyMs":)"));

  const Json tested =
      program
          .post("/api/models-config/test",
                {{"providerName", "mine"}, {"provider", provider("$MODEL_KEY")}, {"model", {{"id", "one"}}}})
          .json();
  EXPECT_EQ(tested.at("ok"), Json(true));
  EXPECT_EQ(tested.at("responseText"), Json("OK"));

  const auto test_with_tool = [&](std::string_view model) {
    return program
        .post("/api/models-config/test", {{"providerName", "mine"},
                                          {"provider", provider("$MODEL_KEY")},
                                          {"model", {{"id", model}}},
                                          {"withTool", true}})
        .body;
  };
  EXPECT_THAT(test_with_tool("one"), testing::HasSubstr(R"({"ok":true)"));
  EXPECT_THAT(test_with_tool("three"), testing::HasSubstr(R"({"ok":true)"));
  // The refusal is told apart from other failures by a flag of its own, next to the server's
  // words.
  EXPECT_THAT(test_with_tool("two"), testing::HasSubstr(R"(support tools","refusesTools":true})"));

  // Saves the variable's name, so the key is looked up in the environment when it is needed.
  const Json config{{"providers", {{"mine", provider("$MODEL_KEY")}}}};
  EXPECT_EQ(program
                .ask({.method = "PUT",
                      .url = "/api/models-config",
                      .headers = {{"Content-Type", "application/json"}},
                      .body = std::make_shared<const std::string>(write_json(config))})
                .status,
            200);
  const Answer refreshed = program.post("/api/models/refresh", {{"provider", "mine"}});
  // The 4 are all entries of both pages: "one" twice, "text-embedding" and "two".
  EXPECT_EQ(refreshed.body, R"({"completed":true,"changed":true,"source":"provider","models":4})");
  const Answer models = program.get("/api/models");
  // Of those 4 two can be chosen: the double entry counts once, and the embedding model is left
  // out.
  EXPECT_EQ(models.json().at("models"), (Json{{"mine:one", "one"}, {"mine:two", "two"}}));

  // The refusals above used another key; these texts come from requests that did send this one.
  for (const std::string& text : {found.body, models.body, refreshed.body, program.output()})
    EXPECT_THAT(text, testing::Not(testing::HasSubstr(key)));
}

TEST(Models, OfOneProviderComeWithoutThoseOfOthers) {
  // Offers models of two providers, so that a refresh meant for one has something of the other to
  // bring in by mistake.
  const ModelServer catalogue([](const RecordedRequest&) {
    return Reply{.steps = {R"({"xiaomi": {"api": "http://x/v1", "models": {"mimo": {}, "mimo-tts": {}}},)"
                           R"( "xai": {"models": {"grok-embedding": {}}}})"}};
  });
  const Program program(
      {.environment = {{"NIMBO_MODELS_DEV_URL", catalogue.url("/")}, {"XAI_API_KEY", key}}});
  // One provider gets its key here and the other from the environment, so a missing key is no
  // reason for either's models to stay away.
  program.post("/api/auth/api-key/xiaomi", {{"apiKey", key}});
  const auto models = [&] { return program.get("/api/models").json().at("models").as_object(); };
  const JsonObject before = models();
  const auto refresh = [&](std::string_view provider, bool only) {
    return program.post("/api/models/refresh", {{"provider", provider}, {"only", only}}).body;
  };
  EXPECT_EQ(refresh("xiaomi", true), R"({"completed":true,"changed":true})");
  JsonObject after = models();
  // Taking out the one new model must give back the old list exactly. So neither "mimo-tts" nor
  // the other provider's model has come along.
  EXPECT_TRUE(after.erase("xiaomi:mimo"));
  EXPECT_EQ(after, before);
  // With "only" an unknown provider is refused with a reason. Without it the same name leads to a
  // refresh of everything, which brings in the model checked below.
  EXPECT_EQ(refresh("tessel", true), R"({"completed":false,"changed":false,"reason":"unknown-provider"})");
  EXPECT_EQ(refresh("tessel", false), R"({"completed":true,"changed":true})");
  EXPECT_TRUE(models().contains("xai:grok-embedding"));
}

// Only their address and prices are told here: what they can do stands in the catalogue.
TEST(Models, AreAskedWhereTheyAreToday) {
  Workshop workshop;
  // Has a single reply to give, which is enough for the one prompt.
  const ModelServer other(ModelScript({ModelReply{{Say{"From elsewhere."}}}}));
  const Program program(workshop.program());
  const std::string session = new_session(program, workshop);
  StreamClient page(program);
  page.subscribe("agent:" + session);
  const std::string models = workshop.folder / "agent/models.json";
  // Written after the session was made and the page subscribed, so the program must take up the
  // new address while it runs. The rest of the file stays as it was.
  write_file(models, replace_all(read_file(models).value(), workshop.model.url(""), other.url(""))).value();
  program.post("/api/agent/" + session, prompt("Where are you?"));
  page.event("prompt_done");
  EXPECT_EQ(other.request_count(), 1);
  // The old address must not be tried at all, not even before the new one.
  EXPECT_EQ(workshop.model.request_count(), 0);
}

// Runs the same question, with a picture and little thinking, through three protocols. All three
// providers are led to one local server, whose recorded requests show how each protocol writes the
// two.
TEST(Models, OfTheCatalogueThinkAndSeeInTheirOwnProtocols) {
  const std::string picture =
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  // The last two texts are pieces that the request's body must contain, letter for letter, so they
  // depend on the order in which the members are written.
  const struct {
    const char *provider, *model, *api;
    std::string thinking, seeing;
  } cases[] = {
      {"anthropic", "claude-sonnet-4-5", "anthropic-messages",
       R"("thinking":{"type":"enabled","budget_tokens":2048,)",
       R"("source":{"type":"base64","media_type":"image/png","data":")" + picture},
      {"openai", "gpt-5", "openai-responses", R"("reasoning":{"effort":"low"})",
       R"("image_url":"data:image/png;base64,)" + picture},
      {"openrouter", "anthropic/claude-sonnet-4.5", "openai-completions", R"("reasoning_effort":"low")",
       R"("image_url":{"url":"data:image/png;base64,)" + picture},
  };
  Workshop workshop;
  // The 60,000 cached tokens are part of the 100,000 of input, which leaves 40,000 at the full
  // price.
  workshop.script.set_last_answer(
      ModelReply{.parts = {Say{"Red."}}, .tokens = {.input = 100'000, .cached = 60'000, .output = 1000}});
  // Two files are filled: one with each provider's models, protocols and prices, the other with
  // the address that leads to the local server.
  JsonObject lists, addresses;
  for (const auto& row : cases) {
    addresses[row.provider] = {{"baseUrl", workshop.model.url("")}};
    lists[row.provider] = {
        {"models",
         JsonArray{{{"id", row.model},
                    {"api", row.api},
                    {"cost", {{"input", 3}, {"output", 15}, {"cacheRead", 0.5}, {"cacheWrite", 4}}}}}}};
  }
  write_file(workshop.folder / "agent/models-store.json", write_json(lists)).value();
  write_file(workshop.folder / "agent/models.json", write_json(JsonObject{{"providers", addresses}})).value();
  ProgramOptions options = workshop.program();
  // Each provider needs a key of its own before its models can be used; the value does not matter
  // to the local server.
  options.environment = {{"ANTHROPIC_API_KEY", key}, {"OPENAI_API_KEY", key}, {"OPENROUTER_API_KEY", key}};
  const Program program(options);

  // Counts requests across all rounds, because the server records them in one sequence. It holds
  // as long as each question causes exactly one request.
  size_t asked = 0;
  for (const auto& row : cases) {
    SCOPED_TRACE(row.api);
    const Answer made = program.post("/api/agent/new", {{"cwd", workshop.folder / "project"},
                                                        {"type", "ensure_session"},
                                                        {"backend", "quick"},
                                                        {"provider", row.provider},
                                                        {"modelId", row.model},
                                                        {"thinkingLevel", "low"}});
    const std::string session(made.json().at("sessionId").as_string());
    StreamClient page(program);
    page.subscribe("agent:" + session);
    Json question = prompt("Which colour?");
    question.as_object()["images"] = {{{"data", picture}, {"mimeType", "image/png"}}};
    program.post("/api/agent/" + session, question);
    page.event("prompt_done");
    const Json stats = program.post("/api/agent/" + session, {{"type", "get_session_stats"}}).json();
    // Prices are per million tokens: 40,000 x 3 gives 0.12, 60,000 cached x 0.5 gives 0.03, and
    // 1,000 of output x 15 gives 0.015. Nothing is charged for writing to the cache.
    EXPECT_DOUBLE_EQ(stats.at("data").at("cost").as_double(), 0.12 + 0.03 + 0.015);
    const std::string body = workshop.model.request(asked++)->body;
    EXPECT_THAT(body, testing::HasSubstr(row.thinking));
    EXPECT_THAT(body, testing::HasSubstr(row.seeing));
  }
}

// Asks for a balance without a key, with one, and from a server that redirects. The second server
// stands at the end of the redirect and counts whether anyone followed.
TEST(Models, TellWhatIsLeftOfTheBalance) {
  const ModelServer elsewhere([](const RecordedRequest&) { return Reply{}; });
  const ModelServer server([&](const RecordedRequest& request) {
    if (request.header("Authorization") != std::string("Bearer ") + key) return Reply{.status = 401};
    // The provider's address ends in /v1, but the balance is asked for at the root of the server.
    if (request.target == "/user/balance")
      return Reply{.steps = {R"({"balance_infos": [{"currency": "USD", "total_balance": "5"}]})"}};
    return Reply{.status = 302, .headers = {{"Location", elsewhere.url("/")}}};
  });
  const Program program({.environment = {{"BALANCE_KEY", key}}});
  const auto ask = [&](std::string_view provider) {
    return program.post("/api/provider-usage/query", {{"providerId", provider}}).body;
  };
  // Writes into the directory of the running program, so the queries below must notice files that
  // came after its start.
  const auto write = [&](const char* name, const Json& content) {
    write_file(program.agent_directory() + "/" + name, write_json(content)).value();
  };
  const Json provider{{"baseUrl", server.url("/v1")}, {"api", "openai-completions"}};
  write("models.json", {{"providers", {{"deepseek", provider}, {"openrouter", provider}}}});
  // The provider is known by now but has no credential, which gives a status of its own and no
  // failed query.
  EXPECT_THAT(ask("deepseek"), testing::HasSubstr(R"("status":"auth-unavailable","message":"Connect this)"));
  const Json credential{{"type", "api_key"}, {"key", "$BALANCE_KEY"}};
  write("auth.json", {{"deepseek", credential}, {"openrouter", credential}});

  // The server gives the balance as the text "5", the answer as a number. That it came at all
  // shows that the variable's name was replaced by its value.
  EXPECT_THAT(ask("deepseek"), testing::HasSubstr(R"("remaining":5.0,"unit":"currency","currency":"USD"}])"));
  EXPECT_EQ(
      ask("openrouter"),
      R"({"providerId":"openrouter","status":"query-failed","message":"The provider usage query failed."})");
  // A redirect counts as a failure and is not followed, so the key never reaches the other server.
  EXPECT_EQ(elsewhere.request_count(), 0);
  // The provider's id is compared with regard to case.
  EXPECT_EQ(ask("DeepSeek"), R"({"error":"Unsupported provider"})");
  EXPECT_THAT(program.output(), testing::Not(testing::HasSubstr(key)));
}

}  // namespace
}  // namespace corvid::test
