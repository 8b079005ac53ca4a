// Sends the providers' requests, and tells in words for people how they failed.
#pragma once

#include <chrono>
#include <string>

#include "ai/provider.h"
#include "http/client.h"

namespace corvid {

/// How long to wait before a request is repeated, counted from 0: from half a second up to eight.
std::chrono::milliseconds retry_delay(uint32_t retry);

struct SendOptions {
  uint32_t max_retries = 0;
  std::chrono::milliseconds max_retry_delay{0};  // the longest wait that a service may ask for; 0: any
  /// Whether an error answer that broke off says so in place of its text.
  bool names_lost_body = false;
  /// What a person can do when the service refuses the key.
  std::string refusal_advice = {};
};

/// What a request says of this.
SendOptions send_options(const StreamOptions& options);

/// Why a request got no reply.
struct SendError : Error {
  int status = 0;                           // of the refusal, if there was one
  std::chrono::milliseconds asked_wait{0};  // before the service wants to be asked again
  bool passing = false;                     // another try may help
};

/// Gives the first answer with a good status; its body is still to be read. A service that is busy or
/// out of reach is asked again, not before the time that it names, unless that is too long. Kind invalid: the
/// request can't be sent as it is, and the message is the bare reason; all other texts are complete. Kind
/// cancelled: the token fired.
Result<http::ClientResponse, SendError> send_with_retry(const http::ClientRequest& request,
                                                        const SendOptions& options,
                                                        const CancelToken& cancel);

/// A POST of JSON with what the options say about time.
http::ClientRequest json_request(std::string url, http::Headers headers, std::string body,
                                 const StreamOptions& options);

/// The model's own headers, and the request's in place of those with the same name.
void add_configured_headers(http::Headers& headers, const Model& model, const StreamOptions& options);

}  // namespace corvid
