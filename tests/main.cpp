// The main function of all test programs.
#include <gmock/gmock.h>
#include <signal.h>

int main(int count, char** arguments) {
  // As corvid does when it starts: writing to a program or peer that has gone is an error, not the end.
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);
  testing::InitGoogleMock(&count, arguments);
  return RUN_ALL_TESTS();
}
