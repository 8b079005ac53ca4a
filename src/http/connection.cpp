#include "http/connection.h"

#include "http/http2_connection.h"
#include "os/socket.h"

namespace corvid::http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

// To take the last messages of a WebSocket.
constexpr auto farewell_time = 5s;

// What a client may send ahead of its turn, and the longest line between two chunks.
constexpr size_t input_limit = 64 << 10;
// What other threads send themselves. More than that costs them more than waking ours.
constexpr size_t brief_output = 4 << 10;
// What of a WebSocket's messages may wait in the system. Its handler knows which of them are old news by
// then.
constexpr int unsent_messages = 64 << 10;

}  // namespace

Connection::Connection(ServerCore& core, IoThread& thread, asio::ip::tcp::socket socket)
    : ClientSocket(core, thread, std::move(socket)),
      exchange_(*this),
      reader_(exchange_.request, core.options.body_limit) {}

void Connection::close_if_idle() {
  if (is_reading() && !reader_.started()) close();
}

void Connection::stop() {
  if (is_open() && answering_ && !websocket_)
    exchange_.gone.cancel();
  else
    close();
}

void Connection::closed() {
  leave_websocket();
  exchange_.abandon();
}

void Connection::deadline_over() {
  if (answering_ && !websocket_)
    send_keep_alive();
  else if (answering_ && !websocket_ends_ && websocket_->ping())
    send_ping();
  else
    close();
}

// Reading

bool Connection::has_room() const {
  return !answering_ || (websocket_ ? !websocket_->full() : input_.size() < input_limit);
}

void Connection::received(std::string_view bytes) {
  if (websocket_) {
    websocket_->put(bytes);
    if (!sending_) send();
    return;
  }
  input_ += bytes;
  if (is_new_ && changes_version()) return;
  is_new_ = false;
  read_requests();
}

// True while the client may speak HTTP/2, and when another connection has taken over because it does.
bool Connection::changes_version() {
  const std::string_view begin = std::string_view(input_).substr(0, Http2Connection::preface.size());
  if (!Http2Connection::preface.starts_with(begin)) return false;
  if (begin.size() == Http2Connection::preface.size()) {
    std::make_shared<Http2Connection>(core_, thread_, std::move(socket_))->serve(input_);
    close();
  }
  return true;
}

void Connection::input_over() {
  // A client that has closed only its sending half still gets an answer that doesn't take long.
  if (answering_ && !exchange_.buffer && !websocket_) return exchange_.gone.cancel();
  close();
}

void Connection::read_requests() {
  if (reading_requests_) return;  // the loop below goes on by itself
  reading_requests_ = true;
  while (is_reading() && read_request()) {
  }
  reading_requests_ = false;
  input_.erase(0, std::exchange(used_, 0));
  if (!is_reading() || !reader_.started()) return;
  if (reader_.head_complete())
    set_deadline(core_.options.patience.body);
  else if (!std::exchange(in_request_, true))
    set_deadline(core_.options.patience.head);
}

// Takes the next step. False when it needs more input for it.
bool Connection::read_request() {
  using Event = RequestReader::Event;
  std::string_view rest = std::string_view(input_).substr(used_);
  const Event event = reader_.read(rest);
  used_ = input_.size() - rest.size();
  switch (event) {
    case Event::need_more:
      if (rest.size() <= input_limit) return false;
      [[fallthrough]];
    case Event::malformed:
    case Event::head_too_large:
    case Event::body_too_large:
      begin_answer();
      answer(refusal_of(event));
      return true;
    case Event::head:
      judge_head();
      return true;
    case Event::done:
      begin_answer();
      exchange_.handle([this](Response response) { answer(std::move(response)); });
      return true;
  }
  return false;
}

void Connection::judge_head() {
  if (auto refusal = exchange_.admit(reader_.http_1_0() ? "HTTP/1.0" : "HTTP/1.1")) {
    begin_answer();
    return answer(*std::move(refusal));
  }
  const bool waits = reader_.expects_continue() && !reader_.body_complete() && used_ == input_.size();
  if (!waits || reader_.body_too_large()) return;
  // Nothing else is being sent, so this fits into the socket unless the client reads nothing at all.
  static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
  Error error;
  if (socket_.write_some(asio::buffer(go_on), error) != go_on.size()) close();
}

// Answering

void Connection::begin_answer() {
  answering_ = true;
  deadline_ = Clock::time_point::max();  // handlers and slow readers take the time they need
}

void Connection::answer(Response response) {
  if (!is_open()) return;
  exchange_.accept(std::move(response));
  if (std::holds_alternative<WebSocketBody>(exchange_.response.body)) return start_websocket();
  keep_alive_ = reader_.body_complete() && reader_.keep_alive() && !input_ended_ && !core_.draining;
  HeadOptions options = exchange_.lay_out_body(outgoing_);
  const bool streams = options.framing == Framing::chunks;
  options.http_1_0 = reader_.http_1_0();
  if (streams && options.http_1_0) {
    options.framing = Framing::until_close;
    keep_alive_ = false;
  }
  put_head(options);
  if (streams && exchange_.request.method != "HEAD")
    exchange_.start_stream(/*chunked=*/!options.http_1_0, [this] { wake(); });
  send();
}

