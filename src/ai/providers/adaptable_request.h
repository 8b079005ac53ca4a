// Requests to services whose wishes nobody knows before they have refused something.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "ai/provider.h"
#include "ai/providers/send.h"
#include "http/client.h"

namespace corvid {

/// All that a request is written from.
struct Inquiry {
  Model model;
  ProviderContext context;
  StreamOptions options;
};

/// Something that a service may want, and tells by refusing a request without it.
struct Wish;

/// A request that is written anew when its refusal says what the service wants. What helped is remembered
/// until the program ends.
class AdaptableRequest {
 public:
  using Write = std::function<Result<http::ClientRequest>(const Inquiry&)>;

  /// Writes it, the way its service is known to want it.
  AdaptableRequest(Inquiry inquiry, Write write, SendOptions options);

  /// As it goes out, or the reason why it can't.
  const Result<http::ClientRequest>& written() const { return written_; }

  /// Sends what was written. Each wish leads to one more request at most.
  Result<http::ClientResponse, SendError> send(const CancelToken& cancel);
  /// The same for services that refuse in a body whose status is good. Nothing when this tells no wish.
  std::optional<Result<http::ClientResponse, SendError>> send_again(std::string_view refusal,
                                                                    const CancelToken& cancel);
  /// To be called when a reply begins: what was granted has helped.
  void remember_wishes() const;

 private:
  bool grant_wish(const SendError& refusal);

  Inquiry inquiry_;
  Write write_;
  SendOptions options_;
  Result<http::ClientRequest> written_;
  std::vector<const Wish*> granted_;  // since it was first refused
};

}  // namespace corvid
