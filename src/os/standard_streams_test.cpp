#include "os/standard_streams.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <unistd.h>

#include "os/spawn.h"

namespace corvid {
namespace {

TEST(StandardStreams, NeverWaitsForAReader) {
  Pipe pipe = open_pipe().value();
  const Descriptor usual(::dup(STDOUT_FILENO));
  ASSERT_EQ(::dup2(pipe.writer.get(), STDOUT_FILENO), STDOUT_FILENO);
  pipe.writer.close();
  const std::string line = std::string(999, 'x') + '\n';
  for (int i = 0; i < 100; ++i) write_output_without_waiting(line);

  std::string seen;
  const auto read_all = [&] {
    pollfd input{pipe.reader.get(), POLLIN, 0};
    char buffer[4096];
    while (::poll(&input, 1, 0) == 1) seen.append(buffer, ::read(pipe.reader.get(), buffer, sizeof buffer));
  };
  read_all();
  const size_t whole = seen.size() / line.size();
  EXPECT_GT(whole, 10u);
  seen.clear();
  write_output_without_waiting("after\n");
  read_all();
  ::dup2(usual.get(), STDOUT_FILENO);
  EXPECT_THAT(seen, testing::EndsWith(
                        fmt::format("({} log lines were dropped: nobody read them)\nafter\n", 100 - whole)));
}

}  // namespace
}  // namespace corvid
