/*
 * Serves scripted replies over HTTP on the loopback interface and keeps the requests it gets. One
 * task accepts connections, and each accepted connection has a task of its own that reads a
 * request, records it, asks the handler and performs the reply step by step. An Exchange carries
 * one request with its reply, and its functions return false once the connection should end. The
 * mutex guards the state that these tasks share with the callers, and shutting a socket down is
 * how a blocked task is woken.
 */
#include "support/model_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>
#include <stdexcept>

#include "base/task.h"
#include "base/text.h"
#include "os/descriptor.h"

namespace corvid::test {
namespace {

using SharedDescriptor = std::shared_ptr<const Descriptor>;

// Must wrap the system call directly, since errno still has to be that of the failed call.
SharedDescriptor own(int descriptor) {
  if (descriptor < 0) throw std::runtime_error(std::strerror(errno));
  return std::make_shared<const Descriptor>(descriptor);
}

/// A socket bound to a port of the loopback interface, to any free one for 0.
SharedDescriptor bind_port(uint16_t port) {
  const SharedDescriptor bound = own(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // Two sockets may be bound to a port as long as neither listens.
  const int yes = 1;
  setsockopt(bound->get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  if (bind(bound->get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    throw std::runtime_error(std::strerror(errno));
  return bound;
}

// Asks the system for the port, as binding to 0 lets it choose one.
uint16_t port_of(int bound) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(bound, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

}  // namespace

Gate::Gate() : event_(own(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))) {}

// A reply that comes to a gate already open passes without waiting.
void Gate::open() const {
  eventfd_write(event_->get(), 1);  // nobody reads it, so the gate stays open
}

// The name is compared without regard to case, and the first of several such headers counts. The
// view points into this request's own lines.
std::string_view RecordedRequest::header(std::string_view name) const {
  for (const std::string_view line : header_lines) {
    const size_t colon = line.find(':');
    if (equals_ignoring_ascii_case(line.substr(0, colon), name)) return trim(line.substr(colon + 1));
  }
  return "";
}

/// One request and its reply. Its functions tell whether the connection is still of use.
struct Exchange {
  const int socket;
  std::string& unread;  // what has come of the next request
  // Shared, because the list of requests keeps it after the exchange is over.
  const std::shared_ptr<RecordedRequest> request = std::make_shared<RecordedRequest>();
  bool chunked = false;
  bool head_sent = false;

  bool receive() const {
    char bytes[1 << 16];
    const ssize_t size = recv(socket, bytes, sizeof bytes, 0);
    if (size > 0) unread.append(bytes, static_cast<size_t>(size));
    // Zero means that the client has closed its side, below zero is an error; both end the
    // connection.
    return size > 0;
  }

  bool read_request() {
    size_t head_end;
    // Looks before it receives, since an earlier read may already have brought this request whole.
    while ((head_end = unread.find("\r\n\r\n")) == std::string::npos)
      if (!receive()) return false;
    request->time = std::chrono::steady_clock::now();
    const std::string head = replace_all(unread.substr(0, head_end), "\r\n", "\n");
    unread.erase(0, head_end + 4);
    const auto lines = split(head, '\n');
    const auto words = split(lines[0], ' ');
    request->method = words[0];
    request->target = words.size() > 1 ? words[1] : "";
    request->header_lines.assign(lines.begin() + 1, lines.end());

    const std::string length(request->header("content-length"));
    const size_t size = length.empty() ? 0 : std::stoull(length);
    // The body is as long as Content-Length says, and empty without that header. Bytes beyond it
    // stay in unread as the start of the next request.
    while (unread.size() < size)
      if (!receive()) return false;
    request->body = unread.substr(0, size);
    unread.erase(0, size);
    return true;
  }

  bool note_hang_up() const {
    request->hung_up_.cancel();
    return false;
  }

  /// Waits until the descriptor has something to say, if there is one, or the time is over, if any is given.
  bool wait_for(int descriptor, int milliseconds = -1) const {
    // poll passes over a negative descriptor, so -1 leaves just the socket and the time. A
    // negative time means no limit.
    pollfd sources[]{{socket, POLLRDHUP, 0}, {descriptor, POLLIN, 0}};
    while (poll(sources, 2, milliseconds) < 0) continue;
    // True both when the gate opened and when the time ran out; a hang-up wins even if the gate
    // opened too.
    return sources[0].revents == 0 || note_hang_up();
  }

  bool say(std::string_view bytes) const {
    while (!bytes.empty()) {
      // Sends without blocking, so that a full buffer shows up as EAGAIN. MSG_NOSIGNAL turns a
      // closed connection into an error instead of a signal that would end the process.
      const ssize_t size = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
      if (size < 0 && errno != EAGAIN) return note_hang_up();
      if (size < 0) {
        pollfd room{socket, POLLOUT, 0};
        // No room for 300 ms counts as a client that has stopped reading. That is noted, and then
        // the wait goes on without limit until there is room or the connection fails.
        if (poll(&room, 1, 300) == 0) {
          request->stopped_reading_.cancel();
          poll(&room, 1, -1);
        }
        continue;
      }
      // Counts what the socket has accepted, head and chunk framing included, not what the client
      // has read.
      request->bytes_sent_ += static_cast<size_t>(size);
      bytes.remove_prefix(static_cast<size_t>(size));
    }
    return true;
  }

  std::string head_of(const Reply& reply) {
    std::string head = fmt::format("HTTP/1.1 {} Scripted\r\n", reply.status);
    for (const auto& [name, value] : reply.headers) head += fmt::format("{}: {}\r\n", name, value);
    // Chunks are used when there are steps and the reply doesn't state its own length. With a
    // Content-Length header the pieces go out bare.
    chunked = !reply.steps.empty() && !reply.headers.has("content-length");
    if (chunked) head += "Transfer-Encoding: chunked\r\n";
    if (reply.steps.empty()) head += "Content-Length: 0\r\n";
    return head + "\r\n";
  }

  bool say_piece(const Reply& reply, std::string_view piece, size_t count = 1) {
    std::string head;
    // Must come before the framing, because head_of() decides whether the reply is chunked. A raw
    // reply gets no head and is never chunked.
    if (!std::exchange(head_sent, true) && !reply.raw) head = head_of(reply);
    std::string framed(piece);
    // "hello" becomes "5\r\nhello\r\n", with the size in hexadecimal. An empty piece stays
    // unframed, as a chunk of size 0 would end the body.
    if (chunked && !piece.empty())
      framed = fmt::format("{:x}\r\n", piece.size()).append(piece).append("\r\n");
    if (!say(head + framed)) return false;
    // Starts at 1, since the first copy went out together with the head.
    for (size_t i = 1; i < count; ++i)
      if (!say(framed)) return false;
    return true;
  }

  bool perform(const Reply& reply, const Step& step) {
    if (const auto* text = std::get_if<std::string>(&step)) return say_piece(reply, *text);
    if (const auto* gate = std::get_if<Gate>(&step)) return wait_for(gate->event_->get());
    if (const auto* pause = std::get_if<std::chrono::milliseconds>(&step))
      return wait_for(-1, static_cast<int>(pause->count()));
    if (const auto* repeat = std::get_if<Repeat>(&step))
      return say_piece(reply, repeat->piece, repeat->count);
    if (const auto* cut = std::get_if<Cut>(&step)) {
      // Without lingering, closing sends a reset.
      const linger at_once{.l_onoff = cut->reset, .l_linger = 0};
      setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
      return false;
    }
    // Comes back when the client hangs up or the server shuts the socket down, and false either
    // way.
    return wait_for(-1);  // Silence
  }

  bool send_reply(const Reply& reply) {
    for (const Step& step : reply.steps)
      if (!perform(reply, step)) return false;
    // Sends the head when no step has done so, as in a reply without steps or with nothing but
    // pauses.
    if (!head_sent && !say_piece(reply, "")) return false;
    if (chunked && !say("0\r\n\r\n")) return false;
    // The connection serves another request unless the reply was raw or says "Connection: close".
    return !reply.raw && !equals_ignoring_ascii_case(reply.headers.get("connection"), "close");
  }
};

struct ModelServer::Impl {
  struct State {
    SharedDescriptor listener;  // null while connections are refused
    std::vector<std::weak_ptr<const Descriptor>> connections;
    std::vector<std::shared_ptr<RecordedRequest>> requests;
    bool stopping = false;
  };

  const Handler handler;
  const SharedDescriptor reservation;  // keeps the port ours while nobody listens
  // Depends on the reservation, which therefore has to be declared before it.
  const uint16_t port = port_of(reservation->get());
  mutable std::mutex mutex;
  mutable std::condition_variable request_came;
  State state;  // guarded by the mutex
  // Declared last and so destroyed first, while the mutex, the state and the handler that its
  // tasks use still exist.
  TaskGroup tasks;

  Impl(Handler handler, uint16_t port) : handler(std::move(handler)), reservation(bind_port(port)) {
    listen_again();
  }
  ~Impl() {
    std::lock_guard lock(mutex);
    state.stopping = true;
    // Shutting down wakes the tasks blocked in accept, recv or poll, while the descriptors stay
    // valid until their last owner lets go. The lock ends with this body, before the tasks are
    // destroyed, as they may need it to finish.
    if (state.listener) shutdown(state.listener->get(), SHUT_RDWR);
    for (const auto& connection : state.connections)
      if (const SharedDescriptor open = connection.lock()) shutdown(open->get(), SHUT_RDWR);
  }

  void listen_again() {
    std::lock_guard lock(mutex);
    // Calling this while already listening changes nothing.
    if (state.listener) return;
    state.listener = bind_port(port);
    if (listen(state.listener->get(), SOMAXCONN) != 0) throw std::runtime_error(std::strerror(errno));
    (void)tasks.start("model server", [this, listener = state.listener] { accept_on(listener); });
  }

  void stop_listening() {
    std::lock_guard lock(mutex);
    // Makes the pending accept fail, which ends its task and releases the listener. Connections
    // already accepted go on.
    if (state.listener) shutdown(state.listener->get(), SHUT_RDWR);
    state.listener = nullptr;
  }

  void accept_on(const SharedDescriptor& listener) {
    while (true) {
      const int accepted = accept4(listener->get(), nullptr, nullptr, SOCK_CLOEXEC);
      if (accepted < 0) return;
      std::lock_guard lock(mutex);
      const SharedDescriptor connection = own(accepted);
      // A connection accepted just as the server stops would miss the shutdown in the destructor,
      // so it is dropped here, which closes it.
      if (state.stopping) return;
      const size_t number = state.connections.size();
      // The list holds weak pointers, so a connection closes when its task ends. Entries aren't
      // removed, which keeps the numbers unique: 0, 1, 2 in order of acceptance.
      state.connections.push_back(connection);
      (void)tasks.start("model reply", [this, connection, number] { serve(connection, number); });
    }
  }

  void serve(const SharedDescriptor& connection, size_t number) {
    const int yes = 1;
    // Sends small pieces at once instead of letting the system hold them back to join them.
    setsockopt(connection->get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    // Outlives the single exchanges, so bytes read too early reach the next one.
    std::string unread;
    while (true) {
      Exchange exchange{connection->get(), unread};
      if (!exchange.read_request()) return;
      exchange.request->connection = number;
      {
        std::lock_guard lock(mutex);
        // Recorded before the handler is asked, so a caller can see the request while its reply is
        // still held at a gate. The connection number is set before that, as others may read it
        // from here on.
        state.requests.push_back(exchange.request);
      }
      request_came.notify_all();
      if (!exchange.send_reply(handler(*exchange.request))) return;
    }
  }
};

ModelServer::ModelServer(Handler handler, uint16_t port)
    : impl_(std::make_unique<Impl>(std::move(handler), port)) {}
ModelServer::ModelServer(Reply reply)
    : ModelServer([reply = std::move(reply)](const RecordedRequest&) { return reply; }) {}
ModelServer::~ModelServer() = default;

std::string ModelServer::url(std::string_view path) const {
  return fmt::format("http://127.0.0.1:{}{}", impl_->port, path);
}

void ModelServer::refuse_connections() {
  impl_->stop_listening();
}

void ModelServer::accept_connections() {
  impl_->listen_again();
}

// Counts from 0 over all connections, in the order of recording: request(2) waits until three have
// come. After 30 seconds without it the result is null.
std::shared_ptr<const RecordedRequest> ModelServer::request(size_t index) const {
  std::unique_lock lock(impl_->mutex);
  const auto& requests = impl_->state.requests;
  const auto came = [&] { return requests.size() > index; };
  return impl_->request_came.wait_for(lock, std::chrono::seconds(30), came) ? requests[index] : nullptr;
}

size_t ModelServer::request_count() const {
  std::lock_guard lock(impl_->mutex);
  return impl_->state.requests.size();
}

}  // namespace corvid::test
