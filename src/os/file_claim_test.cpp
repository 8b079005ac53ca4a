/*
 * Checks that assigning one claim over another frees the first file and keeps the second claimed.
 */
#include "os/file_claim.h"

#include <gtest/gtest.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(FileClaim, LetsGoWhenAnotherTakesItsPlace) {
  const TemporaryFolder folder;
  const auto take = [&](const char* name) {
    return FileClaim::take(folder / name, std::chrono::milliseconds(0), CancelToken::none());
  };
  for (const char* name : {"one", "other"}) ASSERT_TRUE(write_file(folder / name, ""));
  auto claim = take("one"), next = take("other");
  // Each take opens the file anew, so the claims conflict even within one process.
  EXPECT_EQ(take("one").error().kind, ErrorKind::busy);
  *claim = *std::move(next);
  EXPECT_TRUE(take("one"));
  EXPECT_EQ(take("other").error().kind, ErrorKind::busy);
}

}  // namespace
}  // namespace corvid
