#include "server/app.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/subagents/runtime.h"

namespace corvid::server {
namespace {

struct AppTest : testing::Test {
  AppTest() {
    state.sessions = std::make_unique<LiveSessions>(state.paths, state.workspace_roots, EngineWorkers());
    state.subagents = std::make_unique<Subagents>(*state.sessions);
  }
  http::Response ask(std::string method, std::string path, http::Headers headers = {},
                     std::string body = {}) {
    http::Request request{.method = std::move(method),
                          .path = std::move(path),
                          .headers = std::move(headers),
                          .body = std::move(body)};
    const auto refusal = app.admit(request);
    return refusal ? *refusal : app.handle(request);
  }
  static std::string text(const http::Response& response) {
    if (const auto* body = std::get_if<http::StaticBody>(&response.body)) return std::string(body->bytes);
    return std::get<std::string>(response.body);
  }

  AppState state;
  App app{state};
};

TEST_F(AppTest, AnswersOnEveryPath) {
  struct Case {
    const char *method, *path;
    int status;
    const char *type, *cache;
  };
  constexpr const char* page_cache = "private, no-cache, max-age=0, must-revalidate";
  constexpr const char* revalidate = "public, max-age=0, must-revalidate";
  const Case cases[] = {
      {"GET", "/api/health", 200, "application/json", ""},
      {"GET", "/api/home", 200, "application/json", "no-store"},
      {"GET", "/api/file-index", 400, "application/json", ""},
      {"DELETE", "/api/files/a/b%20c", 403, "application/json", ""},
      {"DELETE", "/api/health", 405, "application/json", ""},
      {"GET", "/api/agent/new", 405, "application/json", ""},
      {"GET", "/api/nope", 404, "application/json", ""},
      {"POST", "/api/sessions/", 404, "application/json", ""},
      {"GET", "/api", 404, "application/json", page_cache},
      {"GET", "/manifest.webmanifest", 200, "application/manifest+json", revalidate},
      {"GET", "/", 200, "text/html", page_cache},
      {"GET", "/sessions/abc", 200, "text/html", page_cache},
      {"GET", "/assets/missing.js", 200, "text/html", page_cache},
      {"GET", "/a/../b", 404, "text/plain; charset=utf-8", page_cache},
      {"GET", "/a//b", 404, "text/plain; charset=utf-8", page_cache},
  };
  for (const Case& row : cases) {
    const http::Response response = ask(row.method, row.path);
    EXPECT_EQ(response.status, row.status) << row.path;
    EXPECT_EQ(response.headers.get("Content-Type"), row.type) << row.path;
    EXPECT_EQ(response.headers.get("Cache-Control"), row.cache) << row.path;
  }
  EXPECT_EQ(ask("GET", "/api/terminal/x/events").headers.get("Deprecation"), "true");
  EXPECT_EQ(ask("GET", "/sw.js").headers.get("Service-Worker-Allowed"), "/");
  EXPECT_EQ(ask("GET", "/").headers.get("X-Frame-Options"), "SAMEORIGIN");
}

TEST_F(AppTest, SaysWhatItIs) {
  const std::string health = text(ask("GET", "/api/health"));
  EXPECT_TRUE(health.starts_with(R"({"ok":true,"name":"corvid","version":"0.6.0","uptimeMs":)")) << health;
  EXPECT_TRUE(health.find(R"("sessions":0,"assets":{"source":"embedded","path":null,"files":)") !=
              health.npos)
      << health;
}

TEST_F(AppTest, SendsTheConsoleCompressed) {
  const auto plain = ask("GET", "/");
  const auto compressed = ask("GET", "/", {{"Accept-Encoding", "gzip"}});
  EXPECT_FALSE(plain.headers.has("Content-Encoding"));
  EXPECT_EQ(compressed.headers.get("Content-Encoding"), "gzip");
  EXPECT_EQ(compressed.headers.get("Vary"), "accept-encoding");
  EXPECT_EQ(text(compressed).substr(0, 2), "\x1f\x8b");
}

TEST_F(AppTest, DoesOnceWhatHasAName) {
  state.password = "right";
  http::Headers headers{{"Content-Type", "application/json"}, {"Idempotency-Key", "a"}};
  const auto post = [&](const char* path, const char* body) {
    return ask("POST", path, headers, body).status;
  };
  const char* const folder = R"({"cwd":"/"})";
  const char* const missing = R"({"cwd":"/missing"})";
  headers.set("Authorization", "Basic " + base64_encode("nimbo:right"));
  EXPECT_EQ(post("/api/cwd/validate", folder), 200);
  EXPECT_EQ(post("/api/cwd/validate", missing), 200);
  headers.set("Idempotency-Key", "b");
  EXPECT_EQ(post("/api/cwd/validate", missing), 400);
  headers.set("Idempotency-Key", "a");
  // The server before this one may have done it.
  state.started_at = std::chrono::steady_clock::now();
  headers.set("Server-Uptime", "10000");
  EXPECT_EQ(post("/api/cwd/validate", folder), 503);

  // Strangers get none of that, nor what others were given where everybody may ask.
  EXPECT_EQ(post("/api/web-auth", R"({"password":"right"})"), 200);
  headers.set("Authorization", "");
  EXPECT_EQ(post("/api/cwd/validate", folder), 401);
  EXPECT_EQ(post("/api/web-auth", R"({"password":"wrong"})"), 401);
}

}  // namespace
}  // namespace corvid::server
