#include "server/first_answers.h"

#include <gtest/gtest.h>

#include "base/task.h"

namespace corvid::server {
namespace {

TEST(FirstAnswers, AreGivenToAllWhoAskForTheSame) {
  FirstAnswers answers;
  const CancelToken begun, finish;
  std::atomic<int> count = 0;
  const auto work = [&] {
    begun.cancel();
    finish.wait();
    return http::text_response(200, std::to_string(++count));
  };
  const auto ask = [&](const std::string& id) {
    return std::get<std::string>(answers.get(id, work, CancelToken::none()).body);
  };
  std::array<std::string, 2> early;
  TaskGroup people;
  (void)people.start("first", [&] { early[0] = ask("a"); });
  begun.wait();
  (void)people.start("second", [&] { early[1] = ask("a"); });
  const CancelToken gone;
  gone.cancel();
  EXPECT_EQ(answers.get("a", work, gone).status, 503);
  finish.cancel();
  people.wait();
  EXPECT_EQ(early, (std::array<std::string, 2>{"1", "1"}));
  EXPECT_EQ(ask("a"), "1");
  EXPECT_EQ(ask("b"), "2");
}

}  // namespace
}  // namespace corvid::server
