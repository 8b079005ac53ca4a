/*
 * Turns the bytes of a connection into requests, and responses into the text of their heads.
 * RequestReader::read() feeds a Beast parser, whose callbacks write straight into the caller's
 * Request, while the parser itself keeps how far it has come. Each request needs a fresh parser,
 * so reset() must run between two of them. The limit for bodies lives in the Request and is looked
 * up at each use, so whoever gets Event::head may still change it before reading on.
 */
#include "http/wire.h"

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/status.hpp>

#include "base/text.h"

namespace corvid::http {
namespace {

namespace beast = boost::beast;
using beast::error_code;

std::string_view view(beast::string_view text) {
  return {text.data(), text.size()};
}

class Parser : public beast::http::basic_parser<true> {
 public:
  // Without a limit here the parser accepts any Content-Length, and the limit is enforced by
  // read() for announced lengths and by on_body_impl() for bytes that arrive.
  explicit Parser(Request& request) : request_(request) {
    header_limit(head_limit);
    basic_parser::body_limit(boost::none);  // the head is judged before the size of the body
  }

  bool http_1_0 = false;
  bool expects_continue = false;

 private:
  void on_request_impl(beast::http::verb, beast::string_view method, beast::string_view target, int version,
                       error_code& error) override {
    // Clients of proxies send whole addresses, whose host then counts.
    if (beast::iequals(target.substr(0, 7), "http://")) {
      target.remove_prefix(7);
      const auto end = std::min(target.find_first_of("/?"), target.size());
      host_ = view(target.substr(0, end));
      target.remove_prefix(end);
      if (host_.empty() || host_.contains('@')) error = beast::http::error::bad_target;
    } else if (!target.starts_with('/') && target != "*") {
      error = beast::http::error::bad_target;
    }
    http_1_0 = version == 10;
    request_.method = view(method);
    set_target(request_, view(target));
    // Runs once for each parser, before any field, so the count of the head starts here.
    head_size_ = target.size();
  }

  void on_field_impl(beast::http::field field, beast::string_view name, beast::string_view value,
                     error_code& error) override {
    if (is_header_done()) return;  // fields after a chunked body say nothing that handlers may trust
    head_size_ += name.size() + value.size();
    // The parser's own limit counts anew with each packet.
    if (head_size_ > head_limit || request_.headers.size() == field_limit)
      error = beast::http::error::header_limit;
    if (field == beast::http::field::transfer_encoding && !beast::iequals(value, "chunked"))
      error = beast::http::error::bad_transfer_encoding;
    // Who judges the host must see the one that others have gone by.
    if (field == beast::http::field::host && std::exchange(has_host_, true))
      error = beast::http::error::bad_field;
    // A host from the target replaces the value of the Host field, so handlers find a single
    // answer. If no such field comes, on_header_impl() adds one.
    if (field == beast::http::field::host && !host_.empty()) value = host_;
    if (field == beast::http::field::expect)
      expects_continue = !http_1_0 && beast::iequals(value, "100-continue");
    request_.headers.add(std::string(name), std::string(value));
  }

  void on_response_impl(int, beast::string_view, int, error_code&) override {}
  void on_header_impl(error_code&) override {
    if (!host_.empty() && !has_host_) request_.headers.add("Host", host_);
  }

  // read() compares an announced length with the limit before it lets the parser go on to the
  // body, so this reserves no more than the limit allows. Chunked bodies come without a length and
  // grow as they arrive.
  void on_body_init_impl(const boost::optional<uint64_t>& length, error_code&) override {
    // Only address space: the system gives memory for what really arrives.
    if (length) request_.body.reserve(*length);
  }

  size_t on_body_impl(beast::string_view bytes, error_code& error) override {
    // Compares with the room that is left, since a sum of both sizes could overflow. With a limit
    // of 100 and 60 bytes stored, 41 more are refused. The limit must not be lowered below what is
    // already stored, or the subtraction wraps.
    if (bytes.size() > request_.body_limit - request_.body.size()) {
      error = beast::http::error::body_limit;
      return 0;
    }
    request_.body += view(bytes);
    return bytes.size();
  }

  void on_chunk_header_impl(uint64_t, beast::string_view, error_code&) override {}
  size_t on_chunk_body_impl(uint64_t, beast::string_view bytes, error_code& error) override {
    return on_body_impl(bytes, error);
  }
  void on_finish_impl(error_code&) override {}

