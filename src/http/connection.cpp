#include "http/connection.h"

#include <boost/asio/post.hpp>

#include "base/json.h"
#include "base/log.h"
#include "os/ip_address.h"

namespace corvid::http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr std::string_view log_target = "http::server";

// While what a client still sends is dropped.
constexpr auto linger_silence = 5s;
constexpr auto linger_time = 30s;

// What a client may send ahead of its turn, and the longest line between two chunks.
constexpr size_t input_limit = 64 << 10;
// Sent at a stretch before other connections of the thread have their turn.
constexpr size_t turn_size = 1 << 20;
// What other threads send themselves. More than that costs them more than waking ours.
constexpr size_t brief_output = 4 << 10;

Response error_answer(std::string_view cause) {
  std::string body = R"({"error":)";
  append_json_string(body, fmt::format("blocking task failed: {}", cause));
  return {500, {{"Content-Type", "application/json"}}, body += '}'};
}

std::string sender_of(const asio::ip::tcp::socket& socket) {
  boost::system::error_code ignored;
  return sender_part(socket.remote_endpoint(ignored).address().to_string());
}

int64_t milliseconds_since(Connection::Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Connection::Clock::now() - start).count();
}

// Calls what an exception may escape from. Returns the exception's text, or nothing without one.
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

}  // namespace

Connection::Connection(ServerCore& core, IoThread& thread, asio::ip::tcp::socket socket)
    : core_(core),
      thread_(thread),
      socket_(std::move(socket)),
      gone_(request_.gone),
      reader_(request_, core.options.body_limit) {
  request_.sender = sender_of(socket_);
  core_.open.add();
}

Connection::~Connection() {
  core_.open.remove();
}

void Connection::start() {
  thread_.add(this);
  if (core_.draining) return close();
  Error ignored;
  socket_.non_blocking(true, ignored);
  set_deadline(core_.options.patience.idle);
  receive();
}

void Connection::close_if_idle() {
  if (state_ == State::reading && !reader_.started()) close();
}

void Connection::stop() {
  if (state_ == State::answering && !websocket_)
    gone_.cancel();
  else
    close();
}

void Connection::close() {
  const std::lock_guard step(steps_);
  if (state_ == State::closed) return;
  state_ = State::closed;
  deadline_ = Clock::time_point::max();
  thread_.remove(this);
  Error ignored;
  socket_.close(ignored);
  if (stream_) stream_->end();
  leave_websocket();
  gone_.cancel();
}

// An exception costs this connection only.
void Connection::attempt(const std::function<void()>& step) {
  const std::lock_guard lock(steps_);
  const auto failure = catch_exception(step);
  if (!failure) return;
  log_error(log_target, "Closed a connection after an exception", {{"error", *failure}});
  close();
}

void Connection::set_deadline(Clock::duration time) {
  deadline_ = Clock::now() + time;
  thread_.watch(deadline_);
}

Connection::Clock::time_point Connection::check_deadline(Clock::time_point now) {
  const std::lock_guard step(steps_);
  if (now < deadline_) return deadline_;
  if (state_ == State::answering && !websocket_)
    send_keep_alive();
  else if (state_ == State::answering && !websocket_ends_ && websocket_->ping())
    send_ping();
  else
    close();
  return deadline_;
}

// Reading

void Connection::receive() {
  if (receiving_ || input_ended_ || state_ == State::closed) return;
  if (state_ == State::answering && (websocket_ ? websocket_->full() : input_.size() >= input_limit)) return;
  receiving_ = true;
  socket_.async_read_some(asio::buffer(landing_),
                          [self = shared_from_this()](const Error& error, size_t size) {
                            self->attempt([&] { self->received(error, size); });
                          });
}

void Connection::received(const Error& error, size_t size) {
  receiving_ = false;
  if (state_ == State::closed) return;
  if (error) return input_over();
  const std::string_view bytes(landing_.data(), size);
  if (state_ == State::lingering) {
    set_deadline(std::min<Clock::duration>(linger_silence, linger_end_ - Clock::now()));
  } else if (websocket_) {
    websocket_->put(bytes);
    if (!sending_) send();
  } else {
    input_ += bytes;
    read_requests();
  }
  receive();
}

void Connection::input_over() {
  input_ended_ = true;
  // A client that has closed only its sending half still gets an answer that doesn't take long.
  if (state_ == State::answering && !stream_ && !websocket_) return gone_.cancel();
  close();
}

void Connection::read_requests() {
  if (reading_requests_) return;  // the loop below goes on by itself
  reading_requests_ = true;
  while (state_ == State::reading && read_request()) {
  }
  reading_requests_ = false;
  input_.erase(0, std::exchange(used_, 0));
  if (state_ != State::reading || !reader_.started()) return;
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
      refuse(400, "The request is malformed");
      return true;
    case Event::head_too_large:
      refuse(431, "The request's header fields are too large");
      return true;
    case Event::body_too_large:
      refuse(413, "Failed to buffer the request body: length limit exceeded");
      return true;
    case Event::head:
      judge_head();
      return true;
    case Event::done:
      handle();
      return true;
  }
  return false;
}

