#include "core/models/external_catalog.h"

#include <gmock/gmock.h>

#include "core/models/catalog_search.h"
#include "core/models/custom_providers.h"
#include "core/models/stored_lists.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;

CatalogModels sample() {
  return import_catalog_models(parse_json(R"({
      "Maker": {"name": " The Maker ", "api": "https://api.maker.example/v1", "models": {
        "big": {"name": "Big", "reasoning": true, "limit": {"context": 100, "output": -5},
                "modalities": {"input": [" TEXT", "audio", "Image", "text"]},
                "cost": {"input": 1, "output": -0.0, "cache_read": -1, "cache_write": "x"}},
        "": {}}},
      "other": {"models": {"x": {"id": "Maker/BIG"}, "y": {"id": "big", "name": "Big", "cost": {"input": 2, "output": 3}}}},
      "list": {"models": []}, "text": "x"})")
                                   .value());
}

std::vector<std::string> keys(const CatalogModels& models) {
  std::vector<std::string> keys;
  for (const CatalogModel& model : models) keys.push_back(model.key);
  return keys;
}

TEST(ExternalCatalog, IsReadAsFarAsItMakesSense) {
  const CatalogModels models = sample();
  EXPECT_THAT(keys(models), ElementsAre("Maker/big", "other/Maker/BIG", "other/big"));
  EXPECT_EQ(write_json(to_json(models[0])),
            R"({"key":"Maker/big","provider":"Maker","providerName":"The Maker","id":"big","name":"Big",)"
            R"("cost":{"input":1.0,"output":0.0,"cacheRead":null,"cacheWrite":null},)"
            R"("providerBaseUrl":"https://api.maker.example/v1","reasoning":true,"input":["text","image"],)"
            R"("contextWindow":100})");
  EXPECT_THAT(import_catalog_models(Json("x")), testing::IsEmpty());
}

TEST(ExternalCatalog, FindsTheBestFirst) {
  const CatalogModels models = sample();
  EXPECT_THAT(keys(search_catalog_models(models, " Big", "", 50)),
              ElementsAre("Maker/big", "other/big", "other/Maker/BIG"));
  EXPECT_THAT(keys(search_catalog_models(models, "big", "OTHER", 50)),
              ElementsAre("other/big", "Maker/big", "other/Maker/BIG"));
  EXPECT_THAT(keys(search_catalog_models(models, "", "", 0)), ElementsAre("Maker/big"));
  EXPECT_THAT(keys(search_catalog_models(models, "none", "other", 5)), ElementsAre());
}

TEST(ExternalCatalog, RecommendsWhatItKnowsOfAModel) {
  const auto recommend = [models = sample()](std::string_view id, std::string_view provider,
                                             std::string_view url) {
    return write_json(recommend_catalog_preset(models, id, provider, url));
  };
  const std::string big =
      R"("preset":{"name":"Big","reasoning":true,"input":["text","image"],"contextWindow":100,)"
      R"("cost":{"input":1.0,"output":0.0,"cacheRead":0.0,"cacheWrite":0.0}})";
  EXPECT_THAT(recommend("models/BIG", "the-maker", ""), testing::HasSubstr(big));
  EXPECT_THAT(recommend("big", "", "HTTPS://eu.API.maker.example:1/x"), testing::HasSubstr(big));
  EXPECT_THAT(recommend("big", "", "https://notapi.maker.example"),
              testing::HasSubstr(R"("metadataMethod":"consensus","matchedProviderId":null)"));
  EXPECT_EQ(recommend("small", "", ""),
            R"({"exactMatches":0,"metadataMethod":"none","preset":{},"price":{"status":"unreliable",)"
            R"("reason":"no-exact-match","support":0,"total":0}})");
}

