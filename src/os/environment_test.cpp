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

}  // namespace
}  // namespace corvid