void Connection::judge_head() {
  answer_start_ = Clock::now();
  log_request();
  if (core_.options.admit) {
    std::optional<Response> refusal;
    if (const auto failure = catch_exception([&] { refusal = core_.options.admit(request_); }))
      refusal = error_answer(*failure);
    if (refusal) {
      begin_answer();
      return answer(*std::move(refusal));
    }
  }
  const bool waits = reader_.expects_continue() && !reader_.body_complete() && used_ == input_.size();
  if (!waits || reader_.body_too_large()) return;
  // Nothing else is being sent, so this fits into the socket unless the client reads nothing at all.
  static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
  Error error;
  if (socket_.write_some(asio::buffer(go_on), error) != go_on.size()) close();
}

void Connection::refuse(int status, std::string text) {
  if (!reader_.head_complete()) answer_start_ = Clock::now();
  begin_answer();
  answer(text_response(status, std::move(text)));
}

// Answering

void Connection::begin_answer() {
  state_ = State::answering;
  deadline_ = Clock::time_point::max();  // handlers and slow readers take the time they need
}

void Connection::handle() {
  begin_answer();
  if (core_.options.immediate && core_.options.immediate(request_)) return answer(call_handler());
  const auto failure = catch_exception([&] {
    run_on_pool("http handler", [this] {
      asio::post(thread_.context(), [self = shared_from_this(), response = call_handler()]() mutable {
        self->attempt([&] { self->answer(std::move(response)); });
      });
    });
  });
  if (failure) answer(error_answer(*failure));  // the system has no thread left
}

Response Connection::call_handler() {
  Response response;
  const auto failure = catch_exception([&] { response = core_.options.handle(request_); });
  return failure ? error_answer(*failure) : std::move(response);
}

void Connection::run_on_pool(const char* name, std::move_only_function<void()> work) {
  core_.handlers.start(
      name, [core = core_.shared_from_this(), self = shared_from_this(), work = std::move(work)]() mutable {
        work();
        work = nullptr;
        self = nullptr;  // dies before what it lives in
      });
}

void Connection::answer(Response response) {
  if (state_ == State::closed) return;
  response_ = std::move(response);
  if (std::holds_alternative<WebSocketBody>(response_.body)) {
    if (auto refusal = refuse_upgrade(request_))
      response_ = *std::move(refusal);
    else
      return start_websocket();
  }
  keep_alive_ = reader_.body_complete() && reader_.keep_alive() && !input_ended_ && !core_.draining;
  const HeadOptions options = prepare_body();
  output_.clear();
  if (!append_head(output_, response_, options)) {
    log_error(log_target, "A response's header field held a line break", {{"path", request_.path}});
    return answer(error_answer("invalid header field"));
  }
  log_answer(response_.status >= 500 ? LogLevel::error : LogLevel::debug, "response");
  outgoing_.head = output_;
  if (options.framing >= Framing::chunks && request_.method != "HEAD") start_stream();
  send();
}

// Lays out what follows the head.
HeadOptions Connection::prepare_body() {
  HeadOptions options{.keep_alive = keep_alive_, .http_1_0 = reader_.http_1_0(), .date = thread_.date()};
  outgoing_.body = {};
  outgoing_.file = {};
  const auto& body = response_.body;
  if (response_.status == 204 || response_.status == 304) return options;
  options.framing = Framing::length;
  if (const auto* text = std::get_if<std::string>(&body)) outgoing_.body = *text;
  if (const auto* text = std::get_if<std::shared_ptr<const std::string>>(&body)) outgoing_.body = **text;
  if (const auto* bytes = std::get_if<StaticBody>(&body)) outgoing_.body = bytes->bytes;
  if (const auto* file = std::get_if<FileBody>(&body)) outgoing_.file = *file;
  options.length = outgoing_.body.size() + outgoing_.file.length;
  if (std::holds_alternative<StreamBody>(body)) {
    options.framing = options.http_1_0 ? Framing::until_close : Framing::chunks;
    if (options.http_1_0) options.keep_alive = keep_alive_ = false;
  }
  if (request_.method == "HEAD") {
    outgoing_.body = {};
    outgoing_.file = {};
  }
  return options;
}

// Gives the handler a thread on which it may write until it is done.
void Connection::start_stream() {
  auto write = std::move(std::get<StreamBody>(response_.body).write);
  stream_ = std::make_shared<StreamBuffer>(/*chunked=*/!reader_.http_1_0(), [this] { wake(); });
  attempt([&] {
    run_on_pool("http stream", [stream = stream_, write = std::move(write)]() mutable {
      const auto failure = catch_exception([&] { write(*stream); });
      write = nullptr;  // it may use the request, which goes with the end of the answer
      if (!failure) return stream->finish();
      log_error(log_target, "An answer ended by an exception", {{"error", *failure}});
      stream->abort();
    });
  });
}

