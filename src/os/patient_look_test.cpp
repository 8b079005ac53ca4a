#include "os/patient_look.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

using namespace std::chrono_literals;

// Of those on a disk that answers no more there may be many.
TEST(PatientLookTest, ComesToAllBehindThoseThatDontAnswer) {
  std::set<std::string> folders{"other"};
  for (int i = 0; i < 20; ++i) folders.insert("dead/" + std::to_string(i));
  const CancelToken end, seen;
  const auto look = [=](const std::string& folder, const CancelToken&) {
    if (folder == "other") return seen.cancel();
    while (end.sleep_for(1h)) {
    }
  };
  look_at_folders(folders, look, CancelToken::none(), 200ms);
  EXPECT_FALSE(seen.sleep_for(20s));
  end.cancel();
}

}  // namespace
}  // namespace corvid
