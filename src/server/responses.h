// The answers that every route gives: JSON, bytes, and one form for all errors.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/record.h"
#include "base/result.h"
#include "http/message.h"

namespace corvid::server {

/// {"error":"..."}
http::Response json_error_response(int status, std::string_view message);
/// An error with more to say than its text.
http::Response detailed_error_response(int status, const Json& body);
/// Status 500 with the error's text.
http::Response internal_error_response(const Error& error);

/// Status 403, for places outside of all that is open.
http::Response access_denied();

/// Status 504, when the disk that holds a path doesn't answer. For TRY_OR_ANSWER.
Result<void, http::Response> expect_disk(const std::string& path, const CancelToken& cancel);

/// Status 404, when a project's folder is gone. Whoever changes something there would make it anew, and the
/// project would come back empty. For TRY_OR_ANSWER.
Result<void, http::Response> expect_project(const std::string& project);

/// Status 200; never stored by the browser.
http::Response json_response(const Json& value);
template <Record T>
http::Response json_response(const T& record) {
  return json_response(to_json(record));
}

/// The same for JSON that is text already.
http::Response json_text_response(std::string json);

/// Status 200; never stored by the browser, nor taken for another type than `content_type`.
http::Response no_store_response(std::string content_type, decltype(http::Response::body) body);

/// The same for bytes out of a project, which anyone may have made: a drawing (SVG) runs no script.
http::Response project_bytes_response(std::string content_type, decltype(http::Response::body) body);

}  // namespace corvid::server
