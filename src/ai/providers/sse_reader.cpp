#include "ai/providers/sse_reader.h"

namespace corvid {
namespace {

constexpr size_t event_limit = 64 << 20;

}  // namespace

Result<std::optional<http::SseEvent>> SseReader::next_event() {
  const auto aborted = [] { return fail(ErrorKind::cancelled, "abort error: Request was aborted"); };
  while (true) {
    if (cancel_.cancelled()) return aborted();
    if (auto event = parser_.next_event()) return event;
    if (parser_.finished()) return std::nullopt;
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
    if (bytes->empty())
      parser_.finish();
    else
      parser_.add(*bytes);
  }
}

}  // namespace corvid
