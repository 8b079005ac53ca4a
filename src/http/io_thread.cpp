#include "http/io_thread.h"

#include <boost/asio/post.hpp>
#include <ctime>

#include "base/log.h"
#include "http/client_socket.h"

namespace corvid::http {

void IoThread::run() {
  // An exception costs what it escaped from, not all that this thread serves.
  for (bool finished = false; !finished;) {
    try {
      context_.run();
      finished = true;
    } catch (const std::exception& error) {
      log_error("http::server", "Went on after an exception", {{"error", error.what()}});
    }
  }
}

void IoThread::finish() {
  boost::asio::post(context_, [this] {
    timer_.cancel();
    work_.reset();
  });
}

void IoThread::for_each_connection(void (ClientSocket::*action)()) {
  boost::asio::post(context_, [this, action] {
    // The action may close the connection, which takes it out of the set.
    const std::vector<ClientSocket*> connections(connections_.begin(), connections_.end());
    for (ClientSocket* connection : connections) (connection->shared_from_this().get()->*action)();
  });
}

void IoThread::watch(Clock::time_point deadline) {
  if (deadline >= timer_end_) return;
  timer_end_ = deadline;
  timer_.expires_at(deadline);
  timer_.async_wait([this](const boost::system::error_code& error) {
    if (!error) check_deadlines();
  });
}

void IoThread::check_deadlines() {
  const Clock::time_point now = Clock::now();
  timer_end_ = Clock::time_point::max();
  Clock::time_point next = timer_end_;
  const std::vector<ClientSocket*> connections(connections_.begin(), connections_.end());
  for (ClientSocket* connection : connections)
    next = std::min(next, connection->shared_from_this()->check_deadline(now));
  watch(next);
}

std::string_view IoThread::date() {
  const time_t now = std::time(nullptr);
  if (now != date_time_) {
    date_time_ = now;
    tm parts{};
    gmtime_r(&now, &parts);
    date_.resize(32);
    date_.resize(std::strftime(date_.data(), date_.size(), "%a, %d %b %Y %H:%M:%S GMT", &parts));
  }
  return date_;
}

void ServerCore::OpenConnections::add() {
  std::lock_guard lock(mutex_);
  ++count_;
}

void ServerCore::OpenConnections::remove() {
  std::lock_guard lock(mutex_);
  if (--count_ == 0) none_.notify_all();
}

bool ServerCore::OpenConnections::wait_for_none(std::chrono::nanoseconds timeout) {
  std::unique_lock lock(mutex_);
  return none_.wait_for(lock, timeout, [this] { return count_ == 0; });
}

}  // namespace corvid::http
