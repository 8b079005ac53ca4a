/*
 * Checks which rule decides for a target, through the filter that the whole process shares.
 */
#include "base/log.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(LogFilter, CoversAllPartsOfTheProgram) {
  ASSERT_TRUE(set_log_filter("corvid=info,corvid::routes=warn"));
  EXPECT_TRUE(log_enabled(LogLevel::info, "corvid_core::mcp_runtime"));
  EXPECT_TRUE(log_enabled(LogLevel::info, "corvid::app"));
  EXPECT_FALSE(log_enabled(LogLevel::info, "corvid::routes::agent"));
  EXPECT_FALSE(log_enabled(LogLevel::warn, "corvidae"));
  // Puts the starting rules back, as the filter outlives this test.
  ASSERT_TRUE(set_log_filter("corvid=info,http=warn"));
}

}  // namespace
}  // namespace corvid
