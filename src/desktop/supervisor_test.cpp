#include "desktop/supervisor.h"

#include <gmock/gmock.h>

#include "desktop/desktop_fixture.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const Listening listening{"127.0.0.1:30151"};

class SupervisorTest : public testing::Test {
 protected:
  FakeServers::Run& server() { return *servers.runs.back(); }
  void start_console() {
    supervisor.start();
    server().listener.on_event(listening);
    host.shown.at("main").on_loaded();
  }
  void crash() { server().listener.on_end(1); }
  /// What the first page says.
  void expect_shown(const std::string& text) {
    EXPECT_THAT(host.windows(), ElementsAre("splash"));
    EXPECT_THAT(host.last_script, HasSubstr(text));
  }

  FakeHost host;
  FakeServers servers;
  FakeQuestions questions;
  int asked_to_quit = 0;
  Supervisor supervisor{{.host = host,
                         .clock = host,
                         .launcher = servers,
                         .questions = questions,
                         .language = Language::english,
                         .log_path = "/nowhere/corvid.log",
                         .ask_to_quit = [this] { ++asked_to_quit; }}};
};

TEST_F(SupervisorTest, ShowsTheConsoleOnceItsPageHasLoaded) {
  questions.outcome = NotReady{};
  supervisor.start();
  expect_shown("Starting Corvid…");
  server().listener.on_event(listening);
  host.pass(1s);
  expect_shown("Starting Corvid…");

  questions.outcome = Healthy{.files = 1};
  host.pass(300ms);
  EXPECT_EQ(host.shown.at("main").url, "http://127.0.0.1:30151/");
  EXPECT_FALSE(host.shown.at("main").visible);
  host.shown.at("main").on_loaded();
  EXPECT_THAT(host.windows(), ElementsAre("main"));
  EXPECT_TRUE(host.shown.at("main").visible);

  // It isn't judged by the time for a start again.
  questions.outcome = NotReady{};
  host.pass(1h);
  EXPECT_THAT(host.windows(), ElementsAre("main"));
  host.close("main");
  EXPECT_EQ(asked_to_quit, 1);
  EXPECT_THAT(host.windows(), ElementsAre("main"));
}

TEST_F(SupervisorTest, RestartsFiveTimesAndThenSaysWhatHappened) {
  start_console();
  for (const auto delay : {1s, 2s, 4s, 8s, 16s}) {
    crash();
    expect_shown(fmt::format("restarting in {}s", delay.count()));
    const size_t runs = servers.runs.size();
    host.pass(delay - 1ms);
    EXPECT_EQ(servers.runs.size(), runs);
    host.pass(1ms);
    ASSERT_EQ(servers.runs.size(), runs + 1);
    server().listener.on_event(listening);
    EXPECT_TRUE(host.has_window("main"));
  }
  crash();
  expect_shown("Corvid stopped");
  expect_shown(R"(corvid exited: exit code: 1\n\nLog: /nowhere/corvid.log)");
  host.pass(1h);
  EXPECT_EQ(servers.runs.size(), 6u);

  supervisor.retry();
  crash();
  expect_shown("restarting in 1s");
}

TEST_F(SupervisorTest, ErrorsHaveAPageAndStopTheServer) {
  struct Case {
    std::function<void()> fail;
    std::string title;
  };
  const Case cases[] = {
      {[&] { server().listener.on_event(BindFailed{"127.0.0.1:80", "permission-denied"}); },
       "No permission for that"},
      {[&] { server().listener.on_event(BindFailed{}); }, "Port already in use"},
      {[&] { host.pass(20s); }, "Did not receive the listening event (20s)."},
      {[&] {
         questions.outcome = NotReady{};
         server().listener.on_event(listening);
         host.pass(20s);
       },
       "Timed out waiting for the health check (20s)."},
      {[&] {
         questions.outcome = Failed{"not ours"};
         server().listener.on_event(listening);
       },
       "Port taken by another program"},
      {[&] {
         questions.outcome = Healthy{.files = 0};
         server().listener.on_event(listening);
       },
       "Frontend assets missing"},
      {[&] {
         questions.outcome = Healthy{.files = 1};
         host.pass(5s);
         server().listener.on_event(listening);
         host.pass(15s);
       },
       "did not finish loading within 15 seconds."},
  };
  for (const Case& test : cases) {
    supervisor.retry();
    host.settle();
    if (!servers.runs.empty() && server().stopped) server().listener.on_end({});
    test.fail();
    expect_shown(test.title);
    EXPECT_TRUE(server().stopped) << test.title;
  }
}

// As it does while somebody on this machine guesses its password.
TEST_F(SupervisorTest, KeepsAServerThatRefusesToSayHowItIs) {
  start_console();
  questions.outcome = Failed{"HTTP/1.1 401 Unauthorized"};
  host.pass(1min);
  EXPECT_FALSE(server().stopped);
  EXPECT_TRUE(host.has_window("main"));
}

TEST_F(SupervisorTest, RetryWaitsForTheOldServerAndIgnoresItsLateNews) {
  supervisor.start();
  FakeServers::Run& old = server();
  supervisor.retry();
  EXPECT_TRUE(old.stopped);
  EXPECT_EQ(servers.runs.size(), 1u);  // it still holds the port
  old.listener.on_event(BindFailed{});
  expect_shown("Starting Corvid…");
  old.listener.on_end({});
  ASSERT_EQ(servers.runs.size(), 2u);
  old.listener.on_event(BindFailed{});
  server().listener.on_event(listening);
  EXPECT_TRUE(host.has_window("main"));
  EXPECT_FALSE(server().stopped);
}

TEST_F(SupervisorTest, QuittingClosesAllAtOnceAndEndsWithTheServer) {
  start_console();
  supervisor.quit();
  EXPECT_TRUE(host.windows().empty());
  EXPECT_TRUE(server().stopped);
  EXPECT_FALSE(host.ended);
  server().listener.on_end({});
  EXPECT_TRUE(host.ended);
}

TEST_F(SupervisorTest, QuittingWhileARestartIsDueStartsNothing) {
  supervisor.start();
  crash();
  host.close("splash");
  EXPECT_TRUE(host.ended);
  host.pass(1min);
  EXPECT_EQ(servers.runs.size(), 1u);
  EXPECT_TRUE(host.windows().empty());
}

TEST_F(SupervisorTest, AServerThatCantStartHasAPage) {
  servers.failure = StartFailure{ErrorPage::not_executable, "Cannot start it"};
  supervisor.start();
  expect_shown("corvid cannot run");
  expect_shown("Cannot start it");
}

}  // namespace
}  // namespace corvid::desktop
