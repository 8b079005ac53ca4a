#include "http/transfer.h"

#include "base/text.h"
#include "http/proxy.h"
#include "os/error.h"

namespace corvid::http {
namespace {

bool is_header_name(std::string_view name) {
  const auto allowed = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("!#$%&'*+-.^_`|~").contains(c);
  };
  return !name.empty() && std::ranges::all_of(name, allowed);
}

bool is_header_value(std::string_view value) {
  return std::ranges::none_of(value, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 127; });
}

/// No message shows a value: it may be a key.
Result<> check_headers(const Headers& headers) {
  for (const auto& [name, value] : headers) {
    if (!is_header_name(name))
      return fail(ErrorKind::invalid, "invalid header name {}", write_json(Json(name)));
    if (!is_header_value(value))
      return fail(ErrorKind::invalid, "the header {} holds a line break or another control character", name);
  }
  return {};
}

curl_slist* make_header_lines(const ClientRequest& request) {
  curl_slist* lines = nullptr;
  const auto add = [&](const std::string& line) { lines = curl_slist_append(lines, line.c_str()); };
  for (const auto& [name, value] : request.headers)
    add(trim(value).empty() ? name + ";" : name + ": " + value);  // "name:" would leave the header out
  // A large body would wait a second for "100 Continue".
  if (!request.headers.has("expect")) add("Expect:");
  // Compressing may hold up a stream.
  if (!request.headers.has("accept-encoding")) add("Accept-Encoding:");
  // libcurl would call any body a form.
  if (request.body && !request.headers.has("content-type")) add("Content-Type:");
  return lines;
}

curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
  return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

/// Without OpenSSL's version and error number, whose digits say nothing to people.
std::string_view tls_reason(std::string_view detail) {
  for (const std::string_view separator : {"::", ": "})
    if (const size_t at = detail.rfind(separator); at != std::string_view::npos)
      return detail.substr(at + separator.size());
  return detail;
}

}  // namespace

Result<std::shared_ptr<Transfer>> Transfer::prepare(ClientRequest request, Attend* attend) {
  auto url = parse_url(request.url);
  // The text may hold a password or, behind "?", a key.
  if (!url || (url->scheme != "http" && url->scheme != "https"))
    return fail(ErrorKind::invalid, "invalid URL: it must begin with \"http://\" or \"https://\" and a host");
  TRY(check_headers(request.headers));

  const ProxyChoice choice = choose_proxy(*url);
  std::optional<Url> proxy;
  if (!choice.address.empty()) {
    proxy = parse_url(choice.address.contains("://") ? choice.address : "http://" + choice.address);
    if (!proxy) return fail(ErrorKind::invalid, "invalid proxy URL");
    if (proxy->port.empty()) proxy->port = proxy->scheme == "https" ? "443" : "1080";  // as for libcurl
  }
  std::shared_ptr<Transfer> transfer(
      new Transfer(std::move(request), *std::move(url), std::move(proxy), attend));
  curl_easy_setopt(transfer->easy(), CURLOPT_NOPROXY, choice.exceptions.c_str());
  return transfer;
}

