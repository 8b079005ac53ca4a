/*
 * Binds a socket, spreads the accepted connections over at most four I/O threads and ends them in
 * steps. The accept loop lives on the first thread's context and waits there either for the
 * listener or for a retry timer. `draining` lets the listener be closed only once, and `stopped`
 * keeps the destructor from cutting again after `stop`. A full end closes the listener, stops the
 * connections, waits for them, cuts what is left and then waits for the handlers.
 */
#include "http/server.h"

#include <boost/asio/post.hpp>

#include "base/log.h"
#include "http/connection.h"
#include "http/io_thread.h"
#include "os/socket.h"

namespace corvid::http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr size_t most_threads = 4;

}  // namespace

// Accepts on the first I/O thread and deals the connections out to all of them.
struct Server::Impl {
  Impl(ServerOptions options, Descriptor socket)
      : core(std::make_shared<ServerCore>(std::move(options))), address(local_address(socket)) {
    // `hardware_concurrency` may answer 0 when it knows nothing, which becomes 1 here; 16 cores
    // give 4.
    const size_t threads = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, most_threads);
    while (core->threads.size() < threads) core->threads.push_back(std::make_unique<IoThread>());
    listener.emplace(core->threads[0]->context(), asio::ip::tcp::v4(), socket.release());
    accept_retry.emplace(core->threads[0]->context());
  }

  void accept();
  void accept_later(std::string_view reason);
  void wait_for_clients();
  void stop_accepting();
  void cut();

  const std::shared_ptr<ServerCore> core;
  const SocketAddress address;
  std::optional<asio::ip::tcp::acceptor> listener;
  std::optional<asio::steady_timer> accept_retry;
  // Needs no lock: `accept` alone touches it, and that runs on the first context.
  size_t next_thread = 0;
  bool stopped = false;
  TaskGroup io;
};

// Closing the listener ends this wait with an error, and then nothing waits again.
void Server::Impl::wait_for_clients() {
  listener->async_wait(listener->wait_read, [this](const boost::system::error_code& error) {
    if (!error) accept();
  });
}

// Takes clients until none is left, then `errno` tells why. After EAGAIN, or when a single attempt
// failed, the listener can be waited for again. With any other error, such as too many open files,
// it would stay readable and the loop would spin, so the timer takes over.
void Server::Impl::accept() try {
  while (Descriptor client = accept_client(listener->native_handle())) {
    // With four threads, the clients 0 to 5 go to the threads 0, 1, 2, 3, 0 and 1.
    IoThread& thread = *core->threads[next_thread++ % core->threads.size()];
    asio::ip::tcp::socket socket(thread.context(), asio::ip::tcp::v4(), client.release());
    asio::post(thread.context(), [this_core = core.get(), &thread, socket = std::move(socket)]() mutable {
      std::make_shared<Connection>(*this_core, thread, std::move(socket))->serve();
    });
  }
  if (errno == EAGAIN || errno == ECONNABORTED || errno == EINTR) return wait_for_clients();
  accept_later(std::strerror(errno));
} catch (const std::exception& error) {
  accept_later(error.what());
}

void Server::Impl::accept_later(std::string_view reason) {
  log_error("http::server", "Can't accept connections", {{"error", reason}});
  accept_retry->expires_after(100ms);
  accept_retry->async_wait([this](const boost::system::error_code& error) {
    if (!error) accept();
  });
}

void Server::Impl::stop_accepting() {
  if (core->draining.exchange(true)) return;
  // The accept loop uses listener and timer on this context, so they are closed there and not in
  // the caller's thread.
  asio::post(core->threads[0]->context(), [this] {
    boost::system::error_code ignored;
    listener->close(ignored);
    accept_retry->cancel();
  });
}

void Server::Impl::cut() {
  for (const auto& thread : core->threads) {
    thread->for_each_connection(&ClientSocket::close);
    thread->finish();
  }
  io.wait();
  stopped = true;
}

Server::Server(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}

Result<std::unique_ptr<Server>> Server::start(ServerOptions options) {
  Descriptor socket = TRY(listen_on(options.host, options.port));
  std::unique_ptr<Server> server(new Server(std::make_unique<Impl>(std::move(options), std::move(socket))));
  Impl& impl = *server->impl_;
  impl.wait_for_clients();
  // When a thread can't start, `TRY` returns and the destructor of `server` undoes what has begun.
  // The reference to the element holds because `threads` doesn't grow after the constructor.
  for (const auto& thread : impl.core->threads) TRY(impl.io.start("http", [&thread] { thread->run(); }));
  return server;
}

Server::~Server() {
  if (impl_->stopped) return;
  impl_->stop_accepting();
  impl_->cut();
  impl_->core->handlers.wait();
}

uint16_t Server::port() const {
  return impl_->address.port;
}
std::string Server::address() const {
  return impl_->address.text;
}

void Server::stop_accepting() {
  impl_->stop_accepting();
}

bool Server::drain(std::chrono::milliseconds grace) {
  impl_->stop_accepting();
  for (const auto& thread : impl_->core->threads) thread->for_each_connection(&ClientSocket::close_if_idle);
  return impl_->core->open.wait_for_none(grace);
}

bool Server::stop(std::chrono::milliseconds grace) {
  if (impl_->stopped) return true;
  impl_->stop_accepting();
  for (const auto& thread : impl_->core->threads) thread->for_each_connection(&ClientSocket::stop);
  // The result doesn't matter here: the cut follows either way.
  impl_->core->open.wait_for_none(grace);
  impl_->cut();
  // A moment more for those that the cut has just woken.
  if (impl_->core->handlers.wait_for(250ms)) return true;
  log_warn("http::server", "Left a handler behind that didn't stop");
  impl_->core->handlers.leave_behind();
  return false;
}

}  // namespace corvid::http
