/*
 * Checks how models are read from JSON, how thinking levels are lowered, and how usage is priced
 * and added up. The reading tests share one set of required keys, to which each adds its own.
 */
#include "ai/model.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

// The outer braces are left out so that `read` can put more keys behind these.
constexpr std::string_view required =
    R"("id":"m","name":"M","api":"my-gateway","provider":"p","baseUrl":"","reasoning":true,"input":["text"],)"
    R"("cost":{"input":3,"output":15,"cacheRead":0.3,"cacheWrite":3.75},"contextWindow":0,"maxTokens":1)";

// `more` is empty or begins with a comma. Doubled braces are how fmt writes a single one.
Result<Model> read(std::string_view more) {
  return from_json<Model>(parse_json(fmt::format("{{{}{}}}", required, more)).value());
}

TEST(Model, ReadsItsSwitches) {
  const Model plain = read("").value();
  EXPECT_FALSE(plain.compat);
  EXPECT_TRUE(plain.cost.tiers.empty());
  EXPECT_EQ(compat_of<BedrockCompat>(plain).supports_strict_mode, std::nullopt);

  // Also covers a null for an empty map, the older key of a switch, and an unknown key, which is
  // passed over.
  const Model model = read(R"(,"thinkingLevelMap":{"max":"max","off":null},"headers":null,"compat":)"
                           R"({"openaiCompletions":{"supportsStore":false,"maxTokensField":"max_tokens",)"
                           R"("requiresReasoningContentOnAssistantMessages":true,"unknown":1}})")
                          .value();
  const auto& compat = compat_of<OpenaiCompletionsCompat>(model);
  EXPECT_EQ(compat.supports_store, false);
  EXPECT_EQ(compat.max_tokens_field, MaxTokensField::max_tokens);
  EXPECT_EQ(compat.requires_reasoning_content, true);
  EXPECT_EQ(compat.supports_strict_mode, std::nullopt);
  // The map sorts by level, so `off` comes first although the text has `max` before it.
  EXPECT_THAT(model.thinking_level_map,
              testing::ElementsAre(testing::Pair(ThinkingLevel::off, std::nullopt),
                                   testing::Pair(ThinkingLevel::max, std::optional<std::string>("max"))));

  // Switches must stand under the name of their protocol; directly in `compat`, the first key is
  // taken for such a name.
  EXPECT_EQ(
      read(R"(,"compat":{"supportsStore":false})").error().message,
      "compat: unknown variant `supportsStore`, expected one of `anthropicMessages`, `openaiCompletions`, "
      "`openaiResponses`, `bedrock`, `other`, `none`");
}

TEST(ThinkingLevel, IsLoweredToWhatTheModelSupports) {
  using enum ThinkingLevel;
  // An empty map stops at `high`. The last row rules out both `off` and `minimal`, and still
  // expects `off`.
  const struct {
    ThinkingLevelMap map;
    ThinkingLevel requested, expected;
  } cases[] = {
      {{}, max, high},
      {{}, medium, medium},
      {{{xhigh, "x"}}, max, xhigh},
      {{{max, "x"}}, max, max},
      {{{max, "x"}}, xhigh, high},
      {{{medium, std::nullopt}}, medium, low},
      {{{off, std::nullopt}, {minimal, std::nullopt}}, minimal, off},
  };
  for (const auto& row : cases) EXPECT_EQ(clamp_thinking_level(row.map, row.requested), row.expected);
}

TEST(UsageCost, TakesTheHighestTierBelowThePrompt) {
  // The higher tier comes first, so that a search that simply took the last match would fail.
  const ModelCost cost{.rates = {1, 10, 0.1, 2},
                       .tiers = {{.input_tokens_above = 200'000, .rates = {3, 30, 0.3, 6}},
                                 {.input_tokens_above = 100'000, .rates = {2, 20, 0.2, 4}}}};
  // Both thresholds themselves stay below their tier; one token more moves all 200,001 to the
  // price of 3.
  const std::pair<int64_t, double> prompts[] = {{100'000, 0.1}, {200'000, 0.4}, {200'001, 0.600003}};
  for (const auto& [input, expected] : prompts) {
    Usage usage{.input = input};
    compute_usage_cost(cost, usage);
    EXPECT_NEAR(usage.cost.input, expected, 1e-9) << input;
  }
  // The prompt is 1000 + 500 + 1000 = 2500 tokens, below both tiers, so the base rates apply.
  Usage usage{.input = 1000, .output = 100, .cache_read = 500, .cache_write = 1000, .cache_write_1h = 400};
  compute_usage_cost(cost, usage);
  EXPECT_NEAR(usage.cost.cache_write, (600 * 2 + 400 * 2) / 1e6, 1e-12);
  EXPECT_NEAR(usage.cost.total, 0.001 + 0.001 + 0.00005 + 0.002, 1e-12);
}

TEST(Usage, AddsUp) {
  Usage sum{.input = 1, .cost = {.total = 2}};
  add_usage(sum, {.input = 2, .reasoning = 5, .cost = {.input = 1, .total = 3}});
  add_usage(sum, {.total_tokens = 4});
  // Totals are added as they stand, not worked out anew: 4 tokens beside an input of 3, and a cost
  // of 2 + 3 = 5 beside an input cost of 1.
  EXPECT_EQ(sum, (Usage{.input = 3, .reasoning = 5, .total_tokens = 4, .cost = {.input = 1, .total = 5}}));
}

}  // namespace
}  // namespace corvid
