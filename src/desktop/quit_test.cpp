/*
 * Drives the confirmation with fakes: a test sets the server's answers as JSON, calls ask(), and
 * plays the person by calling the stored callback with true or false.
 */
#include "desktop/quit.h"

#include <gmock/gmock.h>

#include "desktop/desktop_fixture.h"

namespace corvid::desktop {
namespace {

TEST(QuitConfirmation, AsksOnceInTheConsolesLanguageWhileSomethingRuns) {
  FakeHost host;
  FakeQuestions questions;
  int quits = 0;
  QuitConfirmation confirmation(host, questions, [&] { ++quits; });

  questions.answer = R"({"sessions":["a",5,"b"],"lang":"zh-TW"})";
  confirmation.ask();
  // The first question is still open, so this call returns without adding another.
  confirmation.ask();
  ASSERT_EQ(host.questions.size(), 1u);
  EXPECT_EQ(host.questions[0].first.title, "結束 Corvid");
  EXPECT_EQ(host.questions[0].first.text, "2 個工作階段正在執行，結束會中斷它們。");
  // Refusing also clears asking_, without which the next ask() would do nothing.
  host.questions[0].second(false);
  EXPECT_EQ(quits, 0);

  questions.answer = R"({"sessions":[],"lang":"zh-TW"})";
  questions.terminals = R"({"busy":2})";
  confirmation.ask();
  ASSERT_EQ(host.questions.size(), 2u);
  EXPECT_EQ(host.questions[1].first.text, "有 2 個終端機中的程式正在執行，結束會終止它們。");
  host.questions[1].second(false);

  // A null language gives the English texts, and with both kinds running they are joined by a
  // newline.
  questions.answer = R"({"sessions":["a"],"lang":null})";
  questions.terminals = R"({"busy":1})";
  confirmation.ask();
  ASSERT_EQ(host.questions.size(), 3u);
  EXPECT_EQ(host.questions[2].first.text,
            "1 session is still running. Quitting will interrupt it.\n"
            "A program is still running in a terminal. Quitting will end it.");
  host.questions[2].second(true);
  EXPECT_EQ(quits, 1);
}

TEST(QuitConfirmation, QuitsAtOnceWhenNothingIsKnownToRun) {
  for (const auto& answer : {std::optional<std::string>(), std::optional<std::string>("no JSON"),
                             std::optional<std::string>(R"({"sessions":[]})")}) {
    FakeHost host;
    FakeQuestions questions;
    questions.answer = answer;
    bool quit = false;
    // The object is a temporary that ends with this statement, so the fake must answer within
    // ask(); a later callback would use a dead object.
    QuitConfirmation(host, questions, [&] { quit = true; }).ask();
    EXPECT_TRUE(quit);
    EXPECT_TRUE(host.questions.empty());
  }
}

}  // namespace
}  // namespace corvid::desktop
