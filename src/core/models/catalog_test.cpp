#include "core/models/catalog.h"

#include <gmock/gmock.h>

#include "core/models/providers.h"
#include "core/models/stored_lists.h"

namespace corvid {
namespace {

TEST(ModelCatalog, HoldsModelsThatTheirProvidersUnderstand) {
  const ModelMap& catalog = builtin_model_catalog();
  EXPECT_GT(catalog.size(), 500);
  for (const auto& [key, definition] : catalog) {
    EXPECT_TRUE(find_provider_info(definition->provider)) << key;
    const Model model = to_provider_model(*definition);
    // The strict reader must find nothing to complain about, or something was left out on the way.
    JsonObject record = to_json(*definition).get_object();
    record["compat"] = to_json(model.compat);
    const auto read = from_json<Model>(record);
    ASSERT_TRUE(read) << key << ": " << read.error().message;
    EXPECT_EQ(to_json(*read), to_json(model)) << key;
    EXPECT_GT(model.context_window, 0) << key;
    EXPECT_GT(model.max_tokens, 0) << key;
    EXPECT_FALSE(model.api == model_api::anthropic_messages && model.base_url.ends_with("/v1")) << key;
  }
}

TEST(ModelCatalog, CompletesStoredLists) {
  ModelMap models = builtin_model_catalog();
  const ModelDef known = *models.find("anthropic/claude-opus-4-5")->second;
  const Json lists = parse_json(R"({"xai": {"models": []}, "groq": {"models": 1}, "anthropic": {"models": [
      {"id": "claude-opus-4-5", "reasoning": false, "cost": null},
      {"id": "new", "api": "anthropic-messages", "baseUrl": "http://old"}, {"name": "no id"}]},
      "strange": {"models": [{"id": "m", "baseUrl": "http://h/{SECRET}/{CLOUDFLARE_ACCOUNT_ID}/{"}]}})")
                         .value();
  apply_stored_lists(models, lists.get_object(), {});

  const auto count = [&](std::string_view provider) {
    size_t models_there = 0;
    for_each_model_of(models, provider, [&](auto) { ++models_there; });
    return models_there;
  };
  EXPECT_EQ(count("xai"), 0);
  EXPECT_GT(count("groq"), 0);
  EXPECT_EQ(count("anthropic"), 2);
  const ModelDef& stored = *models.find("anthropic/claude-opus-4-5")->second;
  EXPECT_FALSE(stored.reasoning);
  EXPECT_EQ(stored.cost, known.cost);
  EXPECT_EQ(stored.name, "claude-opus-4-5");
  EXPECT_EQ(stored.api, known.api);
  const ModelDef& added = *models.find("anthropic/new")->second;
  EXPECT_EQ(added.api, "anthropic-messages");
  EXPECT_EQ(added.base_url, known.base_url);

  EXPECT_EQ(models.find("strange/m")->second->base_url, "http://h/%7BSECRET}/{CLOUDFLARE_ACCOUNT_ID}/{");

  // An address in models.json comes first: that is where requests and the key have to go.
  apply_stored_lists(models, lists.get_object(), {{"anthropic", {{"baseUrl", "http://proxy"}}}});
  EXPECT_EQ(models.find("anthropic/new")->second->base_url, "");
}

}  // namespace
}  // namespace corvid
