/*
 * Builds the HTTP answers that routes give. Errors all end in detailed_error_response, which
 * writes the JSON body and repeats its error text as the reason; the two expect functions return
 * such an answer as the unexpected value, so a caller can pass it straight on. JSON for status 200
 * goes through json_text_response and other bytes through no_store_response, and both forbid
 * storing.
 */
#include "server/responses.h"

#include "os/file.h"
#include "os/remote_disks.h"

namespace corvid::server {

http::Response json_error_response(int status, std::string_view message) {
  return detailed_error_response(status, {{"error", message}});
}

// A body without an error text is still sent whole, with an empty reason.
http::Response detailed_error_response(int status, const Json& body) {
  return {.status = status,
          .headers = {{"Content-Type", "application/json"}},
          .body = write_json(body),
          .reason = std::string(string_member(body, "error").value_or(""))};
}

http::Response internal_error_response(const Error& error) {
  return json_error_response(500, error.message);
}

Result<void, http::Response> expect_disk(const std::string& path, const CancelToken& cancel) {
  const auto answers = expect_disk_to_answer(path, cancel);
  if (!answers) return std::unexpected(json_error_response(504, answers.error().message));
  return {};
}

Result<void, http::Response> expect_project(const std::string& project) {
  if (!is_folder(project)) return std::unexpected(json_error_response(404, "The project's folder is gone"));
  return {};
}

http::Response access_denied() {
  return json_error_response(403, "Access denied");
}

http::Response json_response(const Json& value) {
  return json_text_response(write_json(value));
}

http::Response json_text_response(std::string json) {
  return {.headers = {{"Content-Type", "application/json"}, {"Cache-Control", "no-store"}},
          .body = std::move(json)};
}

http::Response no_store_response(std::string content_type, decltype(http::Response::body) body) {
  return {.headers = {{"Content-Type", std::move(content_type)},
                      {"Cache-Control", "no-store"},
                      {"X-Content-Type-Options", "nosniff"}},
          .body = std::move(body)};
}

http::Response project_bytes_response(std::string content_type, decltype(http::Response::body) body) {
  // Has to be read before the next line moves content_type away. Matching the start also catches
  // "image/svg+xml; charset=utf-8".
  const bool is_drawing = content_type.starts_with("image/svg");
  http::Response response = no_store_response(std::move(content_type), std::move(body));
  // With default-src 'none' a drawing can neither run scripts nor load anything, while inline
  // styles still work so that it keeps its look.
  if (is_drawing)
    response.headers.set("Content-Security-Policy", "default-src 'none'; style-src 'unsafe-inline'; sandbox");
  return response;
}

}  // namespace corvid::server
