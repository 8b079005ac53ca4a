// A client's socket as its I/O thread serves it, whichever version of HTTP the client speaks.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "http/io_thread.h"
#include "http/outgoing.h"

namespace corvid::http {

inline constexpr std::string_view log_target = "http::server";

/// Calls what an exception may escape from. Returns the exception's text, or nothing without one.
template <class Function>
std::optional<std::string> catch_exception(Function&& function) {
  try {
    function();
    return std::nullopt;
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return "unknown exception";
  }
}

/// Lives on its I/O thread. One read is always under way, so that a client that goes is noticed while its
/// requests are being answered.
class ClientSocket : public std::enable_shared_from_this<ClientSocket> {
 public:
  using Clock = IoThread::Clock;

  ClientSocket(ServerCore& core, IoThread& thread, boost::asio::ip::tcp::socket socket);
  virtual ~ClientSocket();

  void serve();
  virtual void close_if_idle() = 0;
  /// Closes unless an answer is under way, which is told to hurry.
  virtual void stop() = 0;
  void close();
  /// Acts when the deadline is over. Returns the next one.
  Clock::time_point check_deadline(Clock::time_point now);

  const ServerOptions& options() const { return core_.options; }
  /// As `Request::sender` tells it.
  const std::string& sender() const { return sender_; }

  // From any thread. The socket lives until what they were given has run.

  Result<> run_on_pool(const char* name, std::move_only_function<void()> work);
  void run_on_thread(std::move_only_function<void()> step);

 protected:
  using Error = boost::system::error_code;

  virtual void received(std::string_view bytes) = 0;
  /// False while the client is held up.
  virtual bool has_room() const = 0;
  /// The client sends nothing more.
  virtual void input_over() = 0;
  /// All has been sent: lays out in `outgoing_` what comes next. False when there is nothing now.
  virtual bool next_output() = 0;
  /// The file being sent became shorter, so that the length in the answer's head was wrong.
  virtual void file_shrank() { close(); }
  virtual void deadline_over() = 0;
  virtual void closed() = 0;

  bool is_open() const { return state_ == State::open; }
  void attempt(const std::function<void()>& step);
  void set_deadline(Clock::duration time);
  void receive();
  /// Sends until nothing is left or the socket is full. Then it goes on by itself.
  void send();
  /// Closes once the client has taken what was sent. What it still sends is dropped.
  void linger();

  std::recursive_mutex steps_;  // held in each step, so that others can send between two
  ServerCore& core_;
  IoThread& thread_;
  boost::asio::ip::tcp::socket socket_;
  Clock::time_point deadline_ = Clock::time_point::max();
  bool receiving_ = false;
  bool input_ended_ = false;
  Outgoing outgoing_;
  bool sending_ = false;  // waits until the socket takes more

 private:
  enum class State : uint8_t { open, lingering, closed };

  void arrived(const Error& error, size_t size);
  bool send_rest(size_t& turn);
  void send_on();

  const std::string sender_;
  State state_ = State::open;
  Clock::time_point linger_end_;
  std::array<char, 16 << 10> landing_;  // of the read under way
};

}  // namespace corvid::http
