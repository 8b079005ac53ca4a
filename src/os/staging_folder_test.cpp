#include "os/staging_folder.h"

#include <gmock/gmock.h>

#include "base/parallel.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(StagingFolder, WhatItHoldsTakesAPlaceAndGivesItBack) {
  const TemporaryFolder folder;
  const std::string place = folder / "below/place";
  {
    const StagingFolder staging = StagingFolder::make(folder.path()).value();
    const std::string ready = staging / "ready";
    for (const char* text : {"old", "new"}) {
      ASSERT_TRUE(write_file(ready + "/file", text));
      ASSERT_TRUE(change_places(ready, place));
      EXPECT_EQ(read_file(place + "/file"), text);
    }
    EXPECT_EQ(read_file(ready + "/file"), "old");
    ASSERT_TRUE(change_places(ready, place));
  }
  EXPECT_EQ(read_file(place + "/file"), "old");
  EXPECT_EQ(list_folder(folder.path())->size(), 1u);
}

TEST(StagingFolder, TheNextOneTakesAwayWhatAKillHasLeft) {
  const TemporaryFolder folder;
  const StagingFolder in_use = StagingFolder::make(folder.path()).value();
  const std::string abandoned = folder / ".corvid-new-abandoned";
  ASSERT_TRUE(write_file(abandoned + "/half/made", ""));
  const StagingFolder next = StagingFolder::make(folder.path()).value();
  EXPECT_FALSE(exists(abandoned));
  EXPECT_TRUE(exists(in_use.path()));
}

TEST(StagingFolder, ManyAreMadeAtTheSameMoment) {
  const TemporaryFolder folder;
  for_each_in_parallel(2000, [&](size_t) {
    const auto staging = StagingFolder::make(folder.path());
    ASSERT_TRUE(staging) << staging.error().message;
    EXPECT_TRUE(write_file(*staging / "file", ""));
  });
  EXPECT_EQ(list_folder(folder.path())->size(), 0u);
}

}  // namespace
}  // namespace corvid
