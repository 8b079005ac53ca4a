// Who is at the other end of a stream, as far as the request tells.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/record.h"
#include "http/message.h"

namespace corvid::server {

struct StreamClient {
  std::optional<std::string> holder;   // the page that it belongs to, by the page's own name for itself
  std::optional<std::string> address;  // as a proxy before us tells it
  std::optional<std::string> label;    // "Firefox · Linux"
};

/// What can't be what it should be counts as missing.
StreamClient describe_stream_client(std::optional<std::string> holder, const http::Headers& headers);

/// Milliseconds since 1970.
struct StreamTimes {
  int64_t opened_at = 0;
  std::optional<int64_t> connected_at = {};
  std::optional<int64_t> last_write_at = {};
};
/// One stream in the debug view.
Json stream_json(const StreamClient& client, const StreamTimes& times, std::string_view transport);

/// `holder`, `address` and `client`.
JsonObject client_json(const StreamClient& client);

/// What requests that follow something say of themselves.
struct FollowerQuery {
  std::optional<std::string> holder;  // the page's own name for itself
  static const FieldList fields;
};

}  // namespace corvid::server
