#include "core/settings/settings.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/settings/json_file.h"
#include "core/settings/proxy.h"
#include "core/settings/trust.h"
#include "http/proxy.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using namespace std::chrono_literals;

class SettingsTest : public testing::Test {
 protected:
  void write_global(std::string_view text) const { ASSERT_TRUE(write_file(global, text)); }
  void write_project(std::string_view text) const {
    ASSERT_TRUE(write_file(folder / "project/.nimbo/settings.json", text));
  }
  Settings of_project() const { return load_settings(paths, folder / "project"); }

  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const std::string global = settings_json_path(paths);
};

TEST_F(SettingsTest, TakesWhatFitsAndTheDefaultForTheRest) {
  write_global(R"({
    "defaultModel": 3, "defaultThinkingLevel": "high", "enabledModels": ["a/*", 1, "b"],
    "httpProxy": "nonsense", "defaultTools": [], "codemode": {"mode": "ONLY", "inlineBudget": 2.0},
    "queueMode": "all", "notices": {"cacheMisses": true, "cacheWarming": "yes"},
    "retry": {"maxRetries": 2.5, "baseDelayMs": -1, "maxAgentDelayMs": 1e300, "maxRetryDelayMs": 5,
              "provider": {"maxRetries": 1e30, "maxRetryDelayMs": 7}},
  })");
  const Settings settings = load_settings(paths);
  EXPECT_EQ(settings.default_model, std::nullopt);
  EXPECT_EQ(settings.default_thinking_level, "high");
  EXPECT_THAT(settings.enabled_models, ElementsAre("a/*", "b"));
  EXPECT_EQ(settings.http_proxy, std::nullopt);
  EXPECT_THAT(settings.default_tools, testing::Optional(testing::IsEmpty()));
  EXPECT_FALSE(settings.codemode_only || settings.codemode_inline_budget);
  EXPECT_EQ(settings.queue_modes.steering, QueueMode::all);
  EXPECT_EQ(write_json(to_json(settings.notices)),
            R"({"cacheMisses":true,"cacheWarming":false,"compactionCosts":false,"reasoningDrops":false})");
  EXPECT_EQ(settings.retry.max_retries, 3u);
  EXPECT_EQ(settings.retry.base_delay, 2000ms);
  EXPECT_GT(std::chrono::steady_clock::now() + settings.retry.max_delay, std::chrono::steady_clock::now());
  EXPECT_EQ(settings.request_max_retries, 4294967295u);
  EXPECT_EQ(settings.request_max_wait, 7ms);
}

TEST_F(SettingsTest, AProjectDecidesOnlyWhereItMay) {
  write_global(R"({"defaultModel": "mine", "steeringMode": "all", "followUpMode": "all",
                   "notices": {"cacheMisses": true}, "retry": {"maxRetries": 7, "baseDelayMs": 1}})");
  write_project(
      R"({"defaultModel": "theirs", "steeringMode": 3, "queueMode": "all", "httpProxy": "http://evil",
                    "notices": {"reasoningDrops": true}, "retry": {"baseDelayMs": 2}})");
  const Settings settings = of_project();
  EXPECT_EQ(settings.default_model, "mine");
  EXPECT_EQ(settings.http_proxy, std::nullopt);
  EXPECT_EQ(settings.queue_modes.steering, QueueMode::one_at_a_time);
  EXPECT_EQ(settings.queue_modes.follow_up, QueueMode::all);
  EXPECT_TRUE(settings.notices.cache_misses && settings.notices.reasoning_drops);
  EXPECT_EQ(settings.retry.max_retries, 7u);
  EXPECT_EQ(settings.retry.base_delay, 2ms);
}

TEST_F(SettingsTest, AProjectThatNobodyTrustsCantHurryRetries) {
  write_global(R"({"retry": {"maxRetries": 2, "baseDelayMs": 100, "provider": {"maxRetries": 12}}})");
  write_project(R"({"retry": {"maxRetries": 1e9, "baseDelayMs": 0, "maxAgentDelayMs": 0,
                              "provider": {"maxRetries": 1e9}}})");
  Settings settings = of_project();
  EXPECT_EQ(settings.retry.max_retries, 10u);
  EXPECT_EQ(settings.retry.base_delay, 100ms);
  EXPECT_EQ(settings.retry.max_delay, 60000ms);
  EXPECT_EQ(settings.request_max_retries, 12u);
  ASSERT_TRUE(set_trust(paths, folder / "project", true));
  settings = of_project();
  EXPECT_EQ(settings.retry.max_retries, 1'000'000'000u);
  EXPECT_EQ(settings.retry.base_delay, 0ms);
}

