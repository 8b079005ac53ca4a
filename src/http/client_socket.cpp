/*
 * Runs one server connection on top of Asio through the states open, lingering and closed. serve
 * registers it with its thread and begins to read; arrived passes bytes to received, and send
 * writes output until it has to wait, give way or stop. Asio's handlers hold the object by a
 * shared pointer and run their step in attempt, under steps_, so that steps don't overlap. That
 * mutex must be recursive, because close locks it again within a step.
 */
#include "http/client_socket.h"

#include <boost/asio/post.hpp>

#include "base/log.h"
#include "os/ip_address.h"

namespace corvid::http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

// While what a client still sends is dropped.
constexpr auto linger_silence = 5s;
constexpr auto linger_time = 30s;

// Sent at a stretch before other connections of the thread have their turn.
constexpr size_t turn_size = 1 << 20;

std::string sender_of(const asio::ip::tcp::socket& socket) {
  // When the client is already gone, this gives the address of a default endpoint instead of
  // throwing.
  boost::system::error_code ignored;
  return sender_part(socket.remote_endpoint(ignored).address().to_string());
}

}  // namespace

ClientSocket::ClientSocket(ServerCore& core, IoThread& thread, asio::ip::tcp::socket socket)
    : core_(core), thread_(thread), socket_(std::move(socket)), sender_(sender_of(socket_)) {
  // Undone by the destructor and not by close, so a closed connection counts for as long as a
  // handler still holds it.
  core_.open.add();
}

ClientSocket::~ClientSocket() {
  core_.open.remove();
}

void ClientSocket::serve() {
  // Comes before the check for draining, because close takes the connection off the thread again.
  thread_.add(this);
  if (core_.draining) return close();
  Error ignored;
  socket_.non_blocking(true, ignored);
  set_deadline(core_.options.patience.idle);
  receive();
}

void ClientSocket::close() {
  const std::lock_guard step(steps_);
  // A second call does nothing, so closed() runs once. The deadline at its maximum keeps
  // check_deadline from acting afterwards.
  if (state_ == State::closed) return;
  state_ = State::closed;
  deadline_ = Clock::time_point::max();
  thread_.remove(this);
  Error ignored;
  socket_.close(ignored);
  closed();
}

// Closing at once would make the system throw away the answer while the client is still sending.
void ClientSocket::linger() {
  // The client's input is over, so there is nothing left to wait for.
  if (input_ended_) return close();
  state_ = State::lingering;
  Error ignored;
  socket_.shutdown(socket_.shutdown_send, ignored);
  linger_end_ = Clock::now() + linger_time;
  set_deadline(linger_silence);
  receive();
}

// An exception costs this connection only.
void ClientSocket::attempt(const std::function<void()>& step) {
  const std::lock_guard lock(steps_);
  const auto failure = catch_exception(step);
  if (!failure) return;
  log_error(log_target, "Closed a connection after an exception", {{"error", *failure}});
  close();
}

Result<> ClientSocket::run_on_pool(const char* name, std::move_only_function<void()> work) {
  return core_.handlers.start(
      name, [core = core_.shared_from_this(), self = shared_from_this(), work = std::move(work)]() mutable {
        work();
        // Let go in this order because the destructor of ClientSocket still uses core_, which is a
        // reference: the captured core must outlast self.
        work = nullptr;
        self = nullptr;  // dies before what it lives in
      });
}

void ClientSocket::run_on_thread(std::move_only_function<void()> step) {
  asio::post(thread_.context(), [self = shared_from_this(), step = std::move(step)]() mutable {
    self->attempt([&] { step(); });
  });
}

void ClientSocket::set_deadline(Clock::duration time) {
  deadline_ = Clock::now() + time;
  thread_.watch(deadline_);
}

ClientSocket::Clock::time_point ClientSocket::check_deadline(Clock::time_point now) {
  const std::lock_guard step(steps_);
  if (now < deadline_) return deadline_;
  if (state_ == State::open)
    deadline_over();
  else
    close();
  // No longer the one that was checked if the step has set another, and the maximum after close.
  return deadline_;
}

void ClientSocket::receive() {
  // One read at a time, because each lands in the same buffer.
  if (receiving_ || input_ended_ || state_ == State::closed) return;
  // Without room the client is left waiting until send_on calls here again. A lingering connection
  // reads on, as it drops the bytes.
  if (state_ == State::open && !has_room()) return;
  receiving_ = true;
  socket_.async_read_some(asio::buffer(landing_),
                          [self = shared_from_this()](const Error& error, size_t size) {
                            self->attempt([&] { self->arrived(error, size); });
                          });
}

void ClientSocket::arrived(const Error& error, size_t size) {
  receiving_ = false;
  if (state_ == State::closed) return;
  if (error) {
    // An orderly end comes here too, since Asio reports it as the error eof.
    input_ended_ = true;
    return state_ == State::open ? input_over() : close();
  }
  // Each piece allows another 5 s of silence, but not beyond 30 s in all: one that comes after 28
  // s leaves 2 s.
  if (state_ == State::lingering)
    set_deadline(std::min<Clock::duration>(linger_silence, linger_end_ - Clock::now()));
  else
    received({landing_.data(), size});
  receive();
}

void ClientSocket::send() {
  // One allowance for the whole call, passed on by reference, so that many small outputs share it
  // as one large output would.
  size_t turn = turn_size;
  while (state_ == State::open && send_rest(turn) && next_output()) {
  }
}

// False when it can't go on now.
bool ClientSocket::send_rest(size_t& turn) {
  using Outcome = Outgoing::Outcome;
  const Outcome outcome = outgoing_.send(socket_, turn);
  if (outcome == Outcome::sent) return true;
  if (outcome == Outcome::file_shrank || outcome == Outcome::client_gone) {
    outcome == Outcome::file_shrank ? file_shrank() : close();
    return false;
  }
  sending_ = true;
  // Keeps the connection alive until it runs. An error of the wait needs no look: send does
  // nothing once the connection is closed, and otherwise tries the socket again.
  const auto go_on = [self = shared_from_this()] { self->attempt([&] { self->send_on(); }); };
  if (outcome == Outcome::turn_over)
    asio::post(thread_.context(), go_on);  // after other connections
  else
    socket_.async_wait(socket_.wait_write, [go_on](const Error&) { go_on(); });
  return false;
}

void ClientSocket::send_on() {
  sending_ = false;
  send();
  receive();  // there may be room again
}

}  // namespace corvid::http