TEST(ExternalCatalog, LeavesKnownProvidersWithinReach) {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};
  const auto import = [&](std::string_view document) {
    return store_imported_models(paths, import_catalog_models(parse_json(document).value()));
  };
  const std::string_view document =
      R"({"anthropic": {"models": {"new": {}}}, "groq": {"models": {"n": {}}}})";
  EXPECT_TRUE(import(document).value());
  EXPECT_FALSE(import(document).value());
  const auto anthropic = resolve_model_reference(paths, "anthropic", "new");
  ASSERT_TRUE(anthropic);
  EXPECT_EQ(anthropic->api, "anthropic-messages");
  EXPECT_EQ(anthropic->base_url, "https://api.anthropic.com");
  EXPECT_EQ(resolve_model_reference(paths, "groq", "n")->base_url, "https://api.groq.com/openai/v1");
}

TEST(ExternalCatalog, KnowsNothingOfAServerOfOnesOwn) {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};
  const auto import = [&] {
    return store_imported_models(
        paths, import_catalog_models(parse_json(R"({"lab": {"models": {"public": {}}}})").value()));
  };
  const auto offers = [&](std::string_view id) {
    return resolve_model_reference(paths, "lab", id) != nullptr;
  };
  const auto write_providers = [&](std::string_view providers) {
    const JsonObject earlier = load_provider_entries(paths);
    ASSERT_TRUE(write_file(models_json_path(paths), fmt::format(R"({{"providers": {}}})", providers)));
    ASSERT_TRUE(forget_outdated_lists(paths, earlier));
  };
  EXPECT_TRUE(import().value());
  EXPECT_TRUE(offers("public"));
  write_providers(R"({"lab": {"baseUrl": "http://one"}})");
  EXPECT_FALSE(offers("public"));
  EXPECT_FALSE(import().value());
  EXPECT_FALSE(offers("public"));

  ASSERT_TRUE(store_discovered_models(paths, "lab", provider_address(paths, "lab"), {{"found"}}));
  write_providers(R"({"lab": {"baseUrl": "http://moved"}})");
  EXPECT_TRUE(offers("found"));
  write_providers("{}");
  write_providers(R"({"lab": {"baseUrl": "http://other"}})");
  EXPECT_FALSE(offers("found"));
}

TEST(ModelListing, NewModelsAreReachedLikeTheirRelatives) {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};
  const auto refresh = [&](const std::string& provider, std::vector<DiscoveredModel> models) {
    auto connection = provider_address(paths, provider);
    ASSERT_TRUE(store_discovered_models(paths, provider, connection, models));
  };
  refresh("opencode", {{"claude-opus-99"}, {"gpt-99"}, {"claude-opus-4-1"}});
  EXPECT_EQ(resolve_model_reference(paths, "opencode", "claude-opus-99")->api, "openai-completions");
  EXPECT_EQ(resolve_model_reference(paths, "opencode", "gpt-99")->base_url, "https://opencode.ai/zen/v1");
  EXPECT_EQ(resolve_model_reference(paths, "opencode", "claude-opus-4-1")->api, "anthropic-messages");

  refresh("anthropic", {{"claude-opus-99"}, {"stranger"}});
  const Model opus = to_provider_model(*resolve_model_reference(paths, "anthropic", "claude-opus-99"));
  EXPECT_TRUE(opus.reasoning);
  EXPECT_EQ(compat_of<AnthropicMessagesCompat>(opus).force_adaptive_thinking, true);
  EXPECT_FALSE(resolve_model_reference(paths, "anthropic", "stranger")->reasoning);
}

TEST(ModelListing, IsReadInTheFormOfItsProtocol) {
  const auto read = [](std::string_view api, std::string_view answer) {
    std::vector<std::string> models;
    for (const DiscoveredModel& model : parse_model_listing(api, parse_json(answer).value()))
      models.push_back(model.id + ":" + model.name.value_or("-"));
    return models;
  };
  EXPECT_THAT(
      read(
          "google-generative-ai",
          R"({"models": [{"name": "models/a", "displayName": "A"}, {"name": "models/"}, {"name": "x/b"}, 1]})"),
      ElementsAre("a:A", "x/b:-"));
  EXPECT_THAT(
      read(
          "anthropic-messages",
          R"({"data": [{"id": "a", "display_name": 1, "displayName": "A"}, {"id": "b", "displayName": "B"}, {"id": ""}]})"),
      ElementsAre("a:-", "b:B"));
}

}  // namespace
}  // namespace corvid
