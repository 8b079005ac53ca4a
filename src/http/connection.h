// A client that speaks HTTP/1.1: reads its requests, has them answered one after another, sends the answers.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/client_socket.h"
#include "http/exchange.h"
#include "http/websocket.h"
#include "http/wire.h"

namespace corvid::http {

/// Lives on its I/O thread; only the handler runs elsewhere, and whoever has brief messages for a WebSocket
/// sends them.
class Connection : public ClientSocket, private WebSocketHandler::Socket {
 public:
  Connection(ServerCore& core, IoThread& thread, boost::asio::ip::tcp::socket socket);

  void close_if_idle() override;
  void stop() override;

 private:
  void received(std::string_view bytes) override;
  bool has_room() const override;
  void input_over() override;
  bool next_output() override;
  void file_shrank() override;
  void deadline_over() override;
  void closed() override;

  bool is_reading() const { return is_open() && !answering_; }
  bool changes_version();
  void read_requests();
  bool read_request();
  void judge_head();

  void begin_answer();
  void answer(Response response);
  void put_head(HeadOptions options);
  void start_websocket();
  void leave_websocket();
  void finish_answer();

  // For the handler of a WebSocket, from any thread.
  void wake() override;
  Result<> start(const char* name, std::move_only_function<void()> work) override;

  bool send_at_once();
  void woken();
  bool next_of_websocket();
  void take_messages();
  void send_ping();
  void send_keep_alive();

  // Input
  std::string input_;
  size_t used_ = 0;     // of the input
  bool is_new_ = true;  // it may turn out to speak HTTP/2
  bool reading_requests_ = false;
  bool in_request_ = false;  // its head has a deadline

  // The request and its answer
  Exchange exchange_;
  RequestReader reader_;
  bool answering_ = false;
  bool keep_alive_ = true;
  std::optional<WebSocket> websocket_;
  bool websocket_ends_ = false;

  // Output
  std::string output_;
  std::shared_ptr<const std::string> shared_output_;  // a WebSocket's long message
};

}  // namespace corvid::http