void Connection::put_head(HeadOptions options) {
  options.keep_alive = keep_alive_;
  options.date = thread_.date();
  output_.clear();
  append_head(output_, exchange_.response, options);
  outgoing_.head = output_;
}

void Connection::start_websocket() {
  keep_alive_ = false;
  Response& response = exchange_.response;
  auto body = std::move(std::get<WebSocketBody>(response.body));
  response.headers.set("Upgrade", "websocket");
  response.headers.set("Sec-WebSocket-Accept",
                       accept_key(exchange_.request.headers.get("Sec-WebSocket-Key")));
  put_head({});
  limit_unsent(socket_.native_handle(), unsent_messages);
  websocket_.emplace(std::move(body.handler), body.message_limit);
  websocket_ends_ = false;
  set_deadline(core_.options.patience.ping);
  websocket_->handler().opened(*this);
  websocket_->put(std::string_view(input_).substr(std::exchange(used_, input_.size())));
  send();
}

void Connection::leave_websocket() {
  if (!websocket_) return;
  websocket_->handler().closed();
  websocket_.reset();
}

void Connection::finish_answer() {
  exchange_.finish();
  const bool was_websocket = websocket_.has_value();
  leave_websocket();
  if (!reader_.body_complete() || was_websocket) {
    input_.clear();
    used_ = 0;
    return linger();
  }
  if (!keep_alive_ || input_ended_ || core_.draining) return close();
  reader_.reset();
  exchange_.request.gone = exchange_.gone;
  in_request_ = false;
  answering_ = false;
  set_deadline(core_.options.patience.idle);
  if (reading_requests_) return;
  read_requests();
  receive();
}

// Sending

void Connection::wake() {
  if (!send_at_once()) run_on_thread([this] { woken(); });
}

// The echo of a key shouldn't wait for another thread to wake up. False when ours has something to do.
bool Connection::send_at_once() {
  if (thread_.context().get_executor().running_in_this_thread()) return false;
  const std::unique_lock step(steps_, std::try_to_lock);
  if (!step || !websocket_ || sending_ || !receiving_ || !websocket_->input_done()) return false;
  if (outgoing_.has_bytes()) return false;
  take_messages();
  if (outgoing_.head.size() > brief_output || !outgoing_.body.empty()) return false;
  size_t turn = brief_output;
  return outgoing_.send(socket_, turn) == Outgoing::Outcome::sent && !websocket_->handler().ending();
}

Result<> Connection::start(const char* name, std::move_only_function<void()> work) {
  return run_on_pool(name, std::move(work));
}

// There is something to send, or room for what the client sends.
void Connection::woken() {
  if (!is_open() || (!exchange_.buffer && !websocket_)) return;
  if (websocket_) websocket_->read_on();
  if (websocket_ && !websocket_ends_ && websocket_->handler().ending()) {
    websocket_ends_ = true;
    set_deadline(farewell_time);
  }
  receive();
  if (!sending_) send();
}

void Connection::file_shrank() {
  exchange_.tell_shorter_file();
  close();
}

bool Connection::next_output() {
  if (websocket_) return next_of_websocket();
  if (!exchange_.buffer) {
    finish_answer();
    return false;
  }
  const StreamBuffer::State state =
      exchange_.buffer->state();  // asked first, or the last bytes could be missed
  if (exchange_.buffer->take(output_)) {
    outgoing_.head = output_;
    return true;
  }
  if (state == StreamBuffer::State::open) {
    const auto* stream = std::get_if<StreamBody>(&exchange_.response.body);
    if (stream && stream->keep_alive) set_deadline(core_.options.patience.stream);
    return false;
  }
  if (state == StreamBuffer::State::cut_short) {
    close();
    return false;
  }
  finish_answer();
  return false;
}

void Connection::take_messages() {
  auto [bytes, data] = websocket_->take();
  output_ = std::move(bytes);
  shared_output_ = std::move(data);
  outgoing_.head = output_;
  if (shared_output_) outgoing_.body = *shared_output_;
}

bool Connection::next_of_websocket() {
  take_messages();
  if (!output_.empty()) return true;
  if (websocket_->over()) finish_answer();
  return false;
}

void Connection::send_ping() {
  set_deadline(core_.options.patience.ping);
  if (!sending_) send();
}

void Connection::send_keep_alive() {
  set_deadline(core_.options.patience.stream);
  if (sending_) return;  // the client is slow, not idle
  outgoing_.head = reader_.http_1_0() ? ":\n\n" : "3\r\n:\n\n\r\n";
  send();
}

}  // namespace corvid::http
