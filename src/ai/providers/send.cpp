#include "ai/providers/send.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "ai/http_failure.h"
#include "base/text.h"

namespace corvid {
namespace {

constexpr size_t error_body_limit = 1 << 20;

std::string read_error_body(http::ClientResponse& response, bool names_lost_body) {
  std::string body;
  while (body.size() < error_body_limit) {
    const auto piece = response.read();
    if (!piece) return names_lost_body ? "error reading HTTP error body: " + piece.error().message : "";
    if (piece->empty()) break;
    body += *piece;
  }
  body.resize(std::min(body.size(), error_body_limit));
  return to_utf8(body);
}

// By its headers, or in words. One that names a time of day is taken for none.
std::chrono::milliseconds asked_wait(const http::Headers& headers, std::string_view body) {
  constexpr double most = 24 * 3'600'000;
  constexpr std::pair<std::string_view, double> names[] = {{"retry-after-ms", 1}, {"retry-after", 1000}};
  for (const auto& [name, unit] : names) {
    const std::string_view text = trim(headers.get(name));
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc() && end == text.data() + text.size() && number > 0)
      return std::chrono::milliseconds(static_cast<int64_t>(std::ceil(std::min(number * unit, most))));
  }
  return find_asked_wait(body);
}

Result<http::ClientResponse, SendError> send_once(const http::ClientRequest& request,
                                                  const SendOptions& options, const CancelToken& cancel) {
  auto response = http::send(request, cancel);
  if (!response) {
    Error& error = response.error();
    if (error.kind == ErrorKind::invalid) return std::unexpected(SendError{std::move(error)});
    return std::unexpected(
        SendError{{"http error: http transport error: " + error.message}, 0, {}, /*passing=*/true});
  }
  const int status = response->status();
  if (status >= 200 && status < 300) return *std::move(response);
  const std::string body =
      http::hide_credentials(read_error_body(*response, options.names_lost_body), request.headers);
  const std::string advice =
      status == 401 && !options.refusal_advice.empty() ? "\n" + options.refusal_advice : "";
  return std::unexpected(SendError{{format_http_failure(status, body + advice)},
                                   status,
                                   asked_wait(response->headers(), body),
                                   status == 408 || status == 409 || status == 429 || status >= 500});
}

// Whoever waits that long wants to be told of it.
SendError too_long_to_wait(SendError error, std::chrono::milliseconds most) {
  const auto seconds = [](auto time) { return std::chrono::floor<std::chrono::seconds>(time).count(); };
  const auto failure = read_http_failure(error.message);
  error.message =
      fmt::format("provider error [retry_after_exceeds_cap]: Server requested {}s retry delay (max: {}s). {}",
                  seconds(error.asked_wait), seconds(most), failure ? failure->reason : error.message);
  return error;
}

}  // namespace

SendOptions send_options(const StreamOptions& options) {
  return {.max_retries = options.max_retries.value_or(0),
          .max_retry_delay = options.max_retry_delay,
          .refusal_advice = options.refusal_advice};
}

std::chrono::milliseconds retry_delay(uint32_t retry) {
  return std::chrono::milliseconds(500 << std::min(retry, 4u));
}

Result<http::ClientResponse, SendError> send_with_retry(const http::ClientRequest& request,
                                                        const SendOptions& options,
                                                        const CancelToken& cancel) {
  for (uint32_t retry = 0;; ++retry) {
    auto response = send_once(request, options, cancel);
    const bool again = !response && response.error().passing && retry < options.max_retries;
    const auto asked_wait = again ? response.error().asked_wait : std::chrono::milliseconds(0);
    if (options.max_retry_delay.count() > 0 && asked_wait > options.max_retry_delay)
      return std::unexpected(too_long_to_wait(std::move(response).error(), options.max_retry_delay));
    const auto pause = std::max(retry_delay(retry), asked_wait);
    if (cancel.cancelled() || (again && !cancel.sleep_for(pause)))
      return std::unexpected(SendError{{"abort error: Request aborted", ErrorKind::cancelled}});
    if (!again) return response;
  }
}

http::ClientRequest json_request(std::string url, http::Headers headers, std::string body,
                                 const StreamOptions& options) {
  if (!headers.has("content-type")) headers.add("content-type", "application/json");
  http::ClientRequest request{.method = "POST",
                              .url = std::move(url),
                              .headers = std::move(headers),
                              .body = std::make_shared<const std::string>(std::move(body)),
                              .request_timeout = options.request_timeout};
  if (options.stream_idle_timeout.count() > 0) request.idle_timeout = options.stream_idle_timeout;
  return request;
}

void add_configured_headers(http::Headers& headers, const Model& model, const StreamOptions& options) {
  for (const auto& [name, value] : model.headers) headers.set(name, value);
  for (const auto& [name, value] : options.headers) headers.set(name, value);
}

}  // namespace corvid