void Connection::start_websocket() {
  keep_alive_ = false;
  auto body = std::move(std::get<WebSocketBody>(response_.body));
  response_.status = 101;
  response_.headers.set("Upgrade", "websocket");
  response_.headers.set("Sec-WebSocket-Accept", accept_key(request_.headers.get("Sec-WebSocket-Key")));
  output_.clear();
  append_head(output_, response_, {.date = thread_.date()});
  outgoing_.head = output_;
  log_answer(response_.status >= 500 ? LogLevel::error : LogLevel::debug, "response");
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
  log_answer(LogLevel::debug, "end of response");
  const bool was_websocket = websocket_.has_value();
  leave_websocket();
  std::exchange(response_, {});  // an assignment would keep a large body's memory
  stream_ = nullptr;
  if (!reader_.body_complete() || was_websocket) return linger();
  if (!keep_alive_ || input_ended_ || core_.draining) return close();
  reader_.reset();
  request_.gone = gone_;
  in_request_ = false;
  state_ = State::reading;
  set_deadline(core_.options.patience.idle);
  if (reading_requests_) return;
  read_requests();
  receive();
}

// Closing at once would make the system throw away the answer while the client is still sending.
void Connection::linger() {
  if (input_ended_) return close();
  state_ = State::lingering;
  Error ignored;
  socket_.shutdown(socket_.shutdown_send, ignored);
  linger_end_ = Clock::now() + linger_time;
  set_deadline(linger_silence);
  input_.clear();
  used_ = 0;
  receive();
}

// Sending

void Connection::wake() {
  if (!send_at_once())
    asio::post(thread_.context(), [self = shared_from_this()] { self->attempt([&] { self->woken(); }); });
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

void Connection::start(const char* name, std::move_only_function<void()> work) {
  run_on_pool(name, std::move(work));
}

// There is something to send, or room for what the client sends.
void Connection::woken() {
  if (state_ != State::answering || (!stream_ && !websocket_)) return;
  if (websocket_) websocket_->read_on();
  if (websocket_ && !websocket_ends_ && websocket_->handler().ending()) {
    websocket_ends_ = true;
    set_deadline(linger_silence);
  }
  receive();
  if (!sending_) send();
}

void Connection::send_on() {
  sending_ = false;
  send();
}

// Sends until nothing is left or the socket is full.
void Connection::send() {
  size_t turn = turn_size;
  while (state_ == State::answering && send_rest(turn) && next_output()) {
  }
}

// False when it can't go on now.
bool Connection::send_rest(size_t& turn) {
  using Outcome = Outgoing::Outcome;
  const Outcome outcome = outgoing_.send(socket_, turn);
  if (outcome == Outcome::sent) return true;
  if (outcome == Outcome::file_shrank)
    log_warn(log_target, "A file became shorter while it was sent", {{"path", request_.path}});
  if (outcome == Outcome::file_shrank || outcome == Outcome::client_gone) {
    close();
    return false;
  }
  sending_ = true;
  const auto go_on = [self = shared_from_this()] { self->attempt([&] { self->send_on(); }); };
  if (outcome == Outcome::turn_over)
    asio::post(thread_.context(), go_on);  // after other connections
  else
    socket_.async_wait(socket_.wait_write, [go_on](const Error&) { go_on(); });
  return false;
}

// When all has been sent: lays out what comes next. False when there is nothing now.
bool Connection::next_output() {
  if (websocket_) return next_of_websocket();
  if (!stream_) {
    finish_answer();
    return false;
  }
  const StreamBuffer::State state = stream_->state();  // asked first, or the last bytes could be missed
  if (stream_->take(output_)) {
    outgoing_.head = output_;
    return true;
  }
  if (state == StreamBuffer::State::open) {
    const auto* stream = std::get_if<StreamBody>(&response_.body);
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

// Records. Only the path is told: a query can hold a secret.

void Connection::log_request() const {
  if (!log_enabled(LogLevel::debug, log_target)) return;
  log_debug(log_target, "request",
            {{"method", request_.method},
             {"path", request_.path},
             {"version", reader_.http_1_0() ? "HTTP/1.0" : "HTTP/1.1"}});
}

void Connection::log_answer(LogLevel level, std::string_view stage) const {
  if (!log_enabled(level, log_target)) return;
  const std::string& reason = response_.reason;
  log(level, log_target, reason.empty() ? std::string(stage) : fmt::format("{}: {}", stage, reason),
      {{"method", request_.method},
       {"path", request_.path},
       {"status", response_.status},
       {"latency_ms", milliseconds_since(answer_start_)}});
}

}  // namespace corvid::http
