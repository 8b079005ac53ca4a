#include "core/models/definition.h"

#include <gmock/gmock.h>

#include <cstdlib>

namespace corvid {
namespace {

Model read(std::string_view json) {
  return to_provider_model(parse_model_def("p", parse_json(json).value()).value());
}

TEST(ModelDefinition, BecomesAModelWithWhatMakesSense) {
  const Model plain = read(R"({"id":"m","contextWindow":-1,"input":[],"reasoning":"yes"})");
  EXPECT_EQ(
      write_json(to_json(plain)),
      R"({"id":"m","name":"m","api":"openai-completions","provider":"p","baseUrl":"","reasoning":false,)"
      R"("input":["text"],"cost":{"tiers":[],"input":0.0,"output":0.0,"cacheRead":0.0,"cacheWrite":0.0},)"
      R"("costConfigured":false,"contextWindow":0,"maxTokens":0})");

  EXPECT_GT(read(R"({"id":"m","api":"anthropic-messages"})").max_tokens, 1000);
  EXPECT_EQ(read(R"({"id":"m","contextWindow":4611686018427387904})").context_window, 1'000'000'000'000);

  // Each member but the last of its group is refused by the strict reader of Model.
  const Model model = read(R"({"id":"m","input":["pdf","image"],"maxTokens":5,
      "cost":{"input":3,"output":"x","tiers":[1,{"input":1},{"inputTokensAbove":9,"input":6}]},
      "thinkingLevelMap":{"huge":"h","low":7,"max":"m"},
      "compat":{"supportsStore":"no","thinkingFormat":"qwen","maxTokensField":"max_tokens"}})");
  EXPECT_THAT(model.input, testing::ElementsAre(InputModality::image));
  EXPECT_EQ(model.cost.rates.input, 3);
  EXPECT_EQ(model.cost.rates.output, 0);
  ASSERT_EQ(model.cost.tiers.size(), 1);
  EXPECT_EQ(model.cost.tiers[0].rates.input, 6);
  EXPECT_THAT(model.thinking_level_map,
              testing::ElementsAre(testing::Pair(ThinkingLevel::max, testing::Optional(std::string("m")))));
  const auto& compat = compat_of<OpenaiCompletionsCompat>(model);
  EXPECT_EQ(compat.supports_store, std::nullopt);
  EXPECT_EQ(compat.thinking_format, std::nullopt);
  EXPECT_EQ(compat.max_tokens_field, MaxTokensField::max_tokens);
}

TEST(ModelDefinition, FindsTheSwitchesOfItsProtocol) {
  const struct {
    const char *api, *compat, *expected;
  } cases[] = {
      {"anthropic-messages", R"({"supportsTemperature":false})",
       R"({"anthropicMessages":{"supportsTemperature":false}})"},
      {"azure-openai-responses", R"({"supportsStrictMode":true})",
       R"({"openaiResponses":{"supportsStrictMode":true}})"},
      {"bedrock-converse-stream", R"({"supportsStrictMode":true})",
       R"({"bedrock":{"supportsStrictMode":true}})"},
      {"google-vertex", R"({"a":1})", R"({"other":{"a":1}})"},
      {"openai-completions", R"({"openaiCompletions":{"supportsStore":true}})",
       R"({"openaiCompletions":{"supportsStore":true}})"},
  };
  for (const auto& row : cases) {
    const Model model = read(fmt::format(R"({{"id":"m","api":"{}","compat":{}}})", row.api, row.compat));
    EXPECT_EQ(write_json(to_json(model.compat)), row.expected);
  }
}

TEST(ModelDefinition, FillsVariablesIntoItsAddress) {
  setenv("CORVID_TEST_ACCOUNT", "a1", 1);
  EXPECT_EQ(resolve_base_url("http://h/{CORVID_TEST_ACCOUNT}/{CORVID_TEST_UNSET}/{x y}/{"),
            "http://h/a1/{CORVID_TEST_UNSET}/{x y}/{");
}

}  // namespace
}  // namespace corvid
