// One outgoing request as libcurl sees it. Only the client includes this.
#pragma once

#include <curl/curl.h>

#include <functional>
#include <memory>
#include <optional>

#include "http/arrival.h"
#include "http/client.h"
#include "http/url.h"

namespace corvid::http {

/// Its caller waits at `arrival`; all the rest belongs to the client's thread from the moment that
/// this has seen it.
class Transfer : public std::enable_shared_from_this<Transfer> {
 public:
  using Attend = void(std::shared_ptr<Transfer>);

  /// Fails with kind invalid when the URL or a header can't be sent. `attend` is called in the
  /// caller's thread when the client should look at the transfer again.
  static Result<std::shared_ptr<Transfer>> prepare(ClientRequest request, Attend* attend);

  Arrival arrival;

  /// The client hands it to libcurl once.
  bool begun = false;
  CURL* easy() const { return easy_.get(); }

  /// Known when the head is there.
  const Peer& peer() const { return peer_; }

  /// Tells the caller that libcurl is done.
  void finish(CURLcode code);

 private:
  Transfer(ClientRequest request, Url url, std::optional<Url> proxy, Attend* attend);
  void set_method();
  void read_header_line(std::string_view line);
  void complete_head();
  long info(CURLINFO what) const;
  Url current_url() const;  // a redirect may have led to another
  bool may_ask(const std::string& ip, std::string_view own_ip, int port);
  Error describe_failure(CURLcode code) const;

  const ClientRequest request_;
  const Url url_;
  const std::optional<Url> proxy_;
  const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> header_lines_;
  std::optional<Peer> named_by_;  // whoever has sent us to where we are now
  Peer peer_;
  Headers headers_;
  bool head_complete_ = false;
  char error_text_[CURL_ERROR_SIZE] = "";
  // Last: it uses the others until it is gone.
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy_;
};

}  // namespace corvid::http
