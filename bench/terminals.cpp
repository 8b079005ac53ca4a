// What a terminal costs when somebody follows it, beside socat, which carries one over TCP.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/text.h"
#include "bench/measurement.h"
#include "os/process.h"
#include "os/socket.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

using namespace std::chrono_literals;

/// A connection that shows the terminal, in whatever form.
class View {
 public:
  explicit View(uint16_t port) {
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    // Whoever listens may need a moment to start, so this tries again each millisecond, without a
    // limit. Each try takes a new socket, since one whose connect has failed can't be relied on
    // for another. usleep() gives 0 when it has slept, which keeps the loop going.
    do socket_ = Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    while (connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 &&
           usleep(1000) == 0);
    const int on = 1;
    // Without this, single keys could be held back to be sent together, and the wait would be
    // measured instead of the terminal.
    setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }

  void send(std::string_view bytes) const { write_all(socket_, bytes).value(); }
  // Reads until the text has come and drops everything up to there, including what arrived behind
  // it in the same read. What a caller still needs must therefore not follow the text closely.
  void read_until(std::string_view text) {
    std::string newest;
    while (!newest.contains(text)) {
      // Keeps as many bytes from the end as the text has, so that a text split between two reads
      // is still found: with "READY", a read that ends in "REA" joins the next that begins with
      // "DY". Everything older goes, so 100 MB of output don't pile up.
      newest.erase(0, newest.size() - std::min(newest.size(), text.size()));
      const size_t kept = newest.size();
      newest.resize(kept + 65'536);
      const int64_t size = receive_some(socket_.get(), std::span(newest).subspan(kept));
      // Zero means that the other side has closed the connection, less than zero that reading
      // failed. Both would otherwise loop for ever.
      if (size <= 0) throw std::runtime_error("the terminal has gone");
      newest.resize(kept + static_cast<size_t>(size));
    }
  }

 private:
  Descriptor socket_;
};

// A derived constructor has to set both the view and the process: view() doesn't check that there
// is one.
class Terminal {
 public:
  virtual ~Terminal() = default;
  virtual void type(std::string_view text) = 0;
  View& view() { return *view_; }
  double processor_time() const { return bench::processor_time(process_); }

 protected:
  std::optional<View> view_;
  int process_ = 0;
};

class Socat final : public Terminal {
 public:
  Socat() {
    // Port 0 lets the system choose a free one. The listener is a temporary that ends with this
    // statement, which leaves the port to socat.
    const uint16_t port = local_address(listen_on("127.0.0.1", 0).value()).port;
    const ProcessCommand command{
        .program = "socat",
        .arguments = {fmt::format("TCP-LISTEN:{},bind=127.0.0.1,reuseaddr,nodelay", port),
                      "EXEC:bash --norc -i,pty,setsid,ctty,stderr"}};
    socat_ = ChildProcess::start(command, {}).value();
    process_ = socat_->id();
    // Socat may not listen yet; the view keeps trying until it does.
    view_.emplace(port);
  }
  void type(std::string_view text) override { view_->send(text); }

