#include "core/models/credentials.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>

#include "base/task.h"
#include "core/settings/json_file.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

std::optional<std::string> resolve(std::string_view text) {
  return resolve_api_key_value(text, CancelToken::none());
}

TEST(ApiKey, IsWhatItsTextStandsFor) {
  setenv("CORVID_TEST_KEY", " k ", 1);
  unsetenv("CORVID_TEST_UNSET");
  const struct {
    const char* text;
    std::optional<std::string> key;
  } cases[] = {
      {" sk-1 ", "sk-1"},
      {"", ""},
      {"$CORVID_TEST_KEY-x", " k -x"},
      {"a${CORVID_TEST_KEY}b", "a k b"},
      {"a${CORVID_TEST_UNSET}b", std::nullopt},
      {"$CORVID_TEST_UNSET", std::nullopt},
      {"$$A$!B", "$A!B"},
      {"${1}${}$1 $ ${x", "${1}${}$1 $ ${x"},
      {"a$", "a$"},
      {"!echo ' key'; echo", "key"},
      {"!echo", std::nullopt},
      {"!echo key; exit 1", std::nullopt},
      {"!test . -ef ~ && echo key", "key"},  // not where we were started
  };
  for (const auto& row : cases) EXPECT_EQ(resolve(row.text), row.key) << row.text;
}

TEST(ApiKey, RunsACommandOnce) {
  const TemporaryFolder folder;
  const std::string command = fmt::format("!echo x >> {0}; wc -l < {0}", folder / "runs");
  EXPECT_EQ(resolve(command), "1");
  EXPECT_EQ(resolve(command), "1");
  const std::string failing = fmt::format("!test -e {0} && echo key; touch {0}", folder / "ran");
  EXPECT_EQ(resolve(failing), std::nullopt);
  EXPECT_EQ(resolve(failing), std::nullopt);
}

TEST(ApiKey, ACancelledCommandIsAskedAgain) {
  const TemporaryFolder folder;
  const std::string command =
      fmt::format("!test -e {0} && echo key || {{ touch {0}; sleep 60; }}", folder / "ran");
  const CancelToken cancel;
  TaskGroup others;
  std::optional<std::string> found;
  (void)others.start("waits for the first", [&] {
    while (!exists(folder / "ran")) std::this_thread::yield();
    found = resolve(command);
  });
  (void)others.start("stops it", [&] {
    while (!exists(folder / "ran")) std::this_thread::yield();
    cancel.cancel();
  });
  EXPECT_EQ(resolve_api_key_value(command, cancel), std::nullopt);
  others.wait();
  EXPECT_EQ(found, "key");
}

TEST(ApiKey, ComesFromTheFirstPlaceThatHasOne) {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};
  const auto key = [&] {
    const auto found = provider_api_key(paths, "xiaomi", "", CancelToken::none());
    return found ? std::optional(found->text) : std::nullopt;
  };

  unsetenv("XIAOMI_API_KEY");
  EXPECT_EQ(key(), std::nullopt);
  EXPECT_FALSE(provider_has_env_credentials("xiaomi"));
  setenv("XIAOMI_API_KEY", " env ", 1);
  EXPECT_TRUE(provider_has_env_credentials("xiaomi"));
  EXPECT_EQ(key(), "env");
  ASSERT_TRUE(save_api_key(paths, "xiaomi", "stored"));
  EXPECT_EQ(key(), "stored");
  ASSERT_TRUE(
      write_file(auth_json_path(paths), R"({"xiaomi": {"type": "oauth", "access": "$A", "key": "k"}})"));
  EXPECT_EQ(key(), "$A");
  ASSERT_TRUE(write_file(models_json_path(paths), R"({"providers": {"xiaomi": {"apiKey": "own"}}})"));
  EXPECT_EQ(key(), "own");
  unsetenv("XIAOMI_API_KEY");
}

TEST(Credentials, SurviveAChangeOfAnother) {
  const TemporaryFolder folder;
  const AgentPaths paths{.agent_dir = folder.path()};
  ASSERT_TRUE(save_api_key(paths, "a", "1"));
  ASSERT_TRUE(save_api_key(paths, "b", "2"));
  ASSERT_TRUE(remove_credential(paths, "a"));
  EXPECT_EQ(write_json(load_credentials(paths)), R"({"b":{"type":"api_key","key":"2"}})");

  const std::string damaged = R"({"b": {"type": "api_key", "key": "2")";
  ASSERT_TRUE(write_file(auth_json_path(paths), damaged));
  const auto saved = save_api_key(paths, "a", "secret");
  ASSERT_FALSE(saved);
  EXPECT_THAT(saved.error().message,
              testing::AllOf(testing::HasSubstr("auth.json"), testing::Not(testing::HasSubstr("secret"))));
  EXPECT_EQ(read_file(auth_json_path(paths)).value(), damaged);
}

}  // namespace
}  // namespace corvid
