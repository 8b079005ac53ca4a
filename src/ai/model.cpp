/*
 * Ties the members of the model records to their JSON keys, and answers two questions from a
 * model's data: which thinking levels it takes, and what a request cost. The constexpr tables
 * become the static `fields` of their records. Clamping a level picks from the list of supported
 * ones, and pricing chooses one set of rates before it fills in the cost. The functions keep no
 * state between calls.
 */
#include "ai/model.h"

#include <algorithm>

namespace corvid {

// The rates have no object of their own in JSON: a path of two members puts each price right
// beside `inputTokensAbove`.
constexpr Field model_cost_tier_fields[]{
    field<&ModelCostTier::input_tokens_above>("inputTokensAbove"),
    field<&ModelCostTier::rates, &ModelCostRates::input>("input"),
    field<&ModelCostTier::rates, &ModelCostRates::output>("output"),
    field<&ModelCostTier::rates, &ModelCostRates::cache_read>("cacheRead"),
    field<&ModelCostTier::rates, &ModelCostRates::cache_write>("cacheWrite"),
};
constexpr FieldList ModelCostTier::fields = model_cost_tier_fields;

constexpr Field model_cost_fields[]{
    // A cost without `tiers` reads as one with an empty list, so its own rates hold for prompts of
    // every length.
    field<&ModelCost::tiers>("tiers", Presence::defaulted),
    field<&ModelCost::rates, &ModelCostRates::input>("input"),
    field<&ModelCost::rates, &ModelCostRates::output>("output"),
    field<&ModelCost::rates, &ModelCostRates::cache_read>("cacheRead"),
    field<&ModelCost::rates, &ModelCostRates::cache_write>("cacheWrite"),
};
constexpr FieldList ModelCost::fields = model_cost_fields;

constexpr Field anthropic_messages_compat_fields[]{
    field<&AnthropicMessagesCompat::supports_eager_tool_input_streaming>("supportsEagerToolInputStreaming"),
    field<&AnthropicMessagesCompat::supports_long_cache_retention>("supportsLongCacheRetention"),
    field<&AnthropicMessagesCompat::send_session_affinity_headers>("sendSessionAffinityHeaders"),
    field<&AnthropicMessagesCompat::supports_cache_control_on_tools>("supportsCacheControlOnTools"),
    field<&AnthropicMessagesCompat::supports_temperature>("supportsTemperature"),
    field<&AnthropicMessagesCompat::force_adaptive_thinking>("forceAdaptiveThinking"),
    field<&AnthropicMessagesCompat::allow_empty_signature>("allowEmptySignature"),
    field<&AnthropicMessagesCompat::supports_strict_tools>("supportsStrictTools"),
    field<&AnthropicMessagesCompat::supports_tool_references>("supportsToolReferences"),
};
constexpr FieldList AnthropicMessagesCompat::fields = anthropic_messages_compat_fields;

constexpr Field openai_completions_compat_fields[]{
    field<&OpenaiCompletionsCompat::supports_store>("supportsStore"),
    field<&OpenaiCompletionsCompat::supports_developer_role>("supportsDeveloperRole"),
    field<&OpenaiCompletionsCompat::supports_reasoning_effort>("supportsReasoningEffort"),
    field<&OpenaiCompletionsCompat::supports_usage_in_streaming>("supportsUsageInStreaming"),
    field<&OpenaiCompletionsCompat::supports_finish_reason>("supportsFinishReason"),
    field<&OpenaiCompletionsCompat::max_tokens_field>("maxTokensField"),
    field<&OpenaiCompletionsCompat::requires_tool_result_name>("requiresToolResultName"),
    field<&OpenaiCompletionsCompat::requires_assistant_after_tool_result>("requiresAssistantAfterToolResult"),
    field<&OpenaiCompletionsCompat::requires_thinking_as_text>("requiresThinkingAsText"),
    field<&OpenaiCompletionsCompat::requires_reasoning_content>("requiresReasoningContent"),
    // An older name of the same switch.
    field<&OpenaiCompletionsCompat::requires_reasoning_content>(
        "requiresReasoningContentOnAssistantMessages"),
    field<&OpenaiCompletionsCompat::thinking_format>("thinkingFormat"),
    field<&OpenaiCompletionsCompat::reasoning_counts_toward_max_tokens>("reasoningCountsTowardMaxTokens"),
    field<&OpenaiCompletionsCompat::supports_strict_mode>("supportsStrictMode"),
    field<&OpenaiCompletionsCompat::send_session_affinity_headers>("sendSessionAffinityHeaders"),
    field<&OpenaiCompletionsCompat::supports_long_cache_retention>("supportsLongCacheRetention"),
};
constexpr FieldList OpenaiCompletionsCompat::fields = openai_completions_compat_fields;

constexpr Field openai_responses_compat_fields[]{
    field<&OpenaiResponsesCompat::supports_developer_role>("supportsDeveloperRole"),
    field<&OpenaiResponsesCompat::supports_long_cache_retention>("supportsLongCacheRetention"),
    field<&OpenaiResponsesCompat::supports_strict_mode>("supportsStrictMode"),
    field<&OpenaiResponsesCompat::supports_openai_grammar_tools>("supportsOpenAIGrammarTools"),
};
constexpr FieldList OpenaiResponsesCompat::fields = openai_responses_compat_fields;

constexpr Field bedrock_compat_fields[]{
    field<&BedrockCompat::supports_strict_mode>("supportsStrictMode"),
};
constexpr FieldList BedrockCompat::fields = bedrock_compat_fields;

// Keys marked `defaulted` or `null_if_empty` may be missing, as may `compat`, which is optional.
constexpr Field model_fields[]{
    field<&Model::id>("id"),
    field<&Model::name>("name"),
    field<&Model::api>("api"),
    field<&Model::provider>("provider"),
    field<&Model::base_url>("baseUrl"),
    field<&Model::reasoning>("reasoning"),
    field<&Model::thinking_level_map>("thinkingLevelMap", Presence::null_if_empty),
    field<&Model::input>("input"),
    field<&Model::cost>("cost"),
    field<&Model::cost_configured>("costConfigured", Presence::defaulted),
    field<&Model::context_window>("contextWindow"),
    field<&Model::max_tokens>("maxTokens"),
    field<&Model::sampling_params>("samplingParams", Presence::null_if_empty),
    field<&Model::headers>("headers", Presence::null_if_empty),
    field<&Model::compat>("compat"),
};
constexpr FieldList Model::fields = model_fields;

// Walks the table of all levels, not the map, so that levels the map doesn't mention are
// considered too and the result rises.
std::vector<ThinkingLevel> supported_thinking_levels(const ThinkingLevelMap& map) {
  std::vector<ThinkingLevel> levels;
  for (const auto& row : EnumNames<ThinkingLevel>) {
    const auto entry = map.find(row.value);
    // A level missing from the map counts up to `high`; one that is there counts only if it has a
    // name. So a map with `medium` as nullopt and `max` as "x" gives off, minimal, low, high and
    // max.
    if (entry == map.end() ? row.value <= ThinkingLevel::high : entry->second.has_value())
      levels.push_back(row.value);
  }
  return levels;
}

// The last level that isn't above the request wins, which relies on the list's rising order. If
// only `max` is named, `xhigh` becomes `high`. `off` also comes back when the map rules it out and
// nothing else is low enough.
ThinkingLevel clamp_thinking_level(const ThinkingLevelMap& map, ThinkingLevel requested) {
  ThinkingLevel clamped = ThinkingLevel::off;
  for (const ThinkingLevel level : supported_thinking_levels(map))
    if (level <= requested) clamped = level;
  return clamped;
}

void compute_usage_cost(const ModelCost& cost, Usage& usage) {
  constexpr double million = 1'000'000;
  // The three counts must not overlap: cached tokens that were also part of `input` would be
  // counted and charged twice.
  const int64_t prompt = usage.input + usage.cache_read + usage.cache_write;
  const ModelCostTier* best = nullptr;
  // Tiers may stand in any order. The comparison is strict, so with tiers above 100,000 and
  // 200,000 a prompt of exactly 200,000 tokens still gets the lower one.
  for (const ModelCostTier& tier : cost.tiers)
    if (tier.input_tokens_above < prompt && (!best || tier.input_tokens_above > best->input_tokens_above))
      best = &tier;
  // One set of rates prices the whole request, output included, not just the tokens beyond the
  // threshold.
  const ModelCostRates& rates = best ? best->rates : cost.rates;

  // Tokens kept for an hour cost twice the input price, the others the price of a cache write.
  const int64_t hour = std::max<int64_t>(usage.cache_write_1h.value_or(0), 0);
  // `cache_write` includes the tokens kept for an hour: 1000 with 400 of them leaves 600. Should
  // the hour's count be the larger, the rest is zero rather than a negative price.
  const int64_t rest = std::max<int64_t>(usage.cache_write - hour, 0);
  usage.cost.input = usage.input * (rates.input / million);
  usage.cost.output = usage.output * (rates.output / million);
  usage.cost.cache_read = usage.cache_read * (rates.cache_read / million);
  // With an input price of 1 and a write price of 2, 600 and 400 tokens make (1200 + 800) /
  // 1,000,000 = 0.002.
  usage.cost.cache_write = (rest * rates.cache_write + hour * 2 * rates.input) / million;
  usage.cost.total = usage.cost.input + usage.cost.output + usage.cost.cache_read + usage.cost.cache_write;
}

}  // namespace corvid
