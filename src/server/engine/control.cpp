/*
 * Receives the extension's answers on a loopback port and hands each to the request that waits for
 * it. A request enters its id in the shared Replies when it is created; one task polls the port
 * and its connections, checks the token, splits the bytes into lines and delivers the responses by
 * id. Only that task touches the poller and the callers, while other threads meet it through
 * Replies. Closing ends the task first and then fails whoever still waits.
 */
#include "server/engine/control.h"

#include <cerrno>
#include <map>

#include "base/ids.h"
#include "base/line_splitter.h"
#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "core/replies.h"
#include "os/poller.h"
#include "os/socket.h"
#include "server/engine/engine_state.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

const Error disconnected{"corvid agent extension disconnected"};
constexpr auto time_for_token = 5s;
// Bounds what is kept for a connection that hasn't shown the token yet.
constexpr size_t longest_first_line = 4096;
constexpr size_t longest_line = 16'777'215;

// A line without a text id, or of another type than "response", is dropped without a word.
void deliver(Replies& replies, const Json& line) {
  const auto id = string_member(line, "id");
  if (id && string_member(line, "type") == "response") replies.answer(std::string(*id), line);
}

// Whoever has connected to the port. Nothing counts before the token, which is the first line.
class Caller {
 public:
  // The token and the replies are held by reference. They belong to the listener, whose task drops
  // the callers before it ends.
  Caller(Descriptor socket, const std::string& token, Replies& replies)
      : socket_(std::move(socket)), token_(token), replies_(replies) {}

  /// When the token must have come; nothing once it has.
  std::optional<Clock::time_point> deadline() const {
    return known_ ? std::nullopt : std::optional(deadline_);
  }

  /// Takes what has arrived. False when the connection is over.
  bool read() {
    char buffer[8192];
    const int64_t size = receive_some(socket_.get(), buffer);
    // EAGAIN means that nothing more has arrived yet, and the connection goes on. Any other error
    // ends it.
    if (size < 0) return errno == EAGAIN;
    if (size == 0) lines_.finish();
    return size > 0 && take({buffer, static_cast<size_t>(size)});
  }

 private:
  bool take(std::string_view bytes) {
    if (!known_) {
      // The first line may come in pieces and is gathered until its newline. With 3000 bytes and
      // no newline the caller is kept; 2000 more make 5000, above the limit of 4096, and it is
      // dropped.
      const size_t end = bytes.find('\n');
      first_line_ += bytes.substr(0, end);
      if (first_line_.size() > longest_first_line) return false;
      if (end == bytes.npos) return true;
      // What is no JSON becomes null, which has no token, and so fails like a wrong one. There is
      // no second try on the same connection.
      const Json line = parse_json(first_line_).value_or(nullptr);
      // The time of this comparison doesn't tell how much of a wrong token was right.
      known_ = equals_in_constant_time(string_member(line, "token").value_or(""), token_);
      if (!known_) return false;
      // The same bytes may already hold answers behind the token line, and these go on to the
      // splitter.
      bytes.remove_prefix(end + 1);
    }
    lines_.add(bytes);
    // Looked at after add(), because take_line sets it while the bytes are being split.
    return !broken_;
  }

  void take_line(std::string_view line) {
    // Bytes that aren't UTF-8 end the connection, and later lines of the same read are ignored.
    // Text that merely isn't JSON is skipped, and the connection stays.
    if (!is_utf8(line)) broken_ = true;
    if (broken_) return;
    if (const auto json = parse_json(line)) deliver(replies_, *json);
  }

  const Descriptor socket_;
  const std::string& token_;
  Replies& replies_;
  // Counted from the moment of connecting, so sending the first line slowly gains no time.
  const Clock::time_point deadline_ = Clock::now() + time_for_token;
  std::string first_line_;
  bool known_ = false;
  bool broken_ = false;  // what follows is no text either
  // The callback holds `this`, so a Caller must stay where it was built. The map constructs it in
  // place and never moves it.
  LineSplitter lines_{longest_line, [this](std::string_view line) { take_line(line); },
                      [] { log_warn("corvid::nimbo_rpc", "control line limit exceeded"); }};
};

}  // namespace

class ControlRequest::Impl {
 public:
  Impl(std::shared_ptr<Replies> replies, std::string id, std::string method)
      : replies_(std::move(replies)), id_(std::move(id)), method_(std::move(method)) {}
  // Takes the entry back, or an answer that nobody fetches would keep its place.
  ~Impl() {
    if (reply_) replies_->withdraw(id_, *reply_);
  }

  const std::string& id() const { return id_; }
  Result<Json> wait(std::chrono::nanoseconds timeout, const CancelToken& cancel) const {
    if (!reply_) return std::unexpected(disconnected);
    // An answer comes before everything else. Without one, the token tells a cancelled wait from
    // one whose time ran out.
    if (auto answer = replies_->wait(id_, *reply_, timeout, cancel)) return *std::move(answer);
    if (cancel.cancelled()) return fail_cancelled();
    return fail(ErrorKind::timed_out, "{} timed out", method_);
  }

