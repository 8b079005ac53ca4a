// Which notices a transcript shows.
#pragma once

#include "base/record.h"

namespace corvid {

struct NoticeSwitches {
  bool cache_misses = false;
  bool cache_warming = false;
  bool compaction_costs = false;
  bool reasoning_drops = false;

  bool any() const { return cache_misses || cache_warming || compaction_costs || reasoning_drops; }
  static const FieldList fields;
};

}  // namespace corvid
