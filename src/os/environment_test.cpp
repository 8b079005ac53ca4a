#include "os/environment.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(Environment, KnowsCredentialsByTheirNames) {
  for (const char* name :
       {"github_token", "My_Api_Key", "NEXT_PUBLIC_URL", "port", "Node_Env", "_TOKEN", "PGPASSWORD"})
    EXPECT_TRUE(is_scrubbed_env_name(name)) << name;
  for (const char* name : {"GITHUB_TOKENS", "TOKEN", "NEXTJS", "PORTS", "APIKEY", "PATH", ""})
    EXPECT_FALSE(is_scrubbed_env_name(name)) << name;
}

// A colon too much means the folder in which a program starts, which may be anybody's.
TEST(Environment, TakesNothingFromWhereProgramsStart) {
  const Environment before = current_environment();
  setenv("PATH", "./bin:/usr/bin::/bin:", 1);
  setenv("LD_LIBRARY_PATH", "/opt/lib;lib:/opt/more:", 1);
  const Environment environment = current_environment();
  EXPECT_EQ(environment.at("PATH"), "/usr/bin:/bin");
  EXPECT_EQ(environment.at("LD_LIBRARY_PATH"), "/opt/lib:/opt/more");
  unsetenv("LD_LIBRARY_PATH");
  setenv("PATH", before.at("PATH").c_str(), 1);
}

}  // namespace
}  // namespace corvid