 private:
  std::optional<ChildProcess> socat_;
};

/// A terminal of the real program, as a page follows it.
class Ours final : public Terminal {
 public:
  Ours() {
    process_ = program_.id();
    const std::string folder = program_.home();
    program_.post("/api/cwd/validate", {{"cwd", folder}});
    const Json answer = program_.post("/api/terminal", {{"cwd", folder}, {"id", id}}).json();
    // An error comes as JSON without an id, and its text is passed on in the exception.
    if (!find_member(answer, "id")) throw std::runtime_error(write_json(answer));
    const std::string address = program_.url();
    // Takes the number behind the last colon: an address that ends in ":8080" gives 8080.
    view_.emplace(static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1))));
    view_->send(
        "GET /api/stream HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
        "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    send({{"op", "sub"}, {"id", 1}, {"channel", channel}});
    // The answer to the upgrade is read and dropped on the way here. From now on the terminal's
    // output comes to this view.
    view_->read_until("sub_ok");
  }
  void type(std::string_view text) override {
    send({{"op", "cmd"}, {"channel", channel}, {"payload", {{"type", "input"}, {"data", text}}}});
  }

 private:
  static constexpr const char* id = "0123456789abcdef0123456789abcdef";
  // The channel ends in the id above, so the two must be changed together.
  static constexpr const char* channel = "terminal:0123456789abcdef0123456789abcdef";

  void send(const Json& frame) const {
    const std::string text = write_json(frame);
    // A final text frame in the form with a length of two bytes, the high one first: 300 bytes are
    // written as 1 and 44. A text must therefore stay below 65,536 bytes.
    std::string bytes{'\x81', '\xfe', static_cast<char>(text.size() >> 8), static_cast<char>(text.size())};
    view_->send(bytes.append(4, '\0').append(text));
  }

  // The shell is set to bash because socat runs bash too.
  const test::Program program_{{.environment = {{"CORVID_TERMINAL_SHELL", "bash"}}}};
};

/// Microseconds from a key until it is shown.
double time_of_key(Terminal& terminal) {
  // Nothing else is shown that holds these letters.
  terminal.type("stty -echo; PS1=; echo REA''DY; stty echo; cat >/dev/null\n");
  // The quotes inside the word keep the echo of the typed line from matching: it shows REA''DY,
  // and only the output of the command shows READY.
  terminal.view().read_until("READY");
  // READY is printed before echo is on again and cat runs, so both get time to happen before the
  // first key.
  std::this_thread::sleep_for(200ms);
  // No line break is typed, so the keys gather in one line of input; 2,000 stay below the 4,095
  // characters that Linux keeps for a line. The echo comes from the terminal itself, as cat writes
  // to /dev/null.
  return median(2000, [&] {
    const Stopwatch watch;
    terminal.type("Q");
    terminal.view().read_until("Q");
    return watch.milliseconds() * 1000;
  });
}

struct Flood {
  double milliseconds, processor_time;
};

Flood flood(Terminal& terminal) {
  terminal.type("stty -echo; PS1=; echo REA''DY\n");
  terminal.view().read_until("READY");
  // Taken after READY, so that starting the shell and connecting don't count.
  const double before = terminal.processor_time();
  const Stopwatch watch;
  terminal.type(
      "yes 0123456789012345678901234567890123456789012345678901234567 | head -c 100000000; echo EN''D\n");
  terminal.view().read_until("END");
  // Braces evaluate from left to right, so the watch is read before the processor time is asked
  // for.
  return {watch.milliseconds(), terminal.processor_time() - before};
}

/// The middle one of three terminals.
template <class T>
double measure(double Flood::* figure) {
  return median(3, [&] {
    // Each run gets a fresh terminal, and with it a fresh process on either side.
    T terminal;
    return flood(terminal).*figure;
  });
}

// The pointer to a member chooses which figure of a flood is used; the other is thrown away, so
// the two registrations below each run floods of their own.
Figures compare(double Flood::* figure) {
  return {.ours = measure<Ours>(figure), .peer = measure<Socat>(figure)};
}

const Registration key({
    .name = "terminal-key",
    .work = "a key and its echo through the stream",
    .unit = "µs",
    .peer = "socat",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure =
        [] {
          Ours ours;
          Socat socat;
          return Figures{.ours = time_of_key(ours), .peer = time_of_key(socat)};
        },
});

const Registration output_time({
    .name = "terminal-output",
    .work = "100 MB of a terminal's output with one page following",
    .unit = "ms",
    .peer = "socat",
    .aim = {Aim::Kind::at_most_times_peer, 1.2},
    .measure = [] { return compare(&Flood::milliseconds); },
});

const Registration output_cost({
    .name = "terminal-output-cpu",
    .work = "the same",
    .unit = "ms of CPU",
    .peer = "socat",
    .aim = {Aim::Kind::at_most_times_peer, 1.5},
    .measure = [] { return compare(&Flood::processor_time); },
});

}  // namespace
}  // namespace corvid::bench
