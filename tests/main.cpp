// The main function of all test programs.
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

// A test that hangs would hold up all others. None takes so long, under no sanitizer and on no busy machine.
struct Patience : testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { alarm(30 * 60); }
};

int main(int count, char** arguments) {
  // As corvid does when it starts: writing to a program or peer that has gone is an error, not the end.
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);
  testing::InitGoogleMock(&count, arguments);
  testing::UnitTest::GetInstance()->listeners().Append(new Patience);
  return RUN_ALL_TESTS();
}
