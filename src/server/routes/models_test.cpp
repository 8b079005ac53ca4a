/*
 * Sends requests to the model, configuration and key routes through the fixture's ask helper and
 * compares the answer, status code first, with fixed text. Two of the tests begin with add_models
 * and then change what it stored. Within a test the requests build on each other, since each one
 * works on the files and state the earlier ones left. Moving or dropping a step therefore changes
 * what the later ones should answer.
 */
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::HasSubstr;
using testing::Not;

class ModelsRoutesTest : public RoutesTest {
 protected:
  // Stores three models under two providers: own/a, own/b and other/c. The pattern lists expected
  // further down are worked out from exactly these three.
  void add_models() const {
    EXPECT_EQ(ask("PUT", "models-config",
                  R"({"providers": {"own": {"apiKey": "secret", "baseUrl": "http://h", "models": [)"
                  R"({"id": "a"}, {"id": "b"}]}, "other": {"apiKey": "x", "models": [{"id": "c"}]}}})"),
              R"(200 {"success":true})");
  }
};

TEST_F(ModelsRoutesTest, ShowEveryChangeAtOnce) {
  // Asked before the models exist, so that a list kept from this request would show up as a stale
  // answer after add_models.
  EXPECT_THAT(ask("GET", "models"), Not(HasSubstr("own:a")));
  add_models();
  EXPECT_THAT(ask("GET", "models"), HasSubstr(R"("own:a":"a")"));
  EXPECT_THAT(ask("GET", "models"), testing::EndsWith(R"("isScoped":false})"));
  EXPECT_THAT(ask("GET", "models", "", "ownAgent=1"), HasSubstr(R"("ownAgent":{)"));
  EXPECT_EQ(ask("PUT", "models/default", R"({"provider": "own", "modelId": "b", "thinkingLevel": "low"})"),
            R"(200 {"ok":true})");
  EXPECT_THAT(ask("GET", "models"), HasSubstr(R"("defaultModel":{"provider":"own","modelId":"b"},)"
                                              R"("defaultThinkingLevel":"low")"));
  // The provider exists but has only a and b, so z gives 404. Leaving out modelId without sending
  // a thinkingLevel either is a malformed request and gives 400.
  EXPECT_EQ(ask("PUT", "models/default", R"({"provider": "own", "modelId": "z"})"),
            R"(404 {"error":"Model not available: own/z"})");
  EXPECT_EQ(ask("PUT", "models/default", R"({"provider": "own"})"),
            R"(400 {"error":"Expected provider and modelId, or a valid thinkingLevel"})");
}

// Each step starts from the patterns the one before it left, where null means no restriction.
// Switching own off leaves other/c, and adding own/b drops the unknown no/model. The rename yields
// new/b although no provider is called new, and only prune takes it out. Switching off the last
// entry gives "!*", not an empty list.
TEST_F(ModelsRoutesTest, EnableAndDisableModels) {
  add_models();
  const struct {
    const char *body, *patterns;
  } steps[] = {
      {R"({"op": "resync", "fullyEnabled": ["own"]})", "null"},
      {R"({"op": "provider", "provider": "own", "enabled": false})", R"(["other/c"])"},
      {R"({"op": "models", "refs": ["own/b", "no/model"]})", R"(["other/c","own/b"])"},
      {R"({"op": "resync", "renames": [{"from": "own", "to": "new"}], "fullyEnabled": ["other"]})",
       R"(["other/c","new/b"])"},
      {R"({"op": "prune"})", R"(["other/c"])"},
      {R"({"op": "models", "refs": ["other/c"], "enabled": false})", R"(["!*"])"},
      {R"({"op": "resync", "fullyEnabled": ["other"]})", R"(["other/c"])"},
      {R"({"op": "clear"})", "null"},
  };
  for (const auto& [body, patterns] : steps)
    EXPECT_THAT(ask("PUT", "models/enabled", body), HasSubstr(fmt::format(R"("patterns":{},)", patterns)))
        << body;
  EXPECT_EQ(ask("PUT", "models/enabled", "{}"), R"(400 {"error":"Invalid op"})");
}

TEST_F(ModelsRoutesTest, RefuseAConfigurationThatMakesNoSense) {
  EXPECT_EQ(ask("GET", "models-config"), R"(200 {"providers":{}})");
  EXPECT_EQ(ask("PUT", "models-config", "[]"), R"(400 {"error":"Expected a JSON object"})");
  EXPECT_EQ(ask("PUT", "models-config", R"({"providers": {"p": {"api": "oauth"}}})"),
            R"(400 {"error":"Provider p uses oauth but has no Base URL"})");
  // Damages the file behind the routes' back. Reading must then answer 422, and saving must be
  // refused, even with a valid body.
  ASSERT_TRUE(write_file(folder / "agent/models.json", "{"));
  EXPECT_EQ(ask("GET", "models-config"), R"(422 {"error":"models.json is not valid JSON"})");
  EXPECT_THAT(ask("PUT", "models-config", "{}"), HasSubstr("models.json is damaged"));
}

TEST_F(ModelsRoutesTest, StoreKeysWithoutShowingThem) {
  // A blank apiKey is refused although key holds a value: the first one present is used, whatever
  // it contains.
  EXPECT_EQ(ask("POST", "auth/api-key/own", R"({"apiKey": " ", "key": "k"})"),
            R"(400 {"error":"apiKey is required"})");
  EXPECT_EQ(ask("POST", "auth/api-key/typesafe", R"({"key": "top-secret"})"), R"(200 {"ok":true})");
  const std::string providers = ask("GET", "auth/providers");
  EXPECT_THAT(providers, HasSubstr(R"({"id":"typesafe","displayName":"TypeSafe","configured":true,)"
                                   R"("modelCount":0,"supportsOAuth":false,"source":"stored"})"));
  EXPECT_THAT(providers, HasSubstr(R"(,"usesCallbackServer":false,"loggedIn":false,"supportsApiKey":true})"));
  EXPECT_THAT(providers, Not(HasSubstr("missingForSignIn")));
  EXPECT_THAT(ask("GET", "auth/providers", "", "missingForSignIn=1"),
              HasSubstr(R"("github-copilot":"CORVID_GITHUB_CLIENT_ID")"));
  EXPECT_THAT(providers, Not(HasSubstr("top-secret")));
  // This key is stored without complaint but cannot be resolved, so its entry stays in the list
  // with configured false and unresolved true.
  EXPECT_EQ(ask("POST", "auth/api-key/typesafe", R"({"key": "!exit 1"})"), R"(200 {"ok":true})");
  EXPECT_THAT(ask("GET", "auth/providers"),
              HasSubstr(R"("configured":false,"modelCount":0,"supportsOAuth":false,"unresolved":true,)"));
  const std::string file = folder / "agent/auth.json";
  // The first round removes a stored key. The second runs with the file gone, and must still
  // succeed and write an empty object.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(ask("DELETE", "auth/api-key/typesafe"), R"(200 {"ok":true})");
    EXPECT_EQ(read_file(file), "{}\n");
    ASSERT_TRUE(remove_file(file));
  }
}

}  // namespace
}  // namespace corvid::server
