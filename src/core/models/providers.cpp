/*
 * Holds a fixed table of providers and answers lookups by id from it. The table is built at
 * compile time and never changes, so the spans and pointers handed out stay valid for the whole
 * run and need no lock. An id that isn't in the table is no error: the lookup gives null, and the
 * display name falls back to the id.
 */
#include "core/models/providers.h"

#include <algorithm>

namespace corvid {
namespace {

// The values follow the order of the members of ProviderInfo, so an empty {} has to hold the place
// of the sign-in label where only key variables follow. Variables that a row doesn't fill are null
// pointers, and a row has room for three. Their order matters: for "anthropic",
// ANTHROPIC_AUTH_TOKEN counts before ANTHROPIC_API_KEY. Ids must be unique, as a lookup stops at
// the first match.
constexpr ProviderInfo rows[] = {
    {"amazon-bedrock", "Amazon Bedrock"},
    {"ant-ling", "Ant Ling", {}, {"ANT_LING_API_KEY"}},
    {"anthropic",
     "Anthropic",
     "Anthropic (Claude Pro/Max)",
     {"ANTHROPIC_AUTH_TOKEN", "ANTHROPIC_OAUTH_TOKEN", "ANTHROPIC_API_KEY"}},
    {"azure", "Azure", {}, {"AZURE_OPENAI_API_KEY"}},
    {"baseten", "Baseten", {}, {"BASETEN_API_KEY"}},
    {"cerebras", "Cerebras", {}, {"CEREBRAS_API_KEY"}},
    {"cloudflare-ai-gateway", "Cloudflare AI Gateway", {}, {"CLOUDFLARE_API_KEY"}},
    {"cloudflare-workers-ai", "Cloudflare Workers AI", {}, {"CLOUDFLARE_API_KEY"}},
    {"deepseek", "DeepSeek", {}, {"DEEPSEEK_API_KEY"}},
    {"fireworks", "Fireworks", {}, {"FIREWORKS_API_KEY"}},
    {"github-copilot", "GitHub Copilot", "GitHub Copilot", {"COPILOT_GITHUB_TOKEN"}},
    {"google", "Google", {}, {"GEMINI_API_KEY"}},
    {"google-vertex", "Google Vertex AI", {}, {"GOOGLE_CLOUD_API_KEY"}},
    {"groq", "Groq", {}, {"GROQ_API_KEY"}},
    {"huggingface", "Hugging Face", {}, {"HF_TOKEN"}},
    {"kimi-coding", "Kimi For Coding", "Kimi Code (subscription)", {"KIMI_API_KEY"}},
    {"meta", "Meta", "Meta (Muse subscription)", {"META_API_KEY"}},
    {"minimax", "MiniMax", {}, {"MINIMAX_API_KEY"}},
    {"minimax-cn", "MiniMax CN", {}, {"MINIMAX_CN_API_KEY"}},
    {"mistral", "Mistral", {}, {"MISTRAL_API_KEY"}},
    {"moonshotai", "Moonshot AI", {}, {"MOONSHOT_API_KEY"}},
    {"moonshotai-cn", "Moonshot AI CN", {}, {"MOONSHOT_API_KEY"}},
    {"nvidia", "NVIDIA", {}, {"NVIDIA_API_KEY"}},
    {"openai", "OpenAI", "OpenAI (ChatGPT subscription)", {"OPENAI_API_KEY"}},
    {"openai-codex", "OpenAI Codex (legacy)", "ChatGPT Plus/Pro (legacy)", {}, false},
    {"opencode", "OpenCode Zen", {}, {"OPENCODE_API_KEY"}},
    {"opencode-go", "OpenCode Go", {}, {"OPENCODE_API_KEY"}},
    {"openrouter", "OpenRouter", "OpenRouter OAuth", {"OPENROUTER_API_KEY"}},
    {"qwen-token-plan", "Qwen Token Plan", {}, {"QWEN_TOKEN_PLAN_API_KEY"}},
    {"qwen-token-plan-cn", "Qwen Token Plan CN", {}, {"QWEN_TOKEN_PLAN_CN_API_KEY"}},
    {"qwen-token-plan-individual", "Qwen Token Plan Individual", {}, {"QWEN_TOKEN_PLAN_API_KEY"}},
    {"qwen-token-plan-individual-cn",
     "Qwen Token Plan Individual CN",
     {},
     {"QWEN_TOKEN_PLAN_INDIVIDUAL_CN_API_KEY", "QWEN_TOKEN_PLAN_CN_API_KEY"}},
    {"tessel", "Tessel", "Tessel", {"TESSEL_API_KEY"}},
    {"together", "Together", {}, {"TOGETHER_API_KEY"}},
    {"typesafe", "TypeSafe", {}, {"TYPESAFE_API_KEY"}},
    {"vercel-ai-gateway", "Vercel AI Gateway", {}, {"AI_GATEWAY_API_KEY"}},
    {"xai", "xAI", "xAI (Grok/X subscription)", {"XAI_API_KEY"}},
    {"xiaomi", "Xiaomi", {}, {"XIAOMI_API_KEY"}},
    {"xiaomi-token-plan-ams", "Xiaomi Token Plan AMS", {}, {"XIAOMI_TOKEN_PLAN_AMS_API_KEY"}},
    {"xiaomi-token-plan-cn", "Xiaomi Token Plan CN", {}, {"XIAOMI_TOKEN_PLAN_CN_API_KEY"}},
    {"xiaomi-token-plan-sgp", "Xiaomi Token Plan SGP", {}, {"XIAOMI_TOKEN_PLAN_SGP_API_KEY"}},
    {"zai", "Z.AI", {}, {"ZAI_API_KEY"}},
    {"zai-coding-cn", "Z.AI Coding CN", {}, {"ZAI_CODING_CN_API_KEY"}},
};

}  // namespace

// The order is that of the table.
std::span<const ProviderInfo> known_providers() {
  return rows;
}

// Compares whole ids, case included: "xai" is found, "xAI" is not. The result points into the
// table, so the caller must not free it.
const ProviderInfo* find_provider_info(std::string_view provider) {
  const auto row = std::ranges::find(rows, provider, &ProviderInfo::id);
  return row == std::end(rows) ? nullptr : row;
}

// Returns a copy, so the name doesn't depend on how long the caller's text lives. "xai" gives
// "xAI", while an unknown "my-proxy" gives "my-proxy".
std::string provider_display_name(std::string_view provider) {
  const ProviderInfo* info = find_provider_info(provider);
  return std::string(info ? info->display_name : provider);
}

}  // namespace corvid
