/*
 * Sends HTTP requests through libcurl, with one thread driving the transfers while each caller
 * blocks on its own Arrival. send prepares a Transfer, makes sure the Mover runs and queues the
 * transfer with attend; the mover then passes socket and timer events to libcurl. To resume or
 * stop a running transfer it is queued again, and look_at decides by its state what to do. When
 * the process ends, the mover's thread is joined, and what still runs or is queued later is
 * finished with an error.
 */
#include "http/client.h"

#include <curl/curl.h>
#include <pthread.h>

#include <thread>

#include "base/guarded.h"
#include "http/transfer.h"
#include "os/ip_address.h"
#include "os/poller.h"

namespace corvid::http {
namespace {

using Clock = std::chrono::steady_clock;
using Timeout = std::optional<std::chrono::milliseconds>;

Arrival::Deadline after(Timeout timeout) {
  if (!timeout) return std::nullopt;
  return Clock::now() + *timeout;
}

Arrival::Deadline sooner(Arrival::Deadline a, Arrival::Deadline b) {
  // An empty optional is less than any time, so std::min alone would let "no limit" win over a
  // real deadline.
  return a && b ? std::min(a, b) : a ? a : b;
}

Error program_ends() {
  return {"the program is ending"};
}

/// The one thread that moves all transfers. It starts with the first and ends with the process.
class Mover {
 public:
  /// Fails when the system has no thread left, and may be tried again. Before it, nothing can be attended.
  static Result<> start();
  /// Looks at a transfer soon: to begin it, to go on after a pause, or to end a dropped one.
  static void attend(std::shared_ptr<Transfer> transfer);

 private:
  Mover();
  static Mover& instance();
  void stop();
  void run();
  void look_at(const std::shared_ptr<Transfer>& transfer);
  void collect_finished();

  static int on_socket(CURL*, curl_socket_t socket, int what, void* mover, void*);
  static int on_timer(CURLM*, long milliseconds, void* mover);

  // What other threads leave for the mover's thread. Once `stopped` is set, no transfer is added.
  struct Requests {
    std::vector<std::shared_ptr<Transfer>> transfers;
    bool stopped = false;
  };

  CURLM* const multi_;
  Poller poller_;
  // Touched by the mover's thread only, as is running_, so neither needs a lock.
  std::optional<Clock::time_point> timer_;
  // Holds just the transfers that are added to multi_, and keeps them alive while libcurl uses
  // their handles.
  std::unordered_map<CURL*, std::shared_ptr<Transfer>> running_;
  Guarded<Requests> requests_;
  std::thread thread_;
};

Mover::Mover() : multi_((curl_global_init(CURL_GLOBAL_DEFAULT), curl_multi_init())) {
  curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, on_socket);
  curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
  curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, on_timer);
  curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
  // Started last, since run uses everything set up above. When that fails, no destructor runs and
  // multi_ must be released by hand. The static in `instance` then stays uninitialized, so a later
  // call tries again.
  try {
    thread_ = std::thread([this] { run(); });
  } catch (const std::system_error&) {
    curl_multi_cleanup(multi_);
    throw;
  }
}

Mover& Mover::instance() {
  // Never destroyed, because threads may let go of a response until the very end. Its thread is
  // joined, though: it must not be inside the TLS library when that is taken down.
  static Mover* const mover = new Mover;
  static const struct Joiner {
    ~Joiner() { mover->stop(); }
  } joiner;
  return *mover;
}

Result<> Mover::start() {
  try {
    instance();
  } catch (const std::system_error& error) {
    return fail("network error: no request can begin: {}", error.what());
  }
  return {};
}

void Mover::stop() {
  requests_.with([](Requests& requests) { requests.stopped = true; });
  poller_.wake();
  thread_.join();
}

void Mover::attend(std::shared_ptr<Transfer> transfer) {
  Mover& mover = instance();
  // The new length tells what to do: 0 means that the mover has stopped, 1 that the list was empty
  // and the thread needs a wake. Beyond 1 a wake is already due, and the thread takes the whole
  // list at once.
  size_t waiting = mover.requests_.with([&](Requests& requests) -> size_t {
    if (requests.stopped) return 0;
    requests.transfers.push_back(transfer);
    return requests.transfers.size();
  });
  if (waiting == 0) transfer->arrival.finish(program_ends());
  if (waiting == 1) mover.poller_.wake();
}

int Mover::on_socket(CURL*, curl_socket_t socket, int what, void* user, void*) {
  Poller& poller = static_cast<Mover*>(user)->poller_;
  // CURL_POLL_INOUT has both bits set, so testing each direction by itself covers it too.
  if (what == CURL_POLL_REMOVE)
    poller.forget(socket);
  else
    poller.watch(socket, (what & CURL_POLL_IN) != 0, (what & CURL_POLL_OUT) != 0);
  return 0;
}

int Mover::on_timer(CURLM*, long milliseconds, void* user) {
  auto& timer = static_cast<Mover*>(user)->timer_;
  timer.reset();
  // libcurl passes -1 to cancel the timer, which the reset has done.
  if (milliseconds >= 0) timer = Clock::now() + std::chrono::milliseconds(milliseconds);
  return 0;
}

