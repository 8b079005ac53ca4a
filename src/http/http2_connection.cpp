#include "http/http2_connection.h"

#include <nghttp2/nghttp2.h>

#include "base/text.h"
#include "http/exchange.h"

namespace corvid::http {
namespace {

using Event = RequestReader::Event;

constexpr size_t most_requests = 100;
// What all requests together may hold beside bodies. To repeat a field costs a client one byte.
constexpr size_t most_held = 512 << 10;
// While all connections together hold much, each gets that much less.
constexpr size_t much_held = 128 << 20, little_held = 16 << 10;
// What a client may send of a body before it hears that there is room for more.
constexpr int32_t window_size = 1 << 20;
// Of an answer. The longest tells again, percent-encoded, what was asked for.
constexpr size_t most_head_size = 1 << 20;
// Laid out at a stretch.
constexpr size_t output_size = 64 << 10;
// Frames that may wait for a client that sends and doesn't read.
constexpr size_t most_waiting_frames = 1000;
// A page that is left cancels all of its requests; going on like that costs us more than the client.
constexpr uint64_t resets_per_second = 33;
// To take a refusal while the request's body is still being sent.
constexpr auto refusal_time = std::chrono::seconds(1);

// What a request waits for.
enum class Stage : uint8_t { head, body, turn, handler, answer, end };

nghttp2_nv make_field(std::string_view name, std::string_view value) {
  const auto bytes = [](std::string_view text) {
    return reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
  };
  return {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
}

std::string_view view(const uint8_t* bytes, size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

struct Http2Connection::Stream : Exchange {
  Stream(Http2Connection& connection, int32_t id) : Exchange(connection), id(id) {}

  /// Whether a thread of the pool works on it.
  bool is_used() const {
    return stage == Stage::handler || (buffer && buffer->state() == StreamBuffer::State::open);
  }

  const int32_t id;
  Stage stage = Stage::head;
  bool client_gone = false;
  Clock::time_point deadline = Clock::time_point::max();

  // The request
  std::string host, cookies;
  size_t head_size = 0;
  size_t held = 0;       // of what all requests may hold together
  size_t held_back = 0;  // of the body: the client hasn't heard yet that there is room again

  // The answer
  std::string written;  // by the handler
  Outgoing left;
};

// nghttp2 is written in C: no exception may pass through it.
struct Http2Connection::Callbacks {
  template <class Step>
  static int attempt(void* connection, Step&& step) {
    auto& self = *static_cast<Http2Connection*>(connection);
    try {
      return step(self);
    } catch (...) {
      self.escaped_ = std::current_exception();
      return NGHTTP2_ERR_CALLBACK_FAILURE;
    }
  }

  /// The same for a stream, unless it is over.
  template <class Step>
  static int attempt(nghttp2_session* session, int32_t id, void* connection, Step&& step) {
    auto* stream = static_cast<Stream*>(nghttp2_session_get_stream_user_data(session, id));
    if (!stream) return 0;
    return attempt(connection, [&](auto& self) {
      step(self, *stream);
      return self.is_open() ? 0 : NGHTTP2_ERR_CALLBACK_FAILURE;  // what else has arrived isn't read
    });
  }

  static int on_begin_headers(nghttp2_session*, const nghttp2_frame* frame, void* connection) {
    if (frame->headers.cat != NGHTTP2_HCAT_REQUEST) return 0;
    return attempt(connection, [&](auto& self) { return self.begin_request(frame->hd.stream_id); });
  }

  static int on_header(nghttp2_session* session, const nghttp2_frame* frame, const uint8_t* name,
                       size_t name_size, const uint8_t* value, size_t value_size, uint8_t /*flags*/,
                       void* connection) {
    return attempt(session, frame->hd.stream_id, connection, [&](auto& self, auto& stream) {
      self.take_field(stream, view(name, name_size), view(value, value_size));
    });
  }

  static int on_data(nghttp2_session* session, uint8_t /*flags*/, int32_t id, const uint8_t* data,
                     size_t size, void* connection) {
    nghttp2_session_consume_connection(session, size);
    return attempt(session, id, connection,
                   [&](auto& self, auto& stream) { self.take_body(stream, view(data, size)); });
  }

  static int on_received(nghttp2_session* session, const nghttp2_frame* frame, void* connection) {
    if (frame->hd.type != NGHTTP2_HEADERS && frame->hd.type != NGHTTP2_DATA) return 0;
    return attempt(session, frame->hd.stream_id, connection, [&](auto& self, auto& stream) {
      const bool is_whole = frame->hd.flags & NGHTTP2_FLAG_END_STREAM;
      if (stream.stage == Stage::head) self.judge_head(stream, is_whole);
      if (stream.stage == Stage::body && is_whole) self.handle(stream);
    });
  }

  static int on_sent(nghttp2_session* session, const nghttp2_frame* frame, void* connection) {
    if (frame->hd.type != NGHTTP2_HEADERS && frame->hd.type != NGHTTP2_DATA) return 0;
    if (!(frame->hd.flags & NGHTTP2_FLAG_END_STREAM)) return 0;
    return attempt(session, frame->hd.stream_id, connection,
                   [&](auto& self, auto& stream) { self.finish_answer(stream); });
  }

  static int on_close(nghttp2_session* session, int32_t id, uint32_t /*error*/, void* connection) {
    return attempt(session, id, connection, [&](auto& self, auto& stream) { self.abandon(stream); });
  }

  static ssize_t read(nghttp2_session* session, int32_t id, uint8_t* buffer, size_t size, uint32_t* flags,
                      nghttp2_data_source* /*source*/, void* connection) {
    ptrdiff_t result = 0;
    bool is_last = false;
    const int failure = attempt(session, id, connection, [&](auto& self, auto& stream) {
      result = self.read_answer(stream, {reinterpret_cast<char*>(buffer), size}, is_last);
    });
    if (is_last) *flags |= NGHTTP2_DATA_FLAG_EOF;
    return failure ? failure : result;
  }

  static nghttp2_session* make_session(Http2Connection* connection);
};

nghttp2_session* Http2Connection::Callbacks::make_session(Http2Connection* connection) {
  nghttp2_session_callbacks* callbacks = nullptr;
  nghttp2_option* option = nullptr;
  nghttp2_session* session = nullptr;
  if (nghttp2_session_callbacks_new(&callbacks) != 0 || nghttp2_option_new(&option) != 0)
    throw std::bad_alloc();
  nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks, on_begin_headers);
  nghttp2_session_callbacks_set_on_header_callback(callbacks, on_header);
  nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, on_data);
  nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, on_received);
  nghttp2_session_callbacks_set_on_frame_send_callback(callbacks, on_sent);
  nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, on_close);
  nghttp2_option_set_no_auto_window_update(option, 1);
  nghttp2_option_set_no_closed_streams(option, 1);
  nghttp2_option_set_max_send_header_block_length(option, most_head_size);
  nghttp2_option_set_stream_reset_rate_limit(option, most_requests, resets_per_second);
  const int failure = nghttp2_session_server_new2(&session, callbacks, connection, option);
  nghttp2_session_callbacks_del(callbacks);
  nghttp2_option_del(option);
  if (failure) throw std::bad_alloc();
  return session;
}