 private:
  const std::shared_ptr<Replies> replies_;
  const std::string id_, method_;
  // Declared last, as it needs replies_ and id_ to be initialized. Registering here, before the
  // caller can learn the id and send the question, means that a quick answer finds its entry even
  // if wait() comes later. It is empty once the replies have been closed.
  const std::optional<Replies::Reply> reply_ = replies_->await(
      id_, [](const Json& line) { return read_response(line, "corvid agent extension command failed"); });
};

ControlRequest::ControlRequest(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
// Defaulted here and not in the header, because unique_ptr needs the complete Impl to destroy it.
ControlRequest::ControlRequest(ControlRequest&&) noexcept = default;
ControlRequest::~ControlRequest() = default;

const std::string& ControlRequest::id() const {
  return impl_->id();
}
Result<Json> ControlRequest::wait(std::chrono::nanoseconds timeout, const CancelToken& cancel) const {
  return impl_->wait(timeout, cancel);
}

class ControlListener::Impl {
 public:
  explicit Impl(Descriptor listener)
      : listener_(std::move(listener)), address_(local_address(listener_).text) {
    poller_.watch(listener_.get(), true, false);
  }
  // Runs again after an explicit close(), so each step there must bear being repeated.
  ~Impl() { close(); }
  Result<> start() {
    return task_.start("engine control", [this] { serve(); });
  }

  const std::string& address() const { return address_; }
  const std::string& token() const { return token_; }

  const std::shared_ptr<Replies>& replies() const { return replies_; }
  std::string next_id() { return fmt::format("control-{}", next_id_++); }

  // The order matters: once the task is over, the port and the connections are closed and no
  // answer can be delivered. Only then do the waiting requests learn of the end.
  void close() {
    task_.cancel();
    task_.wait();
    replies_->close(disconnected);
  }

 private:
  void serve() {
    // The poller doesn't know of the cancellation. Without the wake, close() could wait for as
    // long as no connection stirs.
    const OnCancel wake(task_.token(), [this] { poller_.wake(); });
    while (!task_.token().cancelled()) {
      for (const Poller::Ready& ready : poller_.wait(hang_up_on_silent())) {
        if (ready.descriptor == listener_.get())
          accept();
        else if (!callers_.at(ready.descriptor).read())
          hang_up(ready.descriptor);
      }
    }
    // Done by the task itself, so everything is closed by the time close() has waited for it.
    callers_.clear();
    listener_.close();
  }

  void accept() {
    Descriptor socket = accept_client(listener_.get());
    // Read before the socket is moved away, since the number is the key in the map and in the
    // poller.
    const int number = socket.get();
    if (socket) {
      callers_.try_emplace(number, std::move(socket), token_, *replies_);
      poller_.watch(number, true, false);
    } else if (errno != EAGAIN) {
      // Without a free descriptor it would fail again at once.
      task_.token().sleep_for(100ms);
    }
  }

  void hang_up(int socket) {
    // Forgotten while it is still open: erasing closes the descriptor, and the system may then
    // give its number to a new connection.
    poller_.forget(socket);
    callers_.erase(socket);
  }

  // Returns when the time of the next one is over.
  std::optional<Clock::time_point> hang_up_on_silent() {
    std::optional<Clock::time_point> next;
    for (auto place = callers_.begin(); place != callers_.end();) {
      // Steps on before hang_up erases this entry, which leaves the map's other iterators valid.
      const auto& [socket, caller] = *place++;
      const auto deadline = caller.deadline();
      if (deadline && *deadline <= Clock::now())
        hang_up(socket);
      else if (deadline && (!next || *deadline < *next))
        next = deadline;
    }
    // With callers that have two and four seconds left, this is the time of the first. It is empty
    // when nobody owes a token, and then the poller gets no deadline.
    return next;
  }

  Descriptor listener_;
  const std::string address_;
  const std::string token_ = random_uuid();
  // Shared, because a ControlRequest may outlive the listener and still asks it for its answer.
  const std::shared_ptr<Replies> replies_ = std::make_shared<Replies>();
  // Atomic, since requests may begin on several threads at once and must not share an id.
  std::atomic<uint64_t> next_id_ = 1;
  // The task's own.
  Poller poller_;
  std::map<int, Caller> callers_;
  TaskGroup task_;
};

Result<std::unique_ptr<ControlListener>> ControlListener::open() {
  auto impl = std::make_unique<Impl>(TRY(listen_on("127.0.0.1", 0)));
  // The task holds the address of the Impl, which is already on the heap, so handing on the
  // pointer doesn't disturb it.
  TRY(impl->start());
  // The constructor is private, out of reach for make_unique.
  return std::unique_ptr<ControlListener>(new ControlListener(std::move(impl)));
}
ControlListener::ControlListener(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
ControlListener::~ControlListener() = default;

const std::string& ControlListener::address() const {
  return impl_->address();
}
const std::string& ControlListener::token() const {
  return impl_->token();
}
// The method's name isn't sent from here. It only serves the message of a timeout.
ControlRequest ControlListener::begin_request(std::string method) {
  return ControlRequest(
      std::make_unique<ControlRequest::Impl>(impl_->replies(), impl_->next_id(), std::move(method)));
}
void ControlListener::close() {
  impl_->close();
}

}  // namespace corvid::server
