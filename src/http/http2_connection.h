// A client that speaks HTTP/2: its requests are answered side by side.
#pragma once

#include <exception>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "http/client_socket.h"
#include "http/message.h"

struct nghttp2_session;

namespace corvid::http {

/// Lives on its I/O thread; only the handlers run elsewhere. nghttp2 knows the frames and their rules, and
/// ends a connection whose client floods it.
class Http2Connection : public ClientSocket {
 public:
  /// What the client sends first.
  static constexpr std::string_view preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

  Http2Connection(ServerCore& core, IoThread& thread, boost::asio::ip::tcp::socket socket);
  ~Http2Connection() override;

  /// Begins with what another connection has received.
  void serve(std::string_view received);
  /// Lets answers under way finish, and takes no more requests.
  void close_if_idle() override;
  void stop() override;

 private:
  struct Stream;     // a request and its answer
  struct Callbacks;  // of nghttp2

  void received(std::string_view bytes) override;
  bool has_room() const override;
  void input_over() override;
  bool next_output() override;
  void deadline_over() override;
  void closed() override;

  int begin_request(int32_t id);
  void hold(Stream& stream, size_t size);
  bool is_limited(const Stream& stream) const;
  void take_field(Stream& stream, std::string_view name, std::string_view value);
  void judge_head(Stream& stream, bool is_whole);
  void take_body(Stream& stream, std::string_view bytes);
  void make_room();
  void handle(Stream& stream);
  void give_turn();

  void answer(Stream& stream, Response response);
  ptrdiff_t read_answer(Stream& stream, std::span<char> buffer, bool& is_last);
  void woken(int32_t id);
  void finish_answer(Stream& stream);
  void abandon(Stream& stream);
  void forget(Stream& stream);

  void flush();
  void check(ptrdiff_t result);
  void set_deadline(Stream& stream, Clock::duration time);
  void deadline_over(Stream& stream);

  const std::unique_ptr<nghttp2_session, void (*)(nghttp2_session*)> session_;
  std::map<int32_t, std::unique_ptr<Stream>> streams_;  // until nobody works on them any more
  size_t held_ = 0;                                     // beside bodies, by all of them
  bool taking_turns_ = false;                           // a handler runs for whoever may do little
  bool reading_ = false;                                // nghttp2 must not be asked to send meanwhile
  std::exception_ptr escaped_;                          // from a callback
  std::string output_;
};

}  // namespace corvid::http
