/*
 * Takes one request from its head to the end of its answer, whichever connection carries it. A
 * connection calls admit, handle, accept and lay_out_body in that order, then start_stream for a
 * body the handler writes, and at last finish or abandon. A request refused early goes straight to
 * accept. Exceptions from the admission check and the handler become 500 answers; once a stream
 * has begun, they can only cut it short.
 */
#include "http/exchange.h"

#include "base/json.h"
#include "base/log.h"
#include "http/websocket.h"

namespace corvid::http {
namespace {

using Clock = ClientSocket::Clock;

Response error_answer(std::string_view cause) {
  std::string body = R"({"error":)";
  append_json_string(body, fmt::format("blocking task failed: {}", cause));
  return {500, {{"Content-Type", "application/json"}}, body += '}'};
}

/// False for a character that would let a header field forge others.
bool is_safe(std::string_view text) {
  return std::ranges::none_of(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

}  // namespace

// `request` is declared before `gone`, so its token exists by the time it is read here.
Exchange::Exchange(ClientSocket& client) : gone(request.gone), client_(client) {
  request.sender = client.sender();
}

std::optional<Response> Exchange::admit(std::string_view version) {
  begin_ = Clock::now();
  // Only the path is told: a query can hold a secret.
  if (log_enabled(LogLevel::debug, log_target))
    log_debug(log_target, "request",
              {{"method", request.method}, {"path", request.path}, {"version", version}});
  std::optional<Response> refusal;
  const auto& admit = client_.options().admit;
  // A check that throws refuses the request instead of letting it pass.
  if (const auto failure = catch_exception([&] {
        if (admit) refusal = admit(request);
      }))
    return error_answer(*failure);
  return refusal;
}

void Exchange::handle(const std::function<void(Response)>& answer) {
  const auto& immediate = client_.options().immediate;
  // Here `answer` runs before this method returns, so the caller must have its own state set
  // beforehand.
  if (immediate && immediate(request)) return answer(call_handler());
  // The task uses this exchange, which must therefore live until call_handler returns, even if the
  // client has left.
  const auto handled = client_.run_on_pool("http handler", [this, answer] {
    client_.run_on_thread([answer, response = call_handler()]() mutable { answer(std::move(response)); });
  });
  if (!handled) answer(error_answer(handled.error().message));
}

Response Exchange::call_handler() {
  Response answer;
  const auto failure = catch_exception([&] { answer = client_.options().handle(request); });
  // Without the move, the conditional would copy the whole answer.
  return failure ? error_answer(*failure) : std::move(answer);
}

void Exchange::accept(Response answer) {
  if (std::holds_alternative<WebSocketBody>(answer.body)) {
    answer.status = 101;
    if (auto refusal = refuse_upgrade(request)) answer = *std::move(refusal);
  }
  const auto is_safe_field = [](const auto& field) { return is_safe(field.first) && is_safe(field.second); };
  // One bad field discards the whole answer: a value like "a\r\nb: c" yields a 500.
  if (!std::ranges::all_of(answer.headers, is_safe_field)) {
    log_error(log_target, "A response's header field held a line break", {{"path", request.path}});
    answer = error_answer("invalid header field");
  }
  response = std::move(answer);
  // Requests refused before admit have no start time yet, and log_answer dereferences it.
  if (!begin_) begin_ = Clock::now();
  log_answer(response.status >= 500 ? LogLevel::error : LogLevel::debug, "response");
}

HeadOptions Exchange::lay_out_body(Outgoing& outgoing) const {
  outgoing.body = {};
  outgoing.file = {};
  const auto& body = response.body;
  if (response.status == 204 || response.status == 304) return {};
  // Returns before the look at HEAD below, so the caller must not start the stream for such a
  // request.
  if (std::holds_alternative<StreamBody>(body)) return {.framing = Framing::chunks};
  if (const auto* text = std::get_if<std::string>(&body)) outgoing.body = *text;
  if (const auto* text = std::get_if<std::shared_ptr<const std::string>>(&body)) outgoing.body = **text;
  if (const auto* bytes = std::get_if<StaticBody>(&body)) outgoing.body = bytes->bytes;
  if (const auto* file = std::get_if<FileBody>(&body)) outgoing.file = *file;
  // Computed before HEAD drops the bytes: a text of 10 bytes still announces 10.
  const HeadOptions options{.framing = Framing::length,
                            .length = outgoing.body.size() + outgoing.file.length};
  if (request.method == "HEAD") {
    outgoing.body = {};
    outgoing.file = {};
  }
  return options;
}

void Exchange::start_stream(bool chunked, std::function<void()> wake) {
  auto write = std::move(std::get<StreamBody>(response.body).write);
  buffer = std::make_shared<StreamBuffer>(chunked, std::move(wake));
  // The task shares ownership of the buffer, so finish may let go of it while the task still runs.
  const auto written =
      client_.run_on_pool("http stream", [buffer = buffer, write = std::move(write)]() mutable {
        const auto failure = catch_exception([&] { write(*buffer); });
        write = nullptr;  // it may use the request, which goes with the end of the answer
        if (!failure) return buffer->finish();
        log_error(log_target, "An answer ended by an exception", {{"error", *failure}});
        buffer->abort();
      });
  // No task will ever end this buffer, so its reader must learn here that nothing comes.
  if (!written) buffer->abort();
}

void Exchange::finish() {
  // Logged first, since the lines below clear the status, reason and start time it needs.
  log_answer(LogLevel::debug, "end of response");
  std::exchange(response, {});  // an assignment would keep a large body's memory
  buffer = nullptr;
  begin_.reset();
}

void Exchange::abandon() {
  // Null before a stream starts and after finish, which may precede this call.
  if (buffer) buffer->end();
  gone.cancel();
}

void Exchange::tell_shorter_file() const {
  log_warn(log_target, "A file became shorter while it was sent", {{"path", request.path}});
}

void Exchange::log_answer(LogLevel level, std::string_view stage) const {
  if (!log_enabled(level, log_target)) return;
  const std::string& reason = response.reason;
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - *begin_);
  // With the reason "late", the message is "response: late".
  log(level, log_target, reason.empty() ? std::string(stage) : fmt::format("{}: {}", stage, reason),
      {{"method", request.method},
       {"path", request.path},
       {"status", response.status},
       {"latency_ms", time.count()}});
}

}  // namespace corvid::http
