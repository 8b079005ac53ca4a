// What the routes of files share.
#pragma once

#include "http/body.h"
#include "server/routes/routes.h"

namespace corvid::server {

struct FileRequestQuery {
  std::optional<std::string> type;  // what is asked of the path
  std::optional<std::string> hidden;
  std::optional<uint64_t> offset;
  std::optional<std::string> conflict;
  std::optional<std::string> holder;  // the page's own name for itself
  std::optional<std::string> confirm_external;
  static const FieldList fields;
};

/// A row of what can be asked of a path.
struct FileOperation {
  std::string_view type;
  http::Response (*answer)(AppState& state, http::Request& request, const std::string& path,
                           const FileRequestQuery& query);
};

/// As http::read_body, but refusals are in the form of all errors.
template <class T>
Result<T, http::Response> read_file_body(const http::Request& request) {
  auto body = http::read_body<T>(request);
  if (!body) return std::unexpected(json_error_response(400, body.error().text));
  return *std::move(body);
}

// In uploads.cpp; the path is the folder that gets the files.
http::Response check_upload(AppState& state, http::Request& request, const std::string& path,
                            const FileRequestQuery& query);
http::Response upload_files(AppState& state, http::Request& request, const std::string& path,
                            const FileRequestQuery& query);

}  // namespace corvid::server
