#include "server/first_answers.h"

#include <gtest/gtest.h>

#include "base/task.h"

namespace corvid::server {
namespace {

struct FirstAnswersTest : testing::Test {
  std::string ask(const std::string& name, const FirstAnswers::Work& work,
                  const CancelToken& gone = CancelToken::none()) {
    const http::Response response = answers.get(name, work, gone);
    return fmt::format("{} {}", response.status,
                       *std::get<std::shared_ptr<const std::string>>(response.body));
  }
  http::Response count_up(int status = 200) { return http::text_response(status, std::to_string(++count)); }

  const CancelToken end;
  FirstAnswers answers{end, 10'000};
  std::atomic<int> count = 0;
};

TEST_F(FirstAnswersTest, AreGivenToAllWhoAskForTheSame) {
  const CancelToken begun, finish, gone;
  const auto work = [&](const CancelToken& given_up) {
    begun.cancel();
    finish.wait();
    EXPECT_FALSE(given_up.cancelled());
    return count_up();
  };
  std::array<std::string, 2> early;
  TaskGroup people;
  (void)people.start("first", [&] { early[0] = ask("a", work, gone); });
  begun.wait();
  (void)people.start("second", [&] { early[1] = ask("a", work); });
  gone.cancel();  // the line breaks, and the work goes on
  EXPECT_EQ(answers.get("a", work, gone).status, 503);
  finish.cancel();
  people.wait();
  EXPECT_EQ(early, (std::array<std::string, 2>{"200 1", "200 1"}));
  EXPECT_EQ(ask("a", work), "200 1");
  EXPECT_EQ(ask("b", work), "200 2");
}

TEST_F(FirstAnswersTest, AreWaitedForHoweverManyLinesHaveBrokenBefore) {
  const CancelToken gone;
  gone.cancel();
  for (int i = 0; i < 60; ++i)
    (void)ask(
        std::to_string(i),
        [&](const CancelToken& given_up) {
          EXPECT_FALSE(given_up.cancelled()) << i;
          return count_up();
        },
        gone);
}

TEST_F(FirstAnswersTest, AreFoundAnewWhereTheyCantBeKept) {
  const auto refuse = [&](const CancelToken&) { return count_up(500); };
  EXPECT_EQ(ask("refused", refuse), "500 1");
  EXPECT_EQ(ask("refused", refuse), "500 1");

  const auto log_in = [&](const CancelToken&) {
    http::Response response = count_up();
    response.headers.set("Set-Cookie", "a secret");
    return response;
  };
  EXPECT_EQ(std::get<std::string>(answers.get("login", log_in, CancelToken::none()).body), "2");
  EXPECT_EQ(std::get<std::string>(answers.get("login", log_in, CancelToken::none()).body), "3");

  const auto large = [&](const CancelToken&) { return http::text_response(200, std::string(9000, 'a')); };
  (void)ask("large", large);
  EXPECT_EQ(ask("refused", refuse), "500 4");
  (void)ask("larger", large);
  (void)ask("larger", [&](const CancelToken&) { return count_up(); });
  EXPECT_EQ(count, 4);

  // What was cut off is no answer.
  const CancelToken gone;
  gone.cancel();
  end.cancel();
  const auto wait = [&](const CancelToken& given_up) {
    given_up.wait();
    return count_up(500);
  };
  EXPECT_EQ(ask("cut off", wait, gone), "500 5");
  EXPECT_EQ(ask("cut off", wait, gone), "500 6");
}

}  // namespace
}  // namespace corvid::server
