// One client's connection: reads its requests, has them answered one after another, sends the answers.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/log.h"
#include "http/io_thread.h"
#include "http/outgoing.h"
#include "http/stream_buffer.h"
#include "http/websocket.h"
#include "http/wire.h"

namespace corvid::http {

/// Lives on its I/O thread; only the handler runs elsewhere, and whoever has brief messages for a WebSocket
/// sends them. One read is always under way, so that a client that goes is noticed while its request is being
/// answered.
class Connection : public std::enable_shared_from_this<Connection>, private WebSocketHandler::Socket {
 public:
  using Clock = IoThread::Clock;

  Connection(ServerCore& core, IoThread& thread, boost::asio::ip::tcp::socket socket);
  ~Connection() override;

  void start();
  void close_if_idle();
  /// Closes unless an answer is under way, which is told to hurry.
  void stop();
  void close();
  /// Acts when the deadline is over. Returns the next one.
  Clock::time_point check_deadline(Clock::time_point now);

 private:
  enum class State : uint8_t {
    reading,
    answering,
    lingering,  // the answer is out, and what the client still sends is dropped
    closed,
  };
  using Error = boost::system::error_code;

  void receive();
  void received(const Error& error, size_t size);
  void input_over();
  void read_requests();
  bool read_request();
  void judge_head();
  void refuse(int status, std::string text);

  void begin_answer();
  void handle();
  Response call_handler();
  void answer(Response response);
  HeadOptions prepare_body();
  void start_stream();
  void start_websocket();
  void leave_websocket();
  Result<> run_on_pool(const char* name, std::move_only_function<void()> work);
  void finish_answer();
  void linger();

  // For the handler of a WebSocket, from any thread.
  void wake() override;
  Result<> start(const char* name, std::move_only_function<void()> work) override;

  bool send_at_once();
  void woken();
  void send();
  void send_on();
  bool send_rest(size_t& turn);
  bool next_output();
  bool next_of_websocket();
  void take_messages();
  void send_ping();
  void send_keep_alive();

  void attempt(const std::function<void()>& step);
  void set_deadline(Clock::duration time);
  void log_request() const;
  void log_answer(LogLevel level, std::string_view stage) const;

  std::recursive_mutex steps_;  // held in each step, so that others can send between two
  ServerCore& core_;
  IoThread& thread_;
  boost::asio::ip::tcp::socket socket_;
  State state_ = State::reading;
  Clock::time_point deadline_ = Clock::time_point::max();

  // Input
  std::array<char, 16 << 10> landing_;  // of the read under way
  std::string input_;
  size_t used_ = 0;  // of the input
  bool receiving_ = false;
  bool input_ended_ = false;
  bool reading_requests_ = false;
  bool in_request_ = false;  // its head has a deadline
  Clock::time_point linger_end_;

  // The request and its answer
  Request request_;
  const CancelToken gone_;  // the request's, safe from a handler that moves its own
  RequestReader reader_;
  Response response_;
  Clock::time_point answer_start_;
  bool keep_alive_ = true;
  std::shared_ptr<StreamBuffer> stream_;
  std::optional<WebSocket> websocket_;
  bool websocket_ends_ = false;

  // Output
  std::string output_;
  std::shared_ptr<const std::string> shared_output_;  // a WebSocket's long message
  Outgoing outgoing_;
  bool sending_ = false;  // waits until the socket takes more
};

}  // namespace corvid::http