Transfer::Transfer(ClientRequest request, Url url, std::optional<Url> proxy, Attend* attend)
    : arrival([this, attend] { attend(shared_from_this()); }),
      request_(std::move(request)),
      url_(std::move(url)),
      proxy_(std::move(proxy)),
      header_lines_(make_header_lines(request_), curl_slist_free_all),
      named_by_(request_.named_by),
      easy_(curl_easy_init(), curl_easy_cleanup) {
  const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(easy(), option, value); };
  set(CURLOPT_URL, url_.text.c_str());
  set(CURLOPT_HTTPHEADER, header_lines_.get());
  set_method();
  set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_timeout.count()));
  set(CURLOPT_FOLLOWLOCATION, request_.follow_redirects ? 1L : 0L);
  set(CURLOPT_MAXREDIRS, 10L);
  set(CURLOPT_PROTOCOLS_STR, "http,https");  // for redirects too
  // Some gateways compress although nobody has asked for it.
  if (!request_.headers.has("accept-encoding")) set(CURLOPT_ACCEPT_ENCODING, "");

  // Called when a connection is there, an old one as well, and nothing has been asked yet.
  curl_prereq_callback const on_connection = [](void* transfer, char* ip, char* own_ip, int port,
                                                int) -> int {
    const bool may_ask = static_cast<Transfer*>(transfer)->may_ask(ip, own_ip, port);
    return may_ask ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
  };
  set(CURLOPT_PREREQFUNCTION, on_connection);
  set(CURLOPT_PREREQDATA, this);

  // An empty text keeps libcurl from reading the environment in its own way.
  set(CURLOPT_PROXY, proxy_ ? proxy_->text.c_str() : "");
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);

  // In a shared HTTP/2 connection one paused response would hold up all others.
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  // Without it, taking a request away waits for its name look-up, and every stream with it.
  set(CURLOPT_QUICK_EXIT, 1L);
  // With a folder of certificates beside the bundle, libcurl reads them all again for each connection:
  // 25 ms in the thread that all streams share.
  set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_OPENSOCKETFUNCTION, open_socket);  // children must not hold a connection open

  set(CURLOPT_ERRORBUFFER, error_text_);
  using Callback = size_t(char*, size_t, size_t, void*);
  Callback* const on_header = [](char* data, size_t, size_t size, void* transfer) {
    static_cast<Transfer*>(transfer)->read_header_line(trim({data, size}));
    return size;
  };
  Callback* const on_body = [](char* data, size_t, size_t size, void* transfer) -> size_t {
    const bool taken = static_cast<Transfer*>(transfer)->arrival.put_body({data, size});
    return taken ? size : CURL_WRITEFUNC_PAUSE;
  };
  set(CURLOPT_HEADERFUNCTION, on_header);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_WRITEFUNCTION, on_body);
  set(CURLOPT_WRITEDATA, this);
}

