// The streams between us and a child, as os/process uses them.
#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "os/descriptor.h"
#include "os/poller.h"
#include "os/process.h"

namespace corvid {

/// Our end of an output stream, and who gets what arrives. Belongs to the thread that waits for the child.
class ChildOutput {
 public:
  using Receiver = std::function<void(std::string_view)>;

  /// Gives the child's end; none when nobody wants the output.
  Result<Descriptor> connect(Receiver receiver, std::function<void()> on_end = {});
  void connect(Descriptor reader, Receiver receiver, std::function<void()> on_end);

  bool open() const { return static_cast<bool>(reader_); }
  void watch(Poller& poller) const { poller.watch(reader_.get(), true, false); }
  /// Passes on what there is if the stream is the one that is ready.
  void read_if(int ready, Poller& poller);
  /// Gives away our end, if it is still open.
  Descriptor release(Poller& poller);
  void close(Poller& poller) { release(poller); }

 private:
  Descriptor reader_;
  bool blocks_ = true;
  Receiver receiver_;
  std::function<void()> on_end_;
  std::string unfinished_;  // a character that waits for its rest
};

/// What is written for the child waits here until it takes it. Any thread may write; the one that waits for
/// the child does the rest.
class ChildInput {
 public:
  /// `writer` must not block. No more than `room` bytes may wait.
  void connect(Descriptor writer, size_t room);
  /// For one that is a terminal.
  Result<> resize(const TerminalSize& size) const;

  /// Returns how many bytes were written since the start. Wakes `poller` when some have to wait.
  Result<uint64_t> write(std::string_view bytes, Poller& poller);
  /// How many of them the child, or the system for it, has taken.
  uint64_t taken() const;
  /// Closes the stream once nothing waits any more.
  void finish(Poller& poller);

  void watch(Poller& poller);
  void write_if(int ready, Poller& poller);
  void close(Poller& poller);

 private:
  bool write_waiting();

  mutable std::mutex mutex_;
  Descriptor writer_;
  size_t room_ = 0;
  bool finished_ = false;
  std::deque<std::string> waiting_;
  size_t waiting_size_ = 0;
  size_t begun_ = 0;  // bytes of the first one that are gone
  uint64_t written_ = 0;
  bool watched_ = false;
};

}  // namespace corvid
