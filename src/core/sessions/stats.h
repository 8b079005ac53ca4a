// What a session has come to: messages, tools, tokens, money and time. Fed with its entries in order.
#pragma once

#include "base/record.h"

namespace corvid {

struct TokenStats {
  double input = 0;
  double output = 0;
  double cache_read = 0;
  double cache_write = 0;
  double total = 0;
  static const FieldList fields;
};

struct SessionStats {
  uint64_t user_messages = 0;
  uint64_t assistant_messages = 0;
  uint64_t tool_calls = 0;
  uint64_t tool_results = 0;
  uint64_t total_messages = 0;
  TokenStats tokens;
  double cost = 0;
  int64_t reported_tokens = 0;  // by the services' own totals; not in its JSON
  static const FieldList fields;

  void add(const Json& entry);
};

/// The time in which something happened: from each thing that the user said to the last answer to it.
class ActiveTime {
 public:
  void add(const Json& entry);
  int64_t total_ms() const { return total_ms_; }

 private:
  std::optional<int64_t> previous_;
  int64_t total_ms_ = 0;
};

}  // namespace corvid
