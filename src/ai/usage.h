// What a reply used and cost.
#pragma once

#include <cstdint>
#include <optional>

#include "base/record.h"

namespace corvid {

/// Amounts in the currency of the model's prices.
struct UsageCost {
  double input = 0;
  double output = 0;
  double cache_read = 0;
  double cache_write = 0;
  double total = 0;

  static const FieldList fields;
  bool operator==(const UsageCost&) const = default;
};

/// Numbers of tokens.
struct Usage {
  int64_t input = 0;
  int64_t output = 0;
  int64_t cache_read = 0;
  int64_t cache_write = 0;
  std::optional<int64_t> cache_write_1h;  // the part of cache_write kept for an hour
  std::optional<int64_t> reasoning;       // the part of output, where the service tells it
  int64_t total_tokens = 0;               // as the service gave it
  UsageCost cost;

  static const FieldList fields;
  bool operator==(const Usage&) const = default;
};

/// Adds every number; an optional one stays absent while neither side has it.
void add_usage(Usage& target, const Usage& other);

}  // namespace corvid
