// A language model: where it is reached, what it can do and what it costs.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ai/usage.h"
#include "base/record.h"

namespace corvid {

/// The protocols that have a provider. A model may name any other.
namespace model_api {
inline constexpr std::string_view anthropic_messages = "anthropic-messages";
inline constexpr std::string_view openai_completions = "openai-completions";
inline constexpr std::string_view openai_responses = "openai-responses";
inline constexpr std::string_view faux = "faux";
}  // namespace model_api

enum class InputModality : uint8_t { text, image };
template <>
inline constexpr std::array EnumNames<InputModality>{
    EnumName{InputModality::text, "text"},
    EnumName{InputModality::image, "image"},
};

/// How much a model thinks before it answers, lowest first.
enum class ThinkingLevel : uint8_t { off, minimal, low, medium, high, xhigh, max };
template <>
inline constexpr std::array EnumNames<ThinkingLevel>{
    EnumName{ThinkingLevel::off, "off"},   EnumName{ThinkingLevel::minimal, "minimal"},
    EnumName{ThinkingLevel::low, "low"},   EnumName{ThinkingLevel::medium, "medium"},
    EnumName{ThinkingLevel::high, "high"}, EnumName{ThinkingLevel::xhigh, "xhigh"},
    EnumName{ThinkingLevel::max, "max"},
};

/// The service's own names for levels; a level without a name isn't supported.
using ThinkingLevelMap = std::map<ThinkingLevel, std::optional<std::string>>;

/// In rising order. `xhigh` and `max` only where the map names them.
std::vector<ThinkingLevel> supported_thinking_levels(const ThinkingLevelMap& map);
/// The nearest supported level that isn't higher; `off` when there is none.
ThinkingLevel clamp_thinking_level(const ThinkingLevelMap& map, ThinkingLevel requested);

/// Prices of a million tokens.
struct ModelCostRates {
  double input = 0;
  double output = 0;
  double cache_read = 0;
  double cache_write = 0;
};
/// Prices of a request whose prompt is longer than that.
struct ModelCostTier {
  int64_t input_tokens_above = 0;
  ModelCostRates rates;
  static const FieldList fields;
};
struct ModelCost {
  ModelCostRates rates;
  std::vector<ModelCostTier> tiers;
  static const FieldList fields;
};

/// Fills in `usage.cost`.
void compute_usage_cost(const ModelCost& cost, Usage& usage);

// How an endpoint deviates from the protocol it speaks. Unset switches keep the provider's default.

struct AnthropicMessagesCompat {
  std::optional<bool> supports_eager_tool_input_streaming;
  std::optional<bool> supports_long_cache_retention;
  std::optional<bool> send_session_affinity_headers;
  std::optional<bool> supports_cache_control_on_tools;
  std::optional<bool> supports_temperature;
  std::optional<bool> force_adaptive_thinking;
  std::optional<bool> allow_empty_signature;
  std::optional<bool> supports_strict_tools;
  std::optional<bool> supports_tool_references;
  static const FieldList fields;
};

/// The request field that takes the output limit.
enum class MaxTokensField : uint8_t { max_completion_tokens, max_tokens };
template <>
inline constexpr std::array EnumNames<MaxTokensField>{
    EnumName{MaxTokensField::max_completion_tokens, "max_completion_tokens"},
    EnumName{MaxTokensField::max_tokens, "max_tokens"},
};

/// Whose way of asking for thinking an endpoint understands.
enum class OpenaiThinkingFormat : uint8_t { openai, deepseek };
template <>
inline constexpr std::array EnumNames<OpenaiThinkingFormat>{
    EnumName{OpenaiThinkingFormat::openai, "openai"},
    EnumName{OpenaiThinkingFormat::deepseek, "deepseek"},
};

struct OpenaiCompletionsCompat {
  std::optional<bool> supports_store;
  std::optional<bool> supports_developer_role;
  std::optional<bool> supports_reasoning_effort;
  std::optional<bool> supports_usage_in_streaming;
  std::optional<bool> supports_finish_reason;
  std::optional<MaxTokensField> max_tokens_field;
  std::optional<bool> requires_tool_result_name;
  std::optional<bool> requires_assistant_after_tool_result;
  std::optional<bool> requires_thinking_as_text;
  std::optional<bool> requires_reasoning_content;
  std::optional<OpenaiThinkingFormat> thinking_format;
  std::optional<bool> reasoning_counts_toward_max_tokens;
  std::optional<bool> supports_strict_mode;
  std::optional<bool> send_session_affinity_headers;
  std::optional<bool> supports_long_cache_retention;
  static const FieldList fields;
};

struct OpenaiResponsesCompat {
  std::optional<bool> supports_developer_role;
  std::optional<bool> supports_long_cache_retention;
  std::optional<bool> supports_strict_mode;
  std::optional<bool> supports_openai_grammar_tools;
  static const FieldList fields;
};

struct BedrockCompat {
  std::optional<bool> supports_strict_mode;
  static const FieldList fields;
};

struct StreamingProtocolCompat
    : std::variant<AnthropicMessagesCompat, OpenaiCompletionsCompat, OpenaiResponsesCompat, BedrockCompat,
                   SharedJson, std::monostate> {
  using variant::variant;
  static constexpr UnionTags<6> tags{
      "StreamingProtocolCompat",
      "",
      {"anthropicMessages", "openaiCompletions", "openaiResponses", "bedrock", "other", "none"}};
};

struct Model {
  std::string id;
  std::string name;
  std::string api;  // one of model_api, or any other text
  std::string provider;
  std::string base_url;
  bool reasoning = false;
  ThinkingLevelMap thinking_level_map;
  std::vector<InputModality> input;
  ModelCost cost;
  bool cost_configured = false;
  uint64_t context_window = 0;
  uint64_t max_tokens = 0;
  JsonObject sampling_params;
  std::map<std::string, std::string> headers;
  std::optional<StreamingProtocolCompat> compat;

  static const FieldList fields;
};

/// The switches of one protocol; all unset when the model has those of another, or none.
template <class Compat>
const Compat& compat_of(const Model& model) {
  static const Compat unset;
  const Compat* compat = model.compat ? std::get_if<Compat>(&*model.compat) : nullptr;
  return compat ? *compat : unset;
}

}  // namespace corvid
