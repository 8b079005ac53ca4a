#include "ai/providers/sse_reader.h"

#include "ai/http_failure.h"
#include "base/json.h"
#include "base/text.h"

namespace corvid {
namespace {

constexpr size_t event_limit = 64 << 20;

std::string kind_of(const Json& error) {
  const Json& code = member_or_null(error, "code");
  const std::string name = code.is_string() ? std::string(code.get_string()) : write_json(code);
  const auto status = parse_unsigned(name);
  std::string kind;
  // Gateways tell the status that they got behind them. Other numbers mean something to the service only.
  if (status && *status >= 400 && *status < 600) kind = format_http_failure(static_cast<int>(*status), "");
  if (!status && code.is_string()) kind = name + ": ";
  if (const auto type = string_member(error, "type")) kind.append(*type).append(": ");
  return kind;
}

/// Gateways in front of a service say so in no protocol's own way.
bool is_foreign_error(const http::SseEvent& event) {
  if (!event.name.empty() || !event.data.starts_with(R"({"error")")) return false;
  const Json json = parse_json(event.data).value_or(nullptr);
  return !member_or_null(json, "error").is_null() && !find_member(json, "type") &&
         !find_member(json, "choices");
}

// Whether the service refuses in place of its first event, as some do that have sent a good status before
// they looked at the request.
bool refuses(const http::SseEvent& first) {
  if (first.name == "error") return true;
  if (!first.data.contains(R"("error")")) return false;
  const Json json = parse_json(first.data).value_or(nullptr);
  return string_member(json, "type") == "error" || string_member(json, "object") == "error" ||
         (!member_or_null(json, "error").is_null() && !find_member(json, "choices"));
}

std::unexpected<Error> aborted() {
  return fail(ErrorKind::cancelled, "abort error: Request was aborted");
}

}  // namespace

Error read_refusal(std::string_view sent, Reply& reply) {
  const std::string text = to_utf8(sent);
  const Json body = parse_json(text).value_or(nullptr);
  const Json& error = member_or_null(body, "error");
  reply.message.error_kind = kind_of(error);
  for (const Json* place : {&error, &body})
    for (const char* key : {"message", "error", "detail"})
      if (const auto reason = string_member(*place, key); reason && !reason->empty())
        return {std::string(*reason)};
  return {fmt::format("the service sent no stream but: {}", first_chars(text, 500))};
}

// False when the refusal stands.
Result<bool> SseReader::begin_again(std::string_view refusal) {
  auto response = request_.send_again(refusal, cancel_);
  if (!response) return false;
  response_ = TRY(*std::move(response));
  parser_ = {};
  opening_.clear();
  return true;
}

// Has the parser take what comes next.
Result<> SseReader::receive() {
  if (const auto due = reply_.flush_due(); due && !response_.wait_until(*due)) reply_.flush();
  const auto bytes = response_.read();
  if (!bytes && cancel_.cancelled()) return aborted();
  if (!bytes && bytes.error().kind == ErrorKind::timed_out)
    return fail(
        "http error 408: stream idle timeout: no response bytes received; retry the request or increase "
        "--stream-idle-timeout");
  if (!bytes) return fail("sse error: error reading sse body: {}", bytes.error().message);
  constexpr size_t opening_limit = 1 << 20;
  if (!has_events_ && opening_.size() < opening_limit) opening_ += *bytes;
  if (bytes->empty())
    parser_.finish();
  else
    parser_.add(*bytes);
  return {};
}

Result<std::optional<http::SseEvent>> SseReader::next_event() {
  while (true) {
    if (cancel_.cancelled()) return aborted();
    if (reply_.endless())
      return fail("the reply doesn't end: it was given up after {} MiB", Reply::size_limit >> 20);
    if (auto event = parser_.next_event()) {
      if (!has_events_ && refuses(*event)) {
        if (TRY(begin_again(event->data))) continue;
      } else if (!has_events_) {
        request_.remember_wishes();
      }
      has_events_ = true;
      event->data = halves_.join(event->data);
      // Chat completions tell their own errors in this form, and their reader knows which of them count.
      if (reply_.message.api != model_api::openai_completions && is_foreign_error(*event))
        return std::unexpected(read_refusal(event->data, reply_));
      return event;
    }
    if (parser_.finished()) {
      const std::string_view text = trim(opening_);
      const bool is_stream =
          response_.headers().find_text("Content-Type").value_or("").contains("event-stream");
      if (!has_events_ && !text.empty() && (!is_stream || text.find_first_of("{[<") == 0)) {
        if (TRY(begin_again(text))) continue;
        return std::unexpected(read_refusal(text, reply_));
      }
      return std::nullopt;
    }
    if (parser_.unfinished_size() > event_limit)
      return fail("sse error: an event of the reply is larger than 64 MiB");
    TRY(receive());
  }
}

}  // namespace corvid
