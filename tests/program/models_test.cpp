// A model server of the user's own, from its address to a model that can be chosen.
#include <gmock/gmock.h>

#include "os/file.h"
#include "support/model_server.h"
#include "support/program.h"

namespace corvid::test {
namespace {

constexpr const char* key = "top-secret-key";

Reply serve(const RecordedRequest& request) {
  const std::string target = request.target;
  const std::string sent(request.header("Authorization"));
  if (sent != std::string("Bearer ") + key) return {.status = 401, .steps = {"Wrong: " + sent}};
  if (target == "/v1/models")
    return {
        .steps = {R"({"data": [{"id": "one"}, {"id": "one"}, {"id": "text-embedding"}, {"id": "two"}]})"}};
  if (target == "/v1/chat/completions") return {.steps = {"OK"}};
  return {.status = 404};
}

TEST(Models, OfAServerOfOnesOwn) {
  const ModelServer server(serve);
  const Program program({.environment = {{"MODEL_KEY", key}}});
  const std::string base_url = server.url("/v1");
  const auto provider = [&](std::string_view api_key) {
    return Json{{"baseUrl", base_url}, {"api", "openai-completions"}, {"apiKey", api_key}};
  };

  const Answer found = program.post("/api/models-config/discover",
                                    {{"providerName", "mine"}, {"provider", provider("$MODEL_KEY")}});
  EXPECT_EQ(found.status, 200);
  EXPECT_EQ(found.json().at("endpoint"), Json(base_url + "/models"));
  const auto refused = [&](std::string_view path) {
    return program
        .post(std::string(path), {{"providerName", "mine"},
                                  {"provider", provider("!echo other-secret")},
                                  {"model", {{"id", "one"}}}})
        .body;
  };
  EXPECT_THAT(refused("/api/models-config/discover"),
              testing::HasSubstr("Upstream returned HTTP 401 Unauthorized: Wrong: Bearer ***"));
  EXPECT_THAT(refused("/api/models-config/test"), testing::HasSubstr(R"({"ok":false,"latencyMs":)"));

  const Json tested =
      program
          .post("/api/models-config/test",
                {{"providerName", "mine"}, {"provider", provider("$MODEL_KEY")}, {"model", {{"id", "one"}}}})
          .json();
  EXPECT_EQ(tested.at("ok"), Json(true));
  EXPECT_EQ(tested.at("responseText"), Json("OK"));

  const Json config{{"providers", {{"mine", provider("$MODEL_KEY")}}}};
  EXPECT_EQ(program
                .ask({.method = "PUT",
                      .url = "/api/models-config",
                      .headers = {{"Content-Type", "application/json"}},
                      .body = std::make_shared<const std::string>(write_json(config))})
                .status,
            200);
  const Answer refreshed = program.post("/api/models/refresh", {{"provider", "mine"}});
  EXPECT_EQ(refreshed.body, R"({"completed":true,"changed":true,"source":"provider","models":4})");
  const Answer models = program.get("/api/models");
  EXPECT_EQ(models.json().at("models"), (Json{{"mine:one", "one"}, {"mine:two", "two"}}));

  for (const std::string& text : {found.body, models.body, refreshed.body, program.output()})
    EXPECT_THAT(text, testing::Not(testing::HasSubstr(key)));
}

TEST(Models, TellWhatIsLeftOfTheBalance) {
  const ModelServer elsewhere([](const RecordedRequest&) { return Reply{}; });
  const ModelServer server([&](const RecordedRequest& request) {
    if (request.header("Authorization") != std::string("Bearer ") + key) return Reply{.status = 401};
    if (request.target == "/user/balance")
      return Reply{.steps = {R"({"balance_infos": [{"currency": "USD", "total_balance": "5"}]})"}};
    return Reply{.status = 302, .headers = {{"Location", elsewhere.url("/")}}};
  });
  const Program program({.environment = {{"BALANCE_KEY", key}}});
  const auto ask = [&](std::string_view provider) {
    return program.post("/api/provider-usage/query", {{"providerId", provider}}).body;
  };
  const auto write = [&](const char* name, const Json& content) {
    write_file(program.agent_directory() + "/" + name, write_json(content)).value();
  };
  const Json provider{{"baseUrl", server.url("/v1")}, {"api", "openai-completions"}};
  write("models.json", {{"providers", {{"deepseek", provider}, {"openrouter", provider}}}});
  EXPECT_THAT(ask("deepseek"), testing::HasSubstr(R"("status":"auth-unavailable","message":"Connect this)"));
  const Json credential{{"type", "api_key"}, {"key", "$BALANCE_KEY"}};
  write("auth.json", {{"deepseek", credential}, {"openrouter", credential}});

  EXPECT_THAT(ask("deepseek"), testing::HasSubstr(R"("remaining":5.0,"unit":"currency","currency":"USD"}])"));
  EXPECT_EQ(
      ask("openrouter"),
      R"({"providerId":"openrouter","status":"query-failed","message":"The provider usage query failed."})");
  EXPECT_EQ(elsewhere.request_count(), 0);
  EXPECT_EQ(ask("DeepSeek"), R"({"error":"Unsupported provider"})");
  EXPECT_THAT(program.output(), testing::Not(testing::HasSubstr(key)));
}

}  // namespace
}  // namespace corvid::test
