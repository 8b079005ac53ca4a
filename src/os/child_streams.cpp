#include "os/child_streams.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/text.h"
#include "os/error.h"
#include "os/spawn.h"

namespace corvid {

Result<Descriptor> ChildOutput::connect(Receiver receiver, std::function<void()> on_end) {
  if (!receiver) return Descriptor();
  Pipe pipe = TRY(open_pipe());
  connect(std::move(pipe.reader), std::move(receiver), std::move(on_end));
  return std::move(pipe.writer);
}

void ChildOutput::connect(Descriptor reader, Receiver receiver, std::function<void()> on_end) {
  reader_ = std::move(reader);
  blocks_ = (fcntl(reader_.get(), F_GETFL) & O_NONBLOCK) == 0;
  receiver_ = std::move(receiver);
  on_end_ = std::move(on_end);
}

void ChildOutput::read_if(int ready, Poller& poller) {
  if (!open() || reader_.get() != ready) return;
  char buffer[65536];  // as much as a pipe holds
  std::ranges::copy(unfinished_, buffer);
  size_t filled = unfinished_.size();
  ssize_t size = 0;
  do {
    size = TEMP_FAILURE_RETRY(read(reader_.get(), buffer + filled, sizeof buffer - filled));
    if (size > 0) filled += static_cast<size_t>(size);
  } while (size > 0 && !blocks_ && filled < sizeof buffer);  // terminals give 4 KiB at a time
  const bool ended = size == 0 || (size < 0 && errno != EAGAIN);
  const std::string_view bytes(buffer, filled);
  const size_t complete = filled - unfinished_char_size(bytes);
  unfinished_ = bytes.substr(complete);
  if (complete > 0) receiver_(bytes.substr(0, complete));
  if (ended) close(poller);
}

Descriptor ChildOutput::release(Poller& poller) {
  if (!open()) return {};
  poller.forget(reader_.get());
  Descriptor reader = std::exchange(reader_, {});
  if (const std::string rest = std::exchange(unfinished_, {}); !rest.empty()) receiver_(rest);
  if (on_end_) on_end_();
  return reader;
}

void ChildInput::connect(Descriptor writer, size_t room) {
  writer_ = std::move(writer);
  room_ = room;
}

Result<> ChildInput::resize(const TerminalSize& size) const {
  const std::lock_guard lock(mutex_);
  return resize_terminal(writer_, size);
}

Result<uint64_t> ChildInput::write(std::string_view bytes, Poller& poller) {
  const std::lock_guard lock(mutex_);
  if (!writer_ || finished_) return fail_system(EPIPE);
  if (bytes.size() > room_ - waiting_size_)
    return fail(ErrorKind::busy, "the program doesn't read its input");
  const bool was_empty = waiting_.empty();
  waiting_.emplace_back(bytes);
  waiting_size_ += bytes.size();
  written_ += bytes.size();
  // At once where it goes, without waking another thread.
  if (was_empty && !write_waiting()) return fail_system();
  if (was_empty && !waiting_.empty()) poller.wake();
  return written_;
}

// False when nobody will read any more.
bool ChildInput::write_waiting() {
  while (!waiting_.empty()) {
    const std::string_view rest = std::string_view(waiting_.front()).substr(begun_);
    const ssize_t size =
        rest.empty() ? 0 : TEMP_FAILURE_RETRY(::write(writer_.get(), rest.data(), rest.size()));
    if (size < 0) return errno == EAGAIN;
    waiting_size_ -= static_cast<size_t>(size);
    begun_ += static_cast<size_t>(size);
    if (begun_ < waiting_.front().size()) continue;
    waiting_.pop_front();
    begun_ = 0;
  }
  return true;
}

uint64_t ChildInput::taken() const {
  const std::lock_guard lock(mutex_);
  return written_ - waiting_size_;
}

void ChildInput::finish(Poller& poller) {
  const std::lock_guard lock(mutex_);
  finished_ = true;
  poller.wake();
}

void ChildInput::watch(Poller& poller) {
  const std::lock_guard lock(mutex_);
  if (!writer_) return;
  if (const bool waits = !waiting_.empty(); waits != watched_) {
    watched_ = waits;
    if (waits)
      poller.watch(writer_.get(), false, true);
    else
      poller.forget(writer_.get());
  }
  if (finished_ && waiting_.empty()) writer_.close();
}

void ChildInput::write_if(int ready, Poller& poller) {
  {
    const std::lock_guard lock(mutex_);
    if (!writer_ || writer_.get() != ready || write_waiting()) return;
  }
  close(poller);
}

void ChildInput::close(Poller& poller) {
  const std::lock_guard lock(mutex_);
  if (std::exchange(watched_, false)) poller.forget(writer_.get());
  writer_.close();
  waiting_.clear();
}

}  // namespace corvid