Http2Connection::Http2Connection(ServerCore& core, IoThread& thread, boost::asio::ip::tcp::socket socket)
    : ClientSocket(core, thread, std::move(socket)),
      session_(Callbacks::make_session(this), nghttp2_session_del) {
  const nghttp2_settings_entry settings[] = {
      {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, most_requests},
      {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, window_size},
  };
  nghttp2_submit_settings(session_.get(), NGHTTP2_FLAG_NONE, settings, std::size(settings));
  nghttp2_session_set_local_window_size(session_.get(), NGHTTP2_FLAG_NONE, 0, window_size);
}

Http2Connection::~Http2Connection() {
  core_.held -= held_;
}

void Http2Connection::serve(std::string_view bytes) {
  ClientSocket::serve();
  if (is_open()) attempt([&] { received(bytes); });
}

void Http2Connection::close_if_idle() {
  if (!is_open()) return;
  const int32_t last = nghttp2_session_get_last_proc_stream_id(session_.get());
  nghttp2_submit_goaway(session_.get(), NGHTTP2_FLAG_NONE, last, NGHTTP2_NO_ERROR, nullptr, 0);
  flush();
  if (streams_.empty() && !sending_) close();
}

void Http2Connection::stop() {
  if (!is_open()) return close();
  for (const auto& [id, stream] : streams_) stream->gone.cancel();
  close_if_idle();
}

