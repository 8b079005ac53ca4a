#include "os/standard_streams.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <mutex>

namespace corvid {
namespace {

// Marking it as non-blocking would do so for all programs that share it.
bool takes_more() {
  pollfd output{STDOUT_FILENO, POLLOUT, 0};
  return poll(&output, 1, 0) == 1 && (output.revents & POLLOUT) != 0;
}

/// The bytes that were written. A pipe that takes any has room for this many.
size_t write_some(std::string_view bytes) {
  size_t written = 0;
  while (written < bytes.size() && takes_more()) {
    const ssize_t count =
        write(STDOUT_FILENO, bytes.data() + written, std::min<size_t>(bytes.size() - written, PIPE_BUF));
    if (count <= 0) break;
    written += count;
  }
  return written;
}

}  // namespace

void open_closed_streams() {
  int stream;
  do stream = ::open("/dev/null", O_RDWR);  // the lowest number that is free
  while (stream >= 0 && stream <= STDERR_FILENO);
  if (stream >= 0) ::close(stream);
}

void write_output_without_waiting(std::string_view lines) {
  static std::mutex mutex;
  static size_t dropped = 0;
  static bool torn = false;  // the last line that was written has no end
  const std::lock_guard lock(mutex);
  if (dropped > 0) {
    const std::string note =
        fmt::format("{}({} log lines were dropped: nobody read them)\n", torn ? "\n" : "", dropped);
    if (write_some(note) < note.size()) {
      ++dropped;
      return;
    }
    dropped = 0;
  }
  const size_t written = write_some(lines);
  torn = written > 0 && written < lines.size();
  if (written < lines.size()) ++dropped;
}

}  // namespace corvid
