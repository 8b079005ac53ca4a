// The threads that serve the server's connections, and what all of them share. They never wait for
// anything but sockets and the clock.
#pragma once

#include <atomic>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/task.h"
#include "http/server.h"

namespace corvid::http {

class ClientSocket;

/// One of the threads and the connections that belong to it. Unless said otherwise, its members are
/// called on that thread.
class IoThread {
 public:
  using Clock = std::chrono::steady_clock;

  /// Serves until `finish` was called and the last connection has closed.
  void run();

  // From any thread.
  void finish();
  void for_each_connection(void (ClientSocket::*action)());
  boost::asio::io_context& context() { return context_; }

  void add(ClientSocket* connection) { connections_.insert(connection); }
  void remove(ClientSocket* connection) { connections_.erase(connection); }
  /// Has the connections look at their deadlines at that time.
  void watch(Clock::time_point deadline);
  /// The present time as header fields tell it.
  std::string_view date();

 private:
  void check_deadlines();

  boost::asio::io_context context_{1};
  boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work_{context_.get_executor()};
  boost::asio::steady_timer timer_{context_};
  Clock::time_point timer_end_ = Clock::time_point::max();
  std::unordered_set<ClientSocket*> connections_;
  time_t date_time_ = 0;
  std::string date_;
};

/// What all connections share. It outlives the server when a handler is left behind.
struct ServerCore : std::enable_shared_from_this<ServerCore> {
  /// Counts connections until the last thread has let go of them.
  class OpenConnections {
   public:
    void add();
    void remove();
    bool wait_for_none(std::chrono::nanoseconds timeout);

   private:
    std::mutex mutex_;
    std::condition_variable none_;
    size_t count_ = 0;
  };

  explicit ServerCore(ServerOptions options) : options(std::move(options)) {}

  const ServerOptions options;
  std::atomic<bool> draining = false;  // each connection closes after its present answer
  OpenConnections open;
  std::atomic<size_t> held = 0;  // of what HTTP/2 clients have sent, beside bodies
  TaskGroup handlers;
  std::vector<std::unique_ptr<IoThread>> threads;
};

}  // namespace corvid::http
