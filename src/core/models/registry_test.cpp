#include "core/models/registry.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "core/models/custom_providers.h"
#include "core/models/patterns.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;

struct RegistryTest : testing::Test {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};

  void write(std::string_view file, std::string_view text) const {
    ASSERT_TRUE(write_file(folder / file, text));
  }
  static std::vector<std::string> ids(const ModelStore& store) {
    std::vector<std::string> ids;
    for (const ModelListEntry& model : store.models) ids.push_back(model.provider + "/" + model.id);
    return ids;
  }
};

TEST_F(RegistryTest, ListsWhatCanBeUsed) {
  write("models.json", R"({"providers": {  // a comment
      "local": {"name": " Mine ", "baseUrl": "http://h/v1", "apiKey": "$CORVID_TEST_UNSET", "models": [
        {"id": "z", "name": "A", "reasoning": true, "thinkingLevelMap": {"max": "m", "low": null}},
        {"id": "b", "contextWindow": 7}]},
      "keyless": {"models": [{"id": "m"}]},
      "single": {"models": [{"id": "m", "apiKey": "its own"}]},
      "stored": {"models": [{"id": "m"}, {"id": "n"}]}}})");
  write("auth.json", R"({"stored": {}})");
  write("settings.json", R"({"enabledModels": ["local/*:high", "stored/m"], "defaultProvider": "stored",
      "defaultModel": "n"})");

  const auto [enabled, all] = load_model_stores(paths);
  EXPECT_THAT(ids(all), ElementsAre("local/z", "local/b", "single/m", "stored/m", "stored/n"));
  EXPECT_EQ(all.default_model.value().id, "n");
  EXPECT_THAT(ids(enabled), ElementsAre("local/z", "local/b", "stored/m"));
  EXPECT_EQ(
      write_json(to_json(enabled)),
      R"({"models":{"local:b":"b","local:z":"A","stored:m":"m"},"modelList":[)"
      R"({"id":"z","name":"A","provider":"local","providerName":"Mine","input":["text"]},)"
      R"({"id":"b","name":"b","provider":"local","providerName":"Mine","input":["text"],"contextWindow":7},)"
      R"({"id":"m","name":"m","provider":"stored","providerName":"stored","input":["text"]}],)"
      R"("defaultModel":{"provider":"local","modelId":"z"},"defaultThinkingLevel":"medium",)"
      R"("savedDefaultThinkingLevel":null,"thinkingLevels":{"local:b":["off"],)"
      R"("local:z":["off","minimal","medium","high","max"],"stored:m":["off"]},)"
      R"("thinkingLevelMaps":{"local:z":{"low":null,"max":"m"}},)"
      R"("thinkingLevelPins":{"local/b":"high","local/z":"high"},"isScoped":true,)"
      R"("ownAgent":{"isOpen":true,"beginsWith":{"provider":"local","modelId":"z"}}})");

  const auto model = resolve_model_reference(paths, "local", "b");
  ASSERT_TRUE(model);
  EXPECT_EQ(model->base_url, "http://h/v1");
  const CancelToken& none = CancelToken::none();
  EXPECT_EQ(model_api_key(paths, {.id = "b", .provider = "local"}, none), std::nullopt);
  EXPECT_EQ(model_api_key(paths, {.id = "m", .provider = "single"}, none)->text, "its own");
  EXPECT_FALSE(resolve_model_reference(paths, "local", "y"));
}

TEST(ModelPatterns, FindTheModelsOfAProvider) {
  const ModelKeys all{"alpha/one", "alphabet/two", "alpha", "beta/alpha/three", "alpha/one"};
  EXPECT_EQ(keys_of_provider(all, "alpha"), (ModelKeys{"alpha/one", "alpha/one"}));
}

TEST_F(RegistryTest, BeginsWithAModelThatOurAgentCanTalkTo) {
  write("models.json", R"({"providers": {
      "a": {"api": "bedrock-converse-stream", "models": [{"id": "m"}]},
      "b": {"api": "anthropic-messages", "models": [{"id": "m"}]}}})");
  write("auth.json", R"({"a": {}})");
  EXPECT_EQ(default_model(paths)->provider, "a");
  write("auth.json", R"({"a": {}, "b": {}})");
  EXPECT_EQ(default_model(paths)->provider, "b");
}

TEST_F(RegistryTest, TellsWhatOurAgentCanAskAndWithWhichItBegins) {
  const struct {
    std::string_view credentials, models, settings, own_agent, addresses = "{}";
  } cases[] = {
      // A ChatGPT login is no key for OpenAI's own address, but may be one for another.
      {R"({"openai": {"type": "oauth", "access": "t"}})", R"({"openai": {"models": [{"id": "o3"}]}})", "{}",
       R"({"outOfReach":{"openai:o3":"login"},"isOpen":true,)"
       R"("beginsWith":{"provider":"openai","modelId":"o3"}})"},
      {R"({"openai": {"type": "oauth", "access": "t"}})", R"({"openai": {"models": [{"id": "o3"}]}})", "{}",
       R"({"isOpen":true,"beginsWith":{"provider":"openai","modelId":"o3"}})",
       R"({"providers": {"openai": {"baseUrl": "http://h"}}})"},
      // A service that speaks one of our protocols beside its own is no word for what a gateway does.
      {R"({"mistral": {}})", R"({"mistral": {"models": [{"id": "m", "api": "mistral-conversations"}]}})",
       "{}", R"({"isOpen":true,"beginsWith":{"provider":"mistral","modelId":"m"}})"},
      {R"({"mistral": {}})", R"({"mistral": {"models": [{"id": "m", "api": "mistral-conversations"}]}})",
       "{}",
       R"({"outOfReach":{"mistral:m":"protocol"},"isOpen":true,)"
       R"("beginsWith":{"provider":"mistral","modelId":"m"}})",
       R"({"providers": {"mistral": {"baseUrl": "http://h"}}})"},
      {R"({"azure": {}, "google": {}, "xai": {}})",
       R"({"azure": {"models": [{"id": "gpt-5"}]}, "google": {"models": [{"id": "a"}]},
           "xai": {"models": [{"id": "grok-2"}, {"id": "grok-4.8"}]}})",
       "{}",
       R"({"outOfReach":{"azure:gpt-5":"protocol"},"isOpen":true,)"
       R"("beginsWith":{"provider":"xai","modelId":"grok-4.8"}})"},
      {R"({"azure": {}, "xai": {}})",
       R"({"azure": {"models": [{"id": "gpt-5"}]}, "xai": {"models": [{"id": "grok-2"}]}})",
       R"({"defaultProvider": "azure", "defaultModel": "gpt-5"})",
       R"({"outOfReach":{"azure:gpt-5":"protocol"},"beginsWith":{"provider":"xai","modelId":"grok-2"}})"},
      {R"({"xai": {}})", R"({"xai": {"models": [{"id": "grok-2"}]}})",
       R"({"defaultProvider": "xai", "defaultModel": "grok-2"})", "null"},
  };
  for (const auto& row : cases) {
    write("auth.json", row.credentials);
    write("models-store.json", row.models);
    write("settings.json", row.settings);
    write("models.json", row.addresses);
    EXPECT_EQ(write_json(to_json(load_model_stores(paths).enabled.own_agent)), row.own_agent) << row.models;
  }
}

TEST_F(RegistryTest, AsksAllModelsOfAProviderWhereTheUserSays) {
  write("models.json", R"({"providers": {"anthropic": {"baseUrl": "http://gateway"},
      "mistral": {"baseUrl": "http://mine", "api": "openai-completions", "models": [{"id": "m"}]},
      "minimax": {"baseUrl": ""}}})");
  for (const char* lists : {"{}", R"({"anthropic": {"models": [{"id": "new", "baseUrl": "http://old"}]}})"}) {
    write("models-store.json", lists);
    std::map<std::string, std::set<std::string>> addresses;
    for (const auto& [key, model] : load_available_models(paths))
      addresses[model->provider].insert(model->base_url);
    EXPECT_THAT(addresses["anthropic"], ElementsAre("http://gateway")) << lists;
    EXPECT_THAT(addresses["mistral"], ElementsAre("http://mine"));
    EXPECT_THAT(addresses["minimax"], ElementsAre("https://api.minimax.io/anthropic"));
  }
}

TEST(ModelPatterns, SelectModels) {
  const ModelKeys keys{"a/m", "a/n:1", "b/m"};
  const struct {
    Patterns patterns;
    std::set<std::string> selected;
  } cases[] = {
      {{"a/*"}, {"a/m", "a/n:1"}},
      {{"!a/*"}, {"b/m"}},
      {{"a/*", "!a/*"}, {}},
      {{"*:high", "!!b/m"}, {"a/m", "a/n:1"}},
      {{"a/n:1:low"}, {"a/n:1"}},
      {{"{a,b}/[m]"}, {"a/m", "b/m"}},
      {{""}, {}},
      {{"["}, {}},
      {{"!*"}, {}},
  };
  for (const auto& row : cases) EXPECT_EQ(apply_model_patterns(row.patterns, keys), row.selected);

  const Patterns levels{"*:high", "a/n:1:low", "!b/m:max"}, away{"a/*", "c/*:low"};
  EXPECT_THAT(render_enabled_models({"a/m", "a/n:1"}, keys, levels), ElementsAre("a/m:high", "a/n:1:low"));
  EXPECT_THAT(render_enabled_models({"a/m", "a/n:1", "b/m"}, keys, levels), ElementsAre());
  EXPECT_THAT(render_enabled_models({}, keys, levels), ElementsAre("!*"));
  EXPECT_THAT(render_enabled_models({"a/m"}, keys, away), ElementsAre("c/*:low", "a/m"));
  EXPECT_THAT(render_enabled_models({}, keys, away), ElementsAre("c/*:low"));
  EXPECT_THAT(stale_patterns({"a/*", "c/*:low", "!x"}, keys), ElementsAre("c/*:low", "!x"));
}

TEST(ModelPatterns, MeanTheModelThatHasTheirWholeName) {
  const ModelKeys keys{"o/phi3", "o/phi3:medium"};
  EXPECT_THAT(apply_model_patterns({"o/phi3:medium"}, keys), ElementsAre("o/phi3:medium"));
  EXPECT_THAT(apply_model_patterns({"!o/phi3:medium"}, keys), ElementsAre("o/phi3"));
  EXPECT_THAT(
      pattern_thinking_levels({"o/phi3:medium", "o/phi3:medium:low", "o/phi3:high"}, keys),
      ElementsAre(std::pair("o/phi3", ThinkingLevel::high), std::pair("o/phi3:medium", ThinkingLevel::low)));
  EXPECT_THAT(stale_patterns({"o/phi3:medium"}, keys), ElementsAre());
}

TEST(ImageSizeLimits, ArePositiveWholeNumbers) {
  const auto check = [](std::string_view id, std::string_view limit) {
    return check_image_size_limits(
        parse_json(
            fmt::format(R"({{"providers":{{"p":{{"models":[{{"id":{},"inputLimits":{{"images":{{"resize":)"
                        R"({{"maxBytes":{}}}}}}}}}]}}}}}})",
                        id, limit))
            .value());
  };
  for (const char* good : {"512", R"(" 512 ")", "9007199254740991"})
    EXPECT_EQ(check(R"("m")", good), std::nullopt) << good;
  for (const char* bad : {"0", "-1", "1.5", "true", R"("+5")", R"("5k")", R"("")", "9007199254740992"})
    EXPECT_EQ(check(R"("m")", bad), "Image size limit of p/m must be a positive whole number of bytes")
        << bad;
  EXPECT_EQ(check("1", "0"), "Image size limit of p/? must be a positive whole number of bytes");
  EXPECT_EQ(check(R"(" ")", "0"), std::nullopt);
}

}  // namespace
}  // namespace corvid