  Request& request_;
  size_t head_size_ = 0;
  // A copy, because the fields may come in a later packet, when the bytes of the target are gone.
  std::string host_;  // from the target
  bool has_host_ = false;
};

RequestReader::Event event_of(error_code error) {
  using Event = RequestReader::Event;
  if (error == beast::http::error::header_limit) return Event::head_too_large;
  if (error == beast::http::error::body_limit) return Event::body_too_large;
  return Event::malformed;
}

}  // namespace

struct RequestReader::Impl {
  Request& request;
  const size_t body_limit;
  // Holds a reference and so can't be assigned; reset() builds a new one in place.
  std::optional<Parser> parser;
};

// The other methods use the parser without asking whether there is one, so reset() has to create
// it here. It also empties the caller's request.
RequestReader::RequestReader(Request& request, size_t body_limit)
    : impl_(new Impl{request, body_limit, std::nullopt}) {
  reset();
}
RequestReader::~RequestReader() = default;

void RequestReader::reset() {
  Request& request = impl_->request;
  request.method.clear();
  request.path.clear();
  request.query.clear();
  request.headers = {};
  std::string().swap(request.body);  // an assignment would keep its memory
  request.parameters.clear();
  // Undoes a change that was made for the previous request alone.
  request.body_limit = impl_->body_limit;
  impl_->parser.emplace(request);
}

// Event::head comes once for each request, from the call that completes the head; the caller then
// calls again for the body, even if there is none. After Event::done, further calls use nothing
// and say the same until reset().
RequestReader::Event RequestReader::read(std::string_view& input) {
  Parser& parser = *impl_->parser;
  const bool had_head = parser.is_header_done();
  if (had_head && body_too_large()) return Event::body_too_large;
  // Some clients end a body with a line break that doesn't belong to it.
  while (!parser.got_some() && skip_prefix(input, "\r\n")) {
  }
  // May be the first half of a line break whose rest is still to come. It stays in `input` for the
  // next call.
  if (!parser.got_some() && input == "\r") return Event::need_more;
  while (!parser.is_done() && !input.empty()) {
    // The parser aborts when the end of a chunked body, five bytes at least, comes in smaller pieces.
    if (parser.is_header_done() && parser.chunked() && input.size() < 5) break;
    error_code error;
    // The parser may take only part of what it is offered. The rest stays at the front of `input`,
    // and the caller has to offer it again together with newer bytes.
    input.remove_prefix(parser.put(boost::asio::const_buffer(input.data(), input.size()), error));
    if (!had_head && parser.is_header_done() && !error) return Event::head;
    if (error == beast::http::error::need_more) break;
    if (error) return event_of(error);
  }
  return parser.is_done() ? Event::done : Event::need_more;
}

bool RequestReader::started() const {
  return impl_->parser->got_some();
}
bool RequestReader::head_complete() const {
  return impl_->parser->is_header_done();
}
bool RequestReader::body_too_large() const {
  // A chunked body has no length and counts as 0 here, so its size shows only while it is read.
  return impl_->parser->content_length().value_or(0) > impl_->request.body_limit;
}
bool RequestReader::keep_alive() const {
  return impl_->parser->keep_alive();
}
bool RequestReader::http_1_0() const {
  return impl_->parser->http_1_0;
}
bool RequestReader::body_complete() const {
  return impl_->parser->is_done();
}
bool RequestReader::expects_continue() const {
  return impl_->parser->expects_continue;
}

Response refusal_of(RequestReader::Event fault) {
  using Event = RequestReader::Event;
  if (fault == Event::head_too_large) return text_response(431, "The request's header fields are too large");
  if (fault == Event::body_too_large)
    return text_response(413, "Failed to buffer the request body: length limit exceeded");
  return text_response(400, "The request is malformed");
}

std::string_view status_reason(int status) {
  const auto known = beast::http::int_to_status(status);
  return known == beast::http::status::unknown ? "<unknown status code>"
                                               : view(beast::http::obsolete_reason(known));
}

// Writes no length for Framing::no_body and Framing::until_close. The latter doesn't imply
// "Connection: close": the caller has to clear `keep_alive` as well. Status 101 takes precedence
// over both, and keeping a connection is spelled out only for HTTP/1.0, where closing is the
// default.
void append_head(std::string& text, const Response& response, const HeadOptions& options) {
  fmt::format_to(std::back_inserter(text), "HTTP/1.1 {} {}\r\n", response.status,
                 status_reason(response.status));
  for (const auto& [name, value] : response.headers) {
    if (!is_framing_field(name)) text.append(name).append(": ").append(value).append("\r\n");
  }
  text.append("Date: ").append(options.date).append("\r\n");
  if (options.framing == Framing::length)
    fmt::format_to(std::back_inserter(text), "Content-Length: {}\r\n", options.length);
  if (options.framing == Framing::chunks) text += "Transfer-Encoding: chunked\r\n";
  if (response.status == 101)
    text += "Connection: Upgrade\r\n";
  else if (!options.keep_alive)
    text += "Connection: close\r\n";
  else if (options.http_1_0)
    text += "Connection: keep-alive\r\n";
  text += "\r\n";
}

void set_target(Request& request, std::string_view target) {
  // Only the first "?" divides: "/a?b?c" gives the path "/a" and the query "b?c". Without one, the
  // query stays as it was, so the request must come with an empty one.
  const size_t question_mark = target.find('?');
  request.path = target.substr(0, question_mark);
  if (request.path.empty()) request.path = "/";
  if (question_mark != target.npos) request.query = target.substr(question_mark + 1);
}

bool is_framing_field(std::string_view name) {
  // append_head() writes these itself, and a response's own would stand there twice or contradict
  // them.
  static constexpr std::array<std::string_view, 4> names{"connection", "content-length", "date",
                                                         "transfer-encoding"};
  return std::ranges::any_of(names,
                             [&](std::string_view own) { return equals_ignoring_ascii_case(name, own); });
}

}  // namespace corvid::http
