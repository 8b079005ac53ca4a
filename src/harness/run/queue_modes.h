// How many of the messages that wait for a run it takes at once.
#pragma once

#include <array>

#include "base/record.h"

namespace corvid {

enum class QueueMode : uint8_t { one_at_a_time, all };
template <>
inline constexpr std::array EnumNames<QueueMode>{EnumName{QueueMode::one_at_a_time, "one-at-a-time"},
                                                 EnumName{QueueMode::all, "all"}};

struct QueueModes {
  QueueMode steering = QueueMode::one_at_a_time;
  QueueMode follow_up = QueueMode::one_at_a_time;
  static const FieldList fields;
};

}  // namespace corvid
