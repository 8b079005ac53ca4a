#include "tools/file_mutation_queue.h"

#include <gmock/gmock.h>

#include "base/queue.h"
#include "base/task.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(FileMutationQueue, OneFileOneTurnUnderAnyName) {
  const TemporaryFolder folder;
  folder.link(".", "same");
  folder.link("new", "dangling");
  const CancelToken& none = CancelToken::none();

  std::optional<FileTurn> turn = take_file_turn(folder / "new", none).value();
  EXPECT_TRUE(take_file_turn(folder / "other", none));

  // These can only end by their token, since the turn is taken.
  CancelToken cancel;
  Queue<std::string> answers;
  TaskGroup tasks;
  for (const char* name : {"new", "same/new", "dangling"})
    (void)tasks.start("turn", [&, path = folder / name] {
      const auto result = take_file_turn(path, cancel);
      answers.push(result ? "taken" : result.error().text());
    });
  cancel.cancel();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(answers.pop(), "aborted: Operation aborted");

  (void)tasks.start("next", [&] { answers.push(take_file_turn(folder / "new", none) ? "taken" : "failed"); });
  turn.reset();
  EXPECT_EQ(answers.pop(), "taken");
}

TEST(FileMutationQueue, ChangesDoNotOverlap) {
  const TemporaryFolder folder;
  int changes = 0;  // unguarded: the turns are its lock
  {
    TaskGroup tasks;
    for (int task = 0; task < 8; ++task)
      (void)tasks.start("change", [&] {
        for (int i = 0; i < 200; ++i) {
          const auto turn = take_file_turn(folder / "file", CancelToken::none());
          ++changes;
        }
      });
    tasks.wait();
  }
  EXPECT_EQ(changes, 1600);
}

}  // namespace
}  // namespace corvid
