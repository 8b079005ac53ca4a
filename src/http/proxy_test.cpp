#include "http/proxy.h"

#include <gmock/gmock.h>

#include <cstdlib>

namespace corvid::http {
namespace {

TEST(Proxy, AcceptsAddressesThatAProxyCanHave) {
  const std::pair<const char*, std::optional<std::string>> cases[]{
      {" http://Proxy:3128 ", "http://Proxy:3128"},
      {"https://user:a%40b@proxy/", "https://user:a%40b@proxy/"},
      {"http://proxy/path", {}},
      {"http://proxy?a", {}},
      {"http://proxy/#a", {}},
      {"socks5h://proxy:1080", "socks5h://proxy:1080"},
      {"socks://proxy:1080", "socks5://proxy:1080"},
      {"SOCKS://proxy:1080", {}},
      {"socks5:proxy", {}},
      {"socks5:///proxy", {}},
      {"ftp://proxy", {}},
      {"proxy:3128", {}},
      {"", {}},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(parse_proxy_url(text), expected) << text;
}

class ProxyVariables : public testing::Test {
 protected:
  ProxyVariables() {
    for (const char* name : names) unsetenv(name);
    set_process_http_proxy("http://configured");
  }
  ~ProxyVariables() {
    for (const char* name : names) unsetenv(name);
    set_process_http_proxy(std::nullopt);
  }
  static constexpr std::array names{"http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY",
                                    "all_proxy",  "ALL_PROXY",  "no_proxy",    "NO_PROXY"};
};

ProxyChoice proxy_for(std::string_view url) {
  return choose_proxy(parse_url(url).value());
}

TEST_F(ProxyVariables, WinOverTheConfiguredProxy) {
  EXPECT_EQ(proxy_for("https://host").address, "http://configured");
  setenv("HTTP_PROXY", "http://upper", 1);
  EXPECT_EQ(proxy_for("http://host").address, "http://upper");
  EXPECT_EQ(proxy_for("https://host").address, "");
  setenv("http_proxy", "http://lower", 1);
  setenv("ALL_PROXY", "http://all", 1);
  setenv("NO_PROXY", "localhost", 1);
  EXPECT_EQ(proxy_for("http://host").address, "http://lower");
  EXPECT_EQ(proxy_for("https://host").address, "http://all");
  EXPECT_EQ(proxy_for("https://host").exceptions, "localhost");
}

TEST_F(ProxyVariables, AreForOtherMachines) {
  const auto local = {"http://localhost:11434", "http://127.1.2.3/v1", "http://[::1]:8080",
                      "http://a.localhost"};
  for (const char* url : local) EXPECT_EQ(proxy_for(url).address, "") << url;
  set_process_http_proxy("http://localhost:3128");
  for (const char* url : local) EXPECT_EQ(proxy_for(url).address, "http://localhost:3128") << url;
  setenv("http_proxy", "http://proxy", 1);
  for (const char* url : local) EXPECT_EQ(proxy_for(url).address, "") << url;
  EXPECT_EQ(proxy_for("http://127.example").address, "http://proxy");
}

TEST(UserAgent, IsAddedOnlyWhereNoneIsNamed) {
  Headers headers{{"User-Agent", "mine"}};
  EXPECT_FALSE(ensure_user_agent_header(headers));
  headers = {};
  EXPECT_TRUE(ensure_user_agent_header(headers));
  EXPECT_THAT(headers.get("user-agent"), testing::StartsWith("rnimbo/0.6.0 (linux; "));
}

}  // namespace
}  // namespace corvid::http
