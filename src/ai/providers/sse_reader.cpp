#include "ai/providers/sse_reader.h"

#include "base/json.h"
#include "base/text.h"

namespace corvid {
namespace {

constexpr size_t event_limit = 64 << 20;

// Why a service has sent something else than a reply.
std::string describe_refusal(std::string_view text) {
  const Json body = parse_json(text).value_or(nullptr);
  const Json& error = member_or_null(body, "error");
  for (const Json* place : {&error, &body})
    for (const char* key : {"message", "error", "detail"})
      if (const auto reason = string_member(*place, key); reason && !reason->empty())
        return std::string(*reason);
  return fmt::format("the service sent no stream but: {}", first_chars(text, 500));
}

/// Gateways in front of a service say so in no protocol's own way.
bool is_foreign_error(const http::SseEvent& event) {
  if (!event.name.empty() || !event.data.starts_with(R"({"error")")) return false;
  const Json json = parse_json(event.data).value_or(nullptr);
  return !member_or_null(json, "error").is_null() && !find_member(json, "type") &&
         !find_member(json, "choices");
}

}  // namespace

Result<std::optional<http::SseEvent>> SseReader::next_event() {
  const auto aborted = [] { return fail(ErrorKind::cancelled, "abort error: Request was aborted"); };
  while (true) {
    if (cancel_.cancelled()) return aborted();
    if (reply_.endless())
      return fail("the reply doesn't end: it was given up after {} MiB", Reply::size_limit >> 20);
    if (auto event = parser_.next_event()) {
      has_events_ = true;
      event->data = halves_.join(event->data);
      if (is_foreign_error(*event)) return fail("{}", describe_refusal(to_utf8(event->data)));
      return event;
    }
    if (parser_.finished()) {
      const std::string_view text = trim(opening_);
      const bool is_stream =
          response_.headers().find_text("Content-Type").value_or("").contains("event-stream");
      if (!has_events_ && !text.empty() && (!is_stream || text.find_first_of("{[<") == 0))
        return fail("{}", describe_refusal(to_utf8(text)));
      return std::nullopt;
    }
    if (parser_.unfinished_size() > event_limit)
      return fail("sse error: an event of the reply is larger than 64 MiB");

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
  }
}

}  // namespace corvid