void Mover::run() {
  pthread_setname_np(pthread_self(), "http client");
  bool stopped = false;
  int count = 0;
  while (!stopped) {
    for (const Poller::Ready& ready : poller_.wait(timer_)) {
      const int events = (ready.readable ? CURL_CSELECT_IN : 0) | (ready.writable ? CURL_CSELECT_OUT : 0) |
                         (ready.failed ? CURL_CSELECT_ERR : 0);
      curl_multi_socket_action(multi_, ready.descriptor, events, &count);
    }
    if (timer_ && *timer_ <= Clock::now()) {
      // Reset first, because libcurl may set the next timer through on_timer during this call, and
      // a later reset would lose it.
      timer_.reset();
      curl_multi_socket_action(multi_, CURL_SOCKET_TIMEOUT, 0, &count);
    }
    // Flag and list are taken under one lock. A transfer queued before the stop is still looked at
    // in this last round and ended after the loop; one queued later is ended by attend. So no
    // caller is left waiting.
    const auto transfers = requests_.with([&](Requests& requests) {
      stopped = requests.stopped;
      return std::exchange(requests.transfers, {});
    });
    for (const auto& transfer : transfers) look_at(transfer);
    collect_finished();
  }
  for (const auto& [easy, transfer] : running_) {
    curl_multi_remove_handle(multi_, easy);
    transfer->arrival.finish(program_ends());
  }
  curl_multi_cleanup(multi_);
}

// May be called several times for one transfer, and late. One that was dropped before it began, or
// that has finished, isn't in running_, so libcurl isn't asked about it.
void Mover::look_at(const std::shared_ptr<Transfer>& transfer) {
  CURL* const easy = transfer->easy();
  if (transfer->arrival.dropped()) {
    // libcurl closes the connection of a response that is still arriving.
    if (running_.contains(easy)) curl_multi_remove_handle(multi_, easy);
    running_.erase(easy);
  } else if (!std::exchange(transfer->begun, true)) {
    running_.emplace(easy, transfer);
    curl_multi_add_handle(multi_, easy);
  } else if (running_.contains(easy)) {
    curl_easy_pause(easy, CURLPAUSE_CONT);
  }
}

void Mover::collect_finished() {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
    // Copied before the handle is removed, since the message doesn't outlive that. The extracted
    // pointer keeps the transfer alive until finish is done.
    const CURLcode code = message->data.result;
    const auto transfer = running_.extract(message->easy_handle).mapped();
    curl_multi_remove_handle(multi_, transfer->easy());
    transfer->finish(code);
  }
}

}  // namespace

Peer::Place Peer::place() const {
  const auto url = parse_url("http://" + address);
  if (url && leads_here(*url)) return Place::here;
  // From one of its addresses this machine may reach another.
  const bool has_brackets = address.starts_with('[');
  // Takes the brackets off an IPv6 address: "[fe80::1]" becomes "fe80::1".
  const std::string ip = has_brackets ? address.substr(1, address.size() - 2) : address;
  const bool is_ours = is_own || std::ranges::count(own_ipv4_addresses(), sender_part(ip)) > 0;
  return is_ours ? Place::own : Place::elsewhere;
}

// on_cancel captures `this`, so the Impl must keep its address while the ClientResponse is moved.
// It is declared last and thus destroyed first, before the transfer that its callback uses.
struct ClientResponse::Impl {
  Impl(std::shared_ptr<Transfer> transfer, const CancelToken& cancel)
      : transfer(std::move(transfer)),
        on_cancel(cancel, [this] { this->transfer->arrival.drop(fail_cancelled().error()); }) {}
  // After a body that has arrived whole, finish came first and this stops nothing. Otherwise the
  // mover is told to remove the transfer.
  ~Impl() { transfer->arrival.drop({"the response was let go"}); }

  const std::shared_ptr<Transfer> transfer;
  Timeout idle_timeout;
  Arrival::Deadline end;
  const OnCancel on_cancel;
};

ClientResponse::ClientResponse(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
ClientResponse::ClientResponse(ClientResponse&&) noexcept = default;
ClientResponse& ClientResponse::operator=(ClientResponse&&) noexcept = default;
ClientResponse::~ClientResponse() = default;

int ClientResponse::status() const {
  return impl_->transfer->arrival.status();
}

const Headers& ClientResponse::headers() const {
  return impl_->transfer->arrival.headers();
}

const Peer& ClientResponse::peer() const {
  return impl_->transfer->peer();
}

bool ClientResponse::wait_until(std::chrono::steady_clock::time_point time) {
  return impl_->transfer->arrival.await_body(time);
}

Result<std::string> ClientResponse::read() {
  // The idle time starts anew with each read, while the end stays fixed: with 10 s idle and 60 s
  // in total, a read begun at 55 s waits 5 s at most.
  return impl_->transfer->arrival.take_body(sooner(impl_->end, after(impl_->idle_timeout)));
}

Result<std::string> ClientResponse::read_all(size_t limit) {
  std::string body;
  while (true) {
    std::string piece = TRY(read());
    if (piece.empty()) return body;
    // The body never exceeds the limit, so the difference can't wrap: with a limit of 100 and 90
    // bytes read, a piece of 10 fits and one of 11 fails.
    if (piece.size() > limit - body.size())
      return fail(ErrorKind::too_large, "the server's answer is too large");
    body += piece;
  }
}

Result<ClientResponse> send(ClientRequest request, const CancelToken& cancel) {
  // The clock starts before the request is prepared, and the limits are read before it is moved
  // away.
  const Arrival::Deadline end = after(request.total_timeout);
  const Arrival::Deadline head = sooner(end, after(request.request_timeout));
  const Timeout idle_timeout = request.idle_timeout;
  const auto transfer = TRY(Transfer::prepare(std::move(request), Mover::attend));
  // Comes before the response is made, because letting a response go may already call attend,
  // which needs the mover.
  TRY(Mover::start());
  ClientResponse response(std::make_unique<ClientResponse::Impl>(transfer, cancel));
  response.impl_->idle_timeout = idle_timeout;
  response.impl_->end = end;
  Mover::attend(transfer);
  // On failure the response is destroyed on the way out, and its Impl drops the transfer.
  TRY(transfer->arrival.wait_for_head(head));
  return response;
}

}  // namespace corvid::http
