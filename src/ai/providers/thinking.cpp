#include "ai/providers/thinking.h"

namespace corvid {
namespace {

struct Row {
  uint64_t budget;
  const char* effort;
};
// In the order of the levels.
constexpr Row rows[] = {{0, nullptr},    {1024, "minimal"}, {2048, "low"},  {8192, "medium"},
                        {16384, "high"}, {32768, "high"},   {65536, "high"}};

}  // namespace

uint64_t thinking_budget(const Model& model, const StreamOptions& options) {
  ThinkingLevel level = requested_level(options);
  if (level > ThinkingLevel::high) level = clamp_thinking_level(model.thinking_level_map, level);
  const auto own = options.thinking_budgets.find(level);
  return own != options.thinking_budgets.end() ? own->second : rows[static_cast<size_t>(level)].budget;
}

std::optional<std::string> reasoning_effort(const Model& model, ThinkingLevel level) {
  if (const auto own = model.thinking_level_map.find(level); own != model.thinking_level_map.end())
    return own->second;
  const char* usual = rows[static_cast<size_t>(level)].effort;
  return usual ? std::optional<std::string>(usual) : std::nullopt;
}

}  // namespace corvid
