// Server-sent events: the form in which all services send a reply while it is being written.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "ai/providers/adaptable_request.h"
#include "ai/providers/reply.h"
#include "base/cancel.h"
#include "base/half_characters.h"
#include "base/result.h"
#include "http/client.h"
#include "http/sse_parser.h"

namespace corvid {

/// Why a service has sent something else than a reply. What it calls that is noted in the reply.
Error read_refusal(std::string_view text, Reply& reply);

/// Reads the events that answer a request. When the service pauses, what it has said so far is sent on.
class SseReader {
 public:
  SseReader(AdaptableRequest& request, http::ClientResponse response, Reply& reply, CancelToken cancel)
      : request_(request), response_(std::move(response)), reply_(reply), cancel_(std::move(cancel)) {}

  /// Nothing at the end of the stream. Error texts are fit for people; kind cancelled when the token
  /// has fired. Anything else in place of a stream is an error with the reason that stands in it.
  Result<std::optional<http::SseEvent>> next_event();

 private:
  Result<bool> begin_again(std::string_view refusal);
  Result<> receive();

  AdaptableRequest& request_;
  http::ClientResponse response_;
  Reply& reply_;
  const CancelToken cancel_;
  http::SseParser parser_;
  HalfCharacters halves_;
  // What came before the first event, in case it is no stream at all.
  std::string opening_;
  bool has_events_ = false;
};

}  // namespace corvid