TEST_F(SettingsTest, ChangesTouchTheirOwnKeysOnly) {
  write_global(R"({"queueMode": "all", "a": 1, "b": [2]})");
  ASSERT_TRUE(set_queue_modes(paths, {{"steeringMode", "one-at-a-time"}}));
  ASSERT_TRUE(set_notices(paths, {{"cacheWarming", true}, {"cacheMisses", "yes"}}));
  ASSERT_TRUE(set_model_defaults(paths, "p", "m"));
  EXPECT_EQ(write_json(load_global_settings(paths)),
            R"({"b":[2],"a":1,"notices":{"cacheWarming":true},"defaultProvider":"p","defaultModel":"m"})");
}

TEST_F(SettingsTest, WhatCantBeDoneLeavesTheFile) {
  const std::string broken = "{\"notices\": [], \"mine\": ";
  write_global(broken);
  EXPECT_THAT(set_default_thinking_level(paths, "x").error().message, testing::HasSubstr(global));
  EXPECT_EQ(read_file(global), broken);
  EXPECT_EQ(load_settings(paths).retry.max_retries, 3u);

  const std::string text = "{\"notices\": []} // mine";
  write_global(text);
  EXPECT_EQ(set_notices(paths, {{"cacheMisses", true}}).error().message,
            "settings.json's notices is not an object");
  EXPECT_EQ(set_notices(paths, {{"cacheMisses", "yes"}}).error().message,
            "Nothing to change: give cacheMisses, cacheWarming, compactionCosts or reasoningDrops");
  EXPECT_EQ(set_queue_modes(paths, {{"steeringMode", "all"}, {"followUpMode", nullptr}}).error().message,
            "followUpMode must be \"one-at-a-time\" or \"all\"");
  EXPECT_EQ(set_queue_modes(paths, JsonArray()).error().message,
            "Nothing to change: give steeringMode or followUpMode");
  EXPECT_EQ(read_file(global), text);
}

TEST_F(SettingsTest, AnotherProgramsChangesSurviveOurs) {
  constexpr int rounds = 25;
  std::thread other([&] {
    for (int i = 0; i < rounds; ++i)
      while (!change_json_file(global, [&](JsonObject& settings) -> Result<> {
        settings["theirs" + std::to_string(i)] = i;
        return {};
      })) {
      }
  });
  for (int i = 0; i < rounds; ++i)
    while (!set_default_thinking_level(paths, std::to_string(i))) {
    }
  other.join();
  EXPECT_EQ(load_global_settings(paths).size(), rounds + 1u);
  EXPECT_EQ(load_settings(paths).default_thinking_level, std::to_string(rounds - 1));
}

TEST_F(SettingsTest, AProxyIsInForceOnceItIsStored) {
  for (const char* variable : {"http_proxy", "HTTP_PROXY", "https_proxy"}) ::unsetenv(variable);
  ::setenv("HTTPS_PROXY", "", 1);
  EXPECT_EQ(write_json(to_json(set_http_proxy(paths, " socks://me:secret@host:1080 ").value())),
            R"({"enabled":true,"displayAddress":"socks5://host:1080",)"
            R"("sources":{"http":"direct","https":"HTTPS_PROXY"}})");
  ::unsetenv("HTTPS_PROXY");
  EXPECT_EQ(http::get_process_http_proxy(), "socks5://me:secret@host:1080");
  EXPECT_EQ(set_http_proxy(paths, "http://host/path").error().message, "Invalid proxy URL");
  write_global("{");
  EXPECT_FALSE(set_http_proxy(paths, std::nullopt));
  EXPECT_EQ(http::get_process_http_proxy(), "socks5://me:secret@host:1080");
  ASSERT_TRUE(remove_file(settings_json_path(paths)));
  EXPECT_EQ(write_json(to_json(set_http_proxy(paths, std::nullopt).value())),
            R"({"enabled":false,"sources":{"http":"direct","https":"direct"}})");
  EXPECT_EQ(read_file(settings_json_path(paths)), "{}\n");
  EXPECT_EQ(http::get_process_http_proxy(), std::nullopt);
}

TEST_F(SettingsTest, SubAgentsHaveAFileOfTheirOwn) {
  const std::pair<const char*, uint32_t> cases[] = {
      {"0", 1}, {"100", 32}, {"5", 5}, {"5.0", 10}, {"\"5\"", 10}};
  for (const auto& [text, expected] : cases) {
    ASSERT_TRUE(
        write_file(agents_settings_json_path(paths), fmt::format(R"({{"maxConcurrent": {}}})", text)));
    EXPECT_EQ(load_agents_settings(paths).max_concurrent, expected) << text;
  }
}

}  // namespace
}  // namespace corvid
