#include "core/models/definition.h"

#include "base/text.h"
#include "core/models/credentials.h"
#include "os/env_text.h"

namespace corvid {

constexpr Field model_def_fields[]{
    field<&ModelDef::id>("id"),
    field<&ModelDef::name>("name"),
    field<&ModelDef::provider>("provider"),
    field<&ModelDef::api>("api"),
    field<&ModelDef::base_url>("baseUrl"),
    field<&ModelDef::api_key>("apiKey", Presence::or_null),
    field<&ModelDef::reasoning>("reasoning"),
    field<&ModelDef::input>("input"),
    field<&ModelDef::context_window>("contextWindow", Presence::or_null),
    field<&ModelDef::max_tokens>("maxTokens", Presence::or_null),
    field<&ModelDef::cost>("cost"),
    field<&ModelDef::thinking_level_map>("thinkingLevelMap"),
    field<&ModelDef::compat>("compat"),
};
constexpr FieldList ModelDef::fields = model_def_fields;

namespace {

/// Takes each member that fits.
void read_fitting(std::span<const Field> fields, const Json& json, void* record) {
  for (const Field& row : fields)
    if (const Json* member = find_member(json, row.key))
      (void)row.codec->read(*member, const_cast<void*>(row.member(record)));
}

ThinkingLevelMap read_thinking_level_map(const std::map<std::string, Json>& levels) {
  ThinkingLevelMap map;
  for (const auto& [name, value] : levels) {
    const auto level = enum_value<ThinkingLevel>(name);
    if (level && value.is_string()) map[*level] = std::string(value.get_string());
    if (level && value.is_null()) map[*level] = std::nullopt;
  }
  return map;
}

std::vector<InputModality> read_input(const std::vector<std::string>& kinds) {
  std::vector<InputModality> input;
  for (const std::string& kind : kinds)
    if (const auto modality = enum_value<InputModality>(kind)) input.push_back(*modality);
  if (input.empty()) input.push_back(InputModality::text);
  return input;
}

ModelCost read_cost(const Json& json) {
  ModelCost cost;
  read_fitting(ModelCost::fields, json, &cost);
  cost.tiers.clear();  // one by one, since reading them together ends at the first bad one
  const Json* tiers = find_member(json, "tiers");
  if (!tiers || !tiers->is_array()) return cost;
  for (const Json& tier : tiers->get_array())
    if (const Json* above = find_member(tier, "inputTokensAbove"); above && above->is_int64())
      read_fitting(ModelCostTier::fields, tier, &cost.tiers.emplace_back());
  return cost;
}

uint64_t output_limit(const ModelDef& definition) {
  if (definition.max_tokens.value_or(0) > 0) return *definition.max_tokens;
  // An unknown limit is left to the service, but this protocol demands a number. Nearly all take this one.
  constexpr uint64_t usual = 8192;
  return definition.api == model_api::anthropic_messages ? usual : 0;
}

// Which of StreamingProtocolCompat's names the switches of a protocol stand under.
std::string_view switches_of(std::string_view api) {
  if (api == model_api::anthropic_messages) return "anthropicMessages";
  if (api == model_api::openai_completions) return "openaiCompletions";
  if (api.ends_with("-responses")) return "openaiResponses";
  return api.starts_with("bedrock") ? "bedrock" : "other";
}

template <class Switches>
StreamingProtocolCompat read_switches(const Json& json) {
  Switches switches;
  read_fitting(Switches::fields, json, &switches);
  return switches;
}

std::optional<StreamingProtocolCompat> read_compat(const Json& json, std::string_view api) {
  if (!json.is_object()) return std::nullopt;
  std::string_view name = switches_of(api);
  const Json* switches = &json;
  if (const JsonObject& object = json.get_object(); object.size() == 1) {
    const auto& only = *object.begin();
    if (std::ranges::count(StreamingProtocolCompat::tags.texts, std::string_view(only.key()))) {
      name = only.key();
      switches = &only.value();
    }
  }
  if (name == "anthropicMessages") return read_switches<AnthropicMessagesCompat>(*switches);
  if (name == "openaiCompletions") return read_switches<OpenaiCompletionsCompat>(*switches);
  if (name == "openaiResponses") return read_switches<OpenaiResponsesCompat>(*switches);
  if (name == "bedrock") return read_switches<BedrockCompat>(*switches);
  if (name == "none") return std::nullopt;
  return StreamingProtocolCompat(std::in_place_type<SharedJson>, *switches);
}

}  // namespace

std::optional<ModelDef> parse_model_def(std::string_view default_provider, const Json& json) {
  const auto id = text_member(json, "id");
  if (!id) return std::nullopt;
  ModelDef definition{
      .id = *id,
      .name = text_member(json, "name").value_or(*id),
      .provider = text_member(json, "provider").value_or(std::string(default_provider)),
      .api = text_member(json, "api").value_or(std::string(model_api::openai_completions)),
      .base_url = text_member(json, "baseUrl").value_or(""),
      .api_key = text_member(json, "apiKey"),
      .cost = member_or_null(json, "cost"),
      .compat = member_or_null(json, "compat"),
  };
  for (const Field& row : ModelDef::fields)
    if (row.key == "reasoning" || row.key == "contextWindow" || row.key == "maxTokens")
      if (const Json* member = find_member(json, row.key))
        (void)row.codec->read(*member, const_cast<void*>(row.member(&definition)));
  if (const Json* input = find_member(json, "input"); input && input->is_array()) {
    for (const Json& kind : input->get_array())
      if (kind.is_string()) definition.input.emplace_back(kind.get_string());
  } else {
    definition.input.emplace_back("text");
  }
  if (const Json* levels = find_member(json, "thinkingLevelMap"); levels && levels->is_object())
    for (const auto& [level, value] : levels->get_object())
      definition.thinking_level_map.emplace(level, value);
  return definition;
}

std::string resolve_base_url(std::string_view base_url) {
  std::string resolved;
  for (;;) {
    const size_t open = base_url.find('{');
    const size_t close = open == std::string_view::npos ? open : base_url.find('}', open);
    if (close == std::string_view::npos) return resolved += base_url;
    const std::string name(base_url.substr(open + 1, close - open - 1));
    const auto value = is_env_var_name(name) ? env_text(name.c_str()) : std::nullopt;
    resolved += base_url.substr(0, open);
    resolved += value ? std::string_view(*value) : base_url.substr(open, close - open + 1);
    base_url.remove_prefix(close + 1);
  }
}

Model to_provider_model(const ModelDef& definition) {
  constexpr uint64_t largest_window = 1'000'000'000'000;  // what is counted with it must not overflow
  return {
      .id = definition.id,
      .name = definition.name,
      .api = definition.api,
      .provider = definition.provider,
      .base_url = resolve_base_url(definition.base_url),
      .reasoning = definition.reasoning,
      .thinking_level_map = read_thinking_level_map(definition.thinking_level_map),
      .input = read_input(definition.input),
      .cost = read_cost(definition.cost),
      .context_window = std::min(definition.context_window.value_or(0), largest_window),
      .max_tokens = output_limit(definition),
      .compat = read_compat(definition.compat, definition.api),
  };
}

std::vector<ThinkingLevel> thinking_levels(const ModelDef& definition) {
  if (!definition.reasoning) return {ThinkingLevel::off};
  return supported_thinking_levels(read_thinking_level_map(definition.thinking_level_map));
}

}  // namespace corvid