void Transfer::set_method() {
  const std::string& method = request_.method;
  if (method == "HEAD") {
    curl_easy_setopt(easy(), CURLOPT_NOBODY, 1L);
  } else if (request_.body || method == "POST" || method == "PUT" || method == "PATCH") {
    const std::string_view body = request_.body ? std::string_view(*request_.body) : "";
    curl_easy_setopt(easy(), CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curl_easy_setopt(easy(), CURLOPT_POSTFIELDS, body.data());  // read in place
    // A method set by name would survive the redirects that turn POST into GET.
    if (method != "POST") curl_easy_setopt(easy(), CURLOPT_CUSTOMREQUEST, method.c_str());
  } else if (method != "GET") {
    curl_easy_setopt(easy(), CURLOPT_CUSTOMREQUEST, method.c_str());
  }
}

Url Transfer::current_url() const {
  const char* address = nullptr;
  curl_easy_getinfo(easy(), CURLINFO_EFFECTIVE_URL, &address);
  return parse_url(address ? address : "").value_or(url_);
}

/// Any name can have the address of this machine, so what counts is where the connection leads. Through a
/// proxy only the name tells. A server on the proxy's port may be one that is asked without it.
bool Transfer::may_ask(const std::string& ip, std::string_view own_ip, int port) {
  const Url url = current_url();
  const std::string wanted_port = !url.port.empty() ? url.port : url.scheme == "https" ? "443" : "80";
  const bool by_proxy =
      proxy_ && proxy_->port == std::to_string(port) && (proxy_->port != wanted_port || is_loopback(*proxy_));
  peer_ = {.host = url.host, .address = by_proxy ? url.host : ip.contains(':') ? "[" + ip + "]" : ip};
  peer_.is_own = !by_proxy && ip == own_ip;
  return !named_by_ || named_by_->address == peer_.address || named_by_->place() <= peer_.place();
}

void Transfer::read_header_line(std::string_view line) {
  if (head_complete_) return;  // a trailer
  if (line.starts_with("HTTP/")) {
    headers_ = {};  // an interim answer or a redirect came before
  } else if (!line.empty()) {
    const size_t colon = std::min(line.find(':'), line.size() - 1);
    headers_.add(std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
  } else {
    const long status = info(CURLINFO_RESPONSE_CODE);
    const bool followed = request_.follow_redirects && status / 100 == 3 && headers_.has("location");
    if (followed)
      named_by_ = peer_;
    else if (status >= 200)
      complete_head();
  }
}

void Transfer::complete_head() {
  head_complete_ = true;
  arrival.put_head(static_cast<int>(info(CURLINFO_RESPONSE_CODE)), std::move(headers_));
}

long Transfer::info(CURLINFO what) const {
  long value = 0;
  curl_easy_getinfo(easy(), what, &value);
  return value;
}

void Transfer::finish(CURLcode code) {
  if (code != CURLE_OK) return arrival.finish(describe_failure(code));
  if (!head_complete_) complete_head();  // a redirect that named no place
  arrival.finish(std::nullopt);
}

/// libcurl's own texts can hold the proxy's password, so only those about TLS get through. Where no
/// other try makes sense the port stays out: its digits could look like the status of a busy server.
Error Transfer::describe_failure(CURLcode code) const {
  const Url url = current_url();
  const std::string_view detail = error_text_;
  const bool proxy_failed = proxy_ && detail.contains(fmt::format(" to {} port ", proxy_->host));
  const std::string peer = proxy_failed ? "the proxy " + proxy_->address() : url.address();
  const int os_error = static_cast<int>(info(CURLINFO_OS_ERRNO));
  const std::string os_reason = os_error == 0 ? "" : ": " + system_error(os_error).message;

  if (const long status = info(CURLINFO_HTTP_CONNECTCODE); status >= 300)
    return {fmt::format("the proxy {} answered {} when asked for {}", proxy_->host, status, url.host)};
  switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST:
      return {fmt::format("getaddrinfo found no host named {}", url.host)};
    case CURLE_COULDNT_RESOLVE_PROXY:
      return {fmt::format("getaddrinfo found no proxy named {}", proxy_->host)};
    case CURLE_COULDNT_CONNECT:
      if (os_error == ECONNREFUSED) return {fmt::format("connection refused by {}", peer)};
      if (os_error != ETIMEDOUT) return {fmt::format("network error: can't reach {}{}", peer, os_reason)};
      [[fallthrough]];
    case CURLE_OPERATION_TIMEDOUT:
      return {fmt::format("connecting to {} timed out", peer), ErrorKind::timed_out};
    case CURLE_PROXY:
      if (const long reason = info(CURLINFO_PROXY_ERROR);
          reason == CURLPX_NO_AUTH || reason == CURLPX_USER_REJECTED)
        return {fmt::format("the proxy {} refused the user name or password", proxy_->host)};
      return {fmt::format("connection error: the proxy {} can't reach {}", proxy_->address(), url.address())};
    case CURLE_SSL_CONNECT_ERROR:
      if (os_error != ECONNRESET && !detail.contains("SSL_ERROR_SYSCALL"))
        return {fmt::format("no secure connection to {}: {}", url.host, tls_reason(detail))};
      [[fallthrough]];
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_PARTIAL_FILE:
      return {fmt::format("connection lost: {} ended it too early", url.address())};
    case CURLE_PEER_FAILED_VERIFICATION:
      return {fmt::format("the certificate of {} can't be trusted: {}", url.host, tls_reason(detail))};
    case CURLE_ABORTED_BY_CALLBACK:
      return {fmt::format("{} may not send requests to this machine", named_by_->host)};
    default:
      return {fmt::format("the request to {} failed: {}", url.host, curl_easy_strerror(code))};
  }
}

}  // namespace corvid::http