void Http2Connection::closed() {
  for (const auto& [id, stream] : streams_) stream->abandon();
}

// Reading

void Http2Connection::received(std::string_view bytes) {
  reading_ = true;
  const ssize_t result =
      nghttp2_session_mem_recv(session_.get(), reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  reading_ = false;
  check(result);
  flush();
}

void Http2Connection::check(ptrdiff_t result) {
  if (escaped_) std::rethrow_exception(std::exchange(escaped_, nullptr));
  if (result < 0) close();
}

bool Http2Connection::has_room() const {
  return !sending_ || nghttp2_session_get_outbound_queue_size(session_.get()) < most_waiting_frames;
}

void Http2Connection::input_over() {
  close();
}

int Http2Connection::begin_request(int32_t id) {
  // Those count as well that the client has cancelled, while their handlers still run.
  if (streams_.size() >= most_requests || held_ >= (core_.held < much_held ? most_held : little_held)) {
    nghttp2_submit_rst_stream(session_.get(), NGHTTP2_FLAG_NONE, id, NGHTTP2_REFUSED_STREAM);
    return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  }
  Stream& stream = *(streams_[id] = std::make_unique<Stream>(*this, id));
  nghttp2_session_set_stream_user_data(session_.get(), id, &stream);
  set_deadline(stream, options().patience.head);
  return 0;
}

void Http2Connection::hold(Stream& stream, size_t size) {
  stream.held += size;
  held_ += size;
  core_.held += size;
}

// Whoever may send only little can't do so many times at once, nor keep many threads busy.
bool Http2Connection::is_limited(const Stream& stream) const {
  return stream.request.body_limit < options().body_limit;
}

void Http2Connection::take_field(Stream& stream, std::string_view name, std::string_view value) {
  Request& request = stream.request;
  stream.head_size += name.size() + value.size();
  if (stream.head_size > most_held) return close();  // reading on would take longer than sending it
  if (stream.stage != Stage::head) return;  // fields after a body say nothing that handlers may trust
  hold(stream, name.size() + value.size() + sizeof(Headers::Item));
  if (stream.head_size > head_limit || request.headers.size() >= field_limit) {
    stream.head_size = std::max(stream.head_size, head_limit + 1);
  } else if (name == ":method") {
    request.method = value;
  } else if (name == ":path") {
    set_target(request, value);
  } else if (name == ":authority") {
    stream.host = value;
  } else if (name == "cookie") {  // clients may send each in a field of its own
    stream.cookies.append(stream.cookies.empty() ? "" : "; ").append(value);
  } else if (!name.starts_with(':')) {
    request.headers.add(std::string(name), std::string(value));
  }
}

void Http2Connection::judge_head(Stream& stream, bool is_whole) {
  stream.stage = Stage::body;
  Request& request = stream.request;
  if (!stream.cookies.empty()) request.headers.add("cookie", std::move(stream.cookies));
  // Who judges the host must see the one that others have gone by.
  if (!stream.host.empty()) request.headers.set("host", std::move(stream.host));
  if (stream.head_size > head_limit) return answer(stream, refusal_of(Event::head_too_large));
  if (!request.path.starts_with('/') && request.path != "*")
    return answer(stream, refusal_of(Event::malformed));
  request.body_limit = options().body_limit;
  if (auto refusal = stream.admit("HTTP/2")) return answer(stream, *std::move(refusal));
  if (is_whole) return;
  const uint64_t length = parse_unsigned(request.headers.get("content-length")).value_or(0);
  if (length > request.body_limit) return answer(stream, refusal_of(Event::body_too_large));
  // Only address space, until the bytes are there; but small pieces of it come with memory.
  if (length > window_size) request.body.reserve(length);
  set_deadline(stream, options().patience.body);
  if (!equals_ignoring_ascii_case(request.headers.get("expect"), "100-continue")) return;
  const nghttp2_nv go_on = make_field(":status", "100");
  nghttp2_submit_headers(session_.get(), NGHTTP2_FLAG_NONE, stream.id, nullptr, &go_on, 1, nullptr);
}

void Http2Connection::take_body(Stream& stream, std::string_view bytes) {
  if (stream.stage != Stage::body) return;  // it was refused
  Request& request = stream.request;
  if (is_limited(stream)) hold(stream, bytes.size());
  if (bytes.size() > request.body_limit - request.body.size() || (is_limited(stream) && held_ > most_held))
    return answer(stream, refusal_of(Event::body_too_large));
  request.body += bytes;
  stream.held_back += bytes.size();
  stream.deadline = Clock::time_point::max();
  make_room();
}

// The bodies of all requests together may be as long as one may be. Beyond that, only the longest grows.
void Http2Connection::make_room() {
  size_t total = 0;
  const Stream* longest = nullptr;
  for (const auto& [id, stream] : streams_) {
    total += stream->request.body.size();
    // Of several that grow at the same pace, one stays the longest.
    if (!longest || stream->request.body.size() > longest->request.body.size() + window_size)
      longest = stream.get();
  }
  for (const auto& [id, stream] : streams_) {
    if (stream->held_back == 0 || (total >= options().body_limit && stream.get() != longest)) continue;
    nghttp2_session_consume_stream(session_.get(), id, std::exchange(stream->held_back, 0));
    if (stream->stage == Stage::body) set_deadline(*stream, options().patience.body);
  }
}

void Http2Connection::handle(Stream& stream) {
  stream.deadline = Clock::time_point::max();  // handlers and slow readers take the time they need
  const bool takes_turn = is_limited(stream);
  stream.stage = takes_turn && taking_turns_ ? Stage::turn : Stage::handler;
  if (stream.stage == Stage::turn) return;
  taking_turns_ |= takes_turn;
  stream.handle([this, id = stream.id, takes_turn](Response response) {
    if (!is_open()) return;
    Stream& answered = *streams_.at(id);
    answered.stage = Stage::answer;
    if (answered.client_gone)
      forget(answered);
    else
      answer(answered, std::move(response));
    if (takes_turn) give_turn();
    flush();
  });
}

void Http2Connection::give_turn() {
  taking_turns_ = false;
  const auto next =
      std::ranges::find_if(streams_, [](const auto& entry) { return entry.second->stage == Stage::turn; });
  if (next != streams_.end()) handle(*next->second);
}

// Answering

void Http2Connection::answer(Stream& stream, Response response) {
  stream.stage = Stage::answer;
  stream.deadline = Clock::time_point::max();
  stream.accept(std::move(response));
  const HeadOptions options = stream.lay_out_body(stream.left);
  const std::string status = std::to_string(stream.response.status), length = std::to_string(options.length);
  std::vector<nghttp2_nv> fields{make_field(":status", status), make_field("date", thread_.date())};
  if (options.framing == Framing::length) fields.push_back(make_field("content-length", length));
  for (const auto& [name, value] : stream.response.headers) {
    if (!is_framing_field(name)) fields.push_back(make_field(name, value));
    hold(stream, 2 * (name.size() + value.size()));  // nghttp2 has a copy until the client takes it
  }

  const bool streams = options.framing == Framing::chunks && stream.request.method != "HEAD";
  const bool has_body = streams || stream.left.has_bytes() || stream.left.file.length > 0;
  const nghttp2_data_provider body{.source = {}, .read_callback = Callbacks::read};
  nghttp2_submit_response(session_.get(), stream.id, fields.data(), fields.size(),
                          has_body ? &body : nullptr);
  if (streams)
    stream.start_stream(/*chunked=*/false,
                        [this, id = stream.id] { run_on_thread([this, id] { woken(id); }); });
}

// Fills the buffer with what comes next. Returns its size, or why there is nothing.
ptrdiff_t Http2Connection::read_answer(Stream& stream, std::span<char> buffer, bool& is_last) {
  bool is_all = !stream.buffer;  // that was written
  if (stream.buffer && !stream.left.has_bytes()) {
    const auto state = stream.buffer->state();  // asked first, or the last bytes could be missed
    is_all = !stream.buffer->take(stream.written);
    if (is_all && state == StreamBuffer::State::cut_short) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    if (is_all && state == StreamBuffer::State::open) {
      if (std::get<StreamBody>(stream.response.body).keep_alive)
        set_deadline(stream, options().patience.stream);
      return NGHTTP2_ERR_DEFERRED;
    }
    stream.left.body = stream.written;
  }
  const auto size = stream.left.take(buffer);
  if (!size) {
    stream.tell_shorter_file();
    return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  }
  is_last = is_all && !stream.left.has_bytes() && stream.left.file.length == 0;
  return static_cast<ptrdiff_t>(*size);
}

// The handler has written something, or has ended.
void Http2Connection::woken(int32_t id) {
  const auto found = streams_.find(id);
  if (!is_open() || found == streams_.end()) return;
  if (found->second->client_gone)
    forget(*found->second);
  else
    nghttp2_session_resume_data(session_.get(), id);
  flush();
}

void Http2Connection::finish_answer(Stream& stream) {
  stream.finish();
  stream.stage = Stage::end;
  // Some clients would lose the answer if they were told at once to send no more.
  if (nghttp2_session_get_stream_remote_close(session_.get(), stream.id) == 0)
    set_deadline(stream, refusal_time);
}

// The stream is over, whether or not its answer is out.
void Http2Connection::abandon(Stream& stream) {
  stream.client_gone = true;
  stream.deadline = Clock::time_point::max();
  stream.abandon();
  forget(stream);
}

void Http2Connection::forget(Stream& stream) {
  if (stream.is_used()) return;
  const bool makes_room = !stream.request.body.empty();
  held_ -= stream.held;
  core_.held -= stream.held;
  streams_.erase(stream.id);
  if (makes_room) make_room();
  if (streams_.empty()) ClientSocket::set_deadline(options().patience.idle);
}

// Sending

void Http2Connection::flush() {
  if (!sending_ && !reading_) send();
}

bool Http2Connection::next_output() {
  output_.clear();
  while (output_.size() < output_size) {
    const uint8_t* bytes = nullptr;
    const ssize_t size = nghttp2_session_mem_send(session_.get(), &bytes);
    check(size);
    if (size <= 0) break;
    output_ += view(bytes, size);
  }
  outgoing_.head = output_;
  if (!output_.empty()) return true;
  const bool is_over =
      !nghttp2_session_want_read(session_.get()) && !nghttp2_session_want_write(session_.get());
  if (!is_open() || !is_over) return false;
  closed();  // a client that broke the rules may still have waited for answers
  linger();
  return false;
}

// Time

void Http2Connection::set_deadline(Stream& stream, Clock::duration time) {
  stream.deadline = Clock::now() + time;
  deadline_ = std::min(deadline_, stream.deadline);
  thread_.watch(deadline_);
}

void Http2Connection::deadline_over() {
  deadline_ = Clock::time_point::max();
  if (streams_.empty()) return close_if_idle();
  const Clock::time_point now = Clock::now();
  for (const auto& [id, stream] : streams_) {
    if (stream->deadline <= now) deadline_over(*stream);
    deadline_ = std::min(deadline_, stream->deadline);
  }
  flush();
}

void Http2Connection::deadline_over(Stream& stream) {
  if (stream.stage != Stage::answer) {
    stream.deadline = Clock::time_point::max();
    const uint32_t reason = stream.stage == Stage::end ? NGHTTP2_NO_ERROR : NGHTTP2_CANCEL;
    nghttp2_submit_rst_stream(session_.get(), NGHTTP2_FLAG_NONE, stream.id, reason);
    return;
  }
  stream.deadline = Clock::now() + options().patience.stream;
  if (stream.left.has_bytes()) return;  // the client is slow, not idle
  stream.left.body = ":\n\n";
  nghttp2_session_resume_data(session_.get(), stream.id);
}

}  // namespace corvid::http
