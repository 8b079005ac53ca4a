/*
 * Names the members of the usage types for their records, and sums one usage into another. The
 * costs are added as they stand, not worked out again from the token counts.
 */
#include "ai/usage.h"

namespace corvid {

constexpr Field usage_cost_fields[]{
    field<&UsageCost::input>("input"),          field<&UsageCost::output>("output"),
    field<&UsageCost::cache_read>("cacheRead"), field<&UsageCost::cache_write>("cacheWrite"),
    field<&UsageCost::total>("total"),
};
constexpr FieldList UsageCost::fields = usage_cost_fields;

constexpr Field usage_fields[]{
    field<&Usage::input>("input"),
    field<&Usage::output>("output"),
    field<&Usage::cache_read>("cacheRead"),
    field<&Usage::cache_write>("cacheWrite"),
    field<&Usage::cache_write_1h>("cacheWrite1h"),
    field<&Usage::reasoning>("reasoning"),
    field<&Usage::total_tokens>("totalTokens"),
    field<&Usage::cost>("cost"),
};
constexpr FieldList Usage::fields = usage_fields;

void add_usage(Usage& target, const Usage& other) {
  // An absent count leaves the sum alone, and an absent sum starts from zero: nothing plus 5 gives
  // 5, 3 plus nothing stays 3, and nothing plus nothing stays absent rather than becoming 0.
  const auto add_optional = [](std::optional<int64_t>& sum, std::optional<int64_t> count) {
    if (count) sum = sum.value_or(0) + *count;
  };
  target.input += other.input;
  target.output += other.output;
  target.cache_read += other.cache_read;
  target.cache_write += other.cache_write;
  add_optional(target.cache_write_1h, other.cache_write_1h);
  add_optional(target.reasoning, other.reasoning);
  // Adds the totals as given, so the sum needn't equal that of the other counts.
  target.total_tokens += other.total_tokens;
  target.cost.input += other.cost.input;
  target.cost.output += other.cost.output;
  target.cost.cache_read += other.cost.cache_read;
  target.cost.cache_write += other.cost.cache_write;
  target.cost.total += other.cost.total;
}

}  // namespace corvid
