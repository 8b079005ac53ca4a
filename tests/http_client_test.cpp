/*
 * Runs the HTTP client over real connections to servers on this machine and checks what arrives at
 * both ends. `send` returns as soon as the head of a response is there, or with an error; the body
 * is then pulled piece by piece, so a failure can show up in either step. Scripted servers use
 * gates and silences to fix the order of events. Look-ups pass through a replacement of
 * `getaddrinfo` that settles names under `.test` itself. Proxy settings hold for the whole
 * process, so a test that changes them has to put them back.
 */
#include "http/client.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <openssl/ssl.h>

#include <thread>

#include "base/task.h"
#include "http/compress.h"
#include "http/proxy.h"
#include "http/server.h"
#include "os/ip_address.h"
#include "support/model_server.h"

namespace {

/// Fires when somebody looks up "slow.test". That look-up takes an hour.
const corvid::CancelToken slow_look_up_began;

}  // namespace

// Takes the place of the C library's function, for libcurl as well: no test asks a real name server.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result) {
  using Function = decltype(&getaddrinfo);
  // Finds the next definition after this one, which is the C library's. A plain call by name would
  // come back here without end.
  static const auto real = reinterpret_cast<Function>(dlsym(RTLD_NEXT, "getaddrinfo"));
  const std::string_view host = name ? name : "";
  if (host == "slow.test") {
    // The token serves as a signal here: it tells the waiting test that the look-up has begun. The
    // sleep after it can't be interrupted, so the client must be able to leave this thread behind.
    slow_look_up_began.cancel();
    std::this_thread::sleep_for(std::chrono::hours(1));
  }
  if (host == "far.test") return real("127.0.0.1", service, hints, result);  // as it says itself
  // Other names under `.test` fail at once, while "localhost" and plain addresses take the real
  // way. A null name is compared as an empty one but passed on as null.
  return host.ends_with(".test") ? EAI_NONAME : real(name, service, hints, result);
}

namespace corvid::http {
namespace {

using namespace std::literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const CancelToken& never = CancelToken::none();

// The developer's own proxy has no place here.
const bool environment_is_clean = [] {
  for (const char* name :
       {"http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
    unsetenv(name);
  return !has_env_proxy();
}();

// Takes the result of `send` as well as that of a read. Success becomes a text too, so that a
// failed comparison can be printed.
std::string error_of(const auto& result) {
  return result ? "no error" : result.error().message;
}

TEST(Client, StreamsWhileTheServerStillSpeaks) {
  test::Gate gate;
  // "two" is held back until the gate opens. A client that waited for the whole body would never
  // return from `send` or from the first read.
  test::ModelServer server({.status = 201, .headers = {{"X-Reply", "a b"}}, .steps = {"one", gate, "two"}});
  const auto body = std::make_shared<const std::string>(3'000'000, 'x');
  auto response = send({.method = "POST",
                        .url = server.url("/v1?a=b"),
                        .headers = {{"X-Second", ""}, {"Accept", "text/plain"}, {"X-Second", "2"}},
                        .body = body},
                       never);
  ASSERT_TRUE(response) << error_of(response);
  EXPECT_EQ(response->status(), 201);
  EXPECT_EQ(response->headers().get("x-reply"), "a b");
  EXPECT_EQ(response->read(), "one");
  gate.open();
  EXPECT_EQ(response->read_all(100), "two");

  const auto request = server.request(0);
  EXPECT_EQ(request->method + " " + request->target, "POST /v1?a=b");
  EXPECT_EQ(request->body, *body);
  const std::string address = server.url("").substr(7);
  // The list is complete: the client adds nothing but Host and Content-Length. Order and repeated
  // names are kept, and an empty value is sent as a bare "X-Second:" and not dropped.
  EXPECT_THAT(request->header_lines, ElementsAre("Host: " + address, "X-Second:", "Accept: text/plain",
                                                 "X-Second: 2", "Content-Length: 3000000"));
}

TEST(Client, RefusesHeadersThatWouldBreakTheRequestAndKeepsTheirValuesSecret) {
  // Sent as it is, the value would end its line and begin a header "X" of its own. The message may
  // name the header but not quote the value.
  const auto response = send({.url = "http://127.0.0.1/", .headers = {{"X-Key", "secret\r\nX: y"}}}, never);
  ASSERT_FALSE(response);
  EXPECT_EQ(response.error().kind, ErrorKind::invalid);
  EXPECT_THAT(response.error().message, AllOf(HasSubstr("X-Key"), Not(HasSubstr("secret"))));
}

// Callers decide by these phrases whether to try again.
TEST(Client, NamesTheCauseOfAFailure) {
  using test::Cut, test::Silence;
  struct Case {
    std::vector<test::Step> steps;
    std::string phrase;
  };
  // Each kind of failure comes once before anything was sent and once after "begun", since the
  // first can end `send` and the second ends the read.
  const std::vector<Case> cases{
      {{Cut{}}, "connection lost"},
      {{Cut{.reset = true}}, "connection lost"},
      {{"begun", Cut{}}, "connection lost"},
      {{"begun", Cut{.reset = true}}, "connection lost"},
      {{Silence{}}, "timed out"},
      {{"begun", Silence{}}, "timed out"},
  };
  const auto fetch = [](const std::string& url, std::chrono::milliseconds patience = 60s) {
    auto response = send({.url = url, .request_timeout = patience, .idle_timeout = patience}, never);
    return error_of(response ? response->read_all(100) : std::unexpected(response.error()));
  };
  for (const Case& each : cases) {
    test::ModelServer server({.steps = each.steps});
    // Only the silent servers get the short patience. With it everywhere, a slow machine could
    // turn a lost connection into a time-out.
    EXPECT_THAT(fetch(server.url(), each.phrase == "timed out" ? 500ms : 60s), HasSubstr(each.phrase));
  }
  test::ModelServer server(test::Reply{});
  server.refuse_connections();
  EXPECT_THAT(fetch(server.url()), HasSubstr("connection refused"));
  EXPECT_THAT(fetch("http://nobody.test/"), AllOf(HasSubstr("getaddrinfo"), HasSubstr("nobody.test")));
  server.accept_connections();
  // The same server works again after the refusal, so the earlier failure came from the refused
  // connection and left nothing behind in the client.
  EXPECT_EQ(fetch(server.url()), "no error");
}

TEST(Client, StopsAtOnceWhenCancelled) {
  const auto cancelled_fetch = [](const std::string& url, std::function<void()> wait) {
    const CancelToken token;
    // Declared after the token, so it is destroyed first, while the token its task refers to still
    // exists.
    TaskGroup tasks;
    (void)tasks.start("canceller", [&] {
      wait();
      token.cancel();
    });
    auto response = send({.url = url}, token);
    const auto body = response ? response->read_all(100) : std::unexpected(response.error());
    return body.error().kind;
  };
  // The cancellation waits until the look-up is under way, for at most 30 seconds, so it hits the
  // client in the middle of it.
  EXPECT_EQ(cancelled_fetch("http://slow.test/", [] { slow_look_up_began.sleep_for(30s); }),
            ErrorKind::cancelled);

  // Before the head, and in a silent body. They would hang if that look-up still held up the client.
  for (const std::vector<test::Step>& steps :
       {std::vector<test::Step>{test::Silence{}}, {"a", test::Silence{}}}) {
    test::ModelServer server({.steps = steps});
    EXPECT_EQ(cancelled_fetch(server.url(), [&] { server.request(0); }), ErrorKind::cancelled);
    // A cancelled request has to close its connection. The server would otherwise go on holding
    // one that nobody reads.
    EXPECT_TRUE(server.request(0)->hung_up());
  }
}

TEST(Client, MakesTheServerWaitForASlowReader) {
  const size_t count = 2000;
  test::ModelServer server({.steps = {test::Repeat{std::string(50'000, 'x'), count}}});
  auto response = send({.url = server.url()}, never);
  ASSERT_TRUE(response) << error_of(response);
  EXPECT_TRUE(server.request(0)->stopped_reading());
  // The whole body has 2000 * 50,000 = 100,000,000 bytes. With nobody reading, less than a fifth
  // may have left the server, which bounds what all buffers on the way can hold.
  EXPECT_LT(server.request(0)->bytes_sent(), 20'000'000);
  size_t size = 0;
  while (true) {
    const auto piece = response->read();
    ASSERT_TRUE(piece) << error_of(piece);
    // An empty piece marks the end of the body; an error would have stopped the test above.
    if (piece->empty()) break;
    size += piece->size();
  }
  EXPECT_EQ(size, 50'000 * count);
}

TEST(Client, KeepsManyStreamsApart) {
  constexpr size_t count = 100;
  std::vector<test::Gate> gates(count);
  test::ModelServer server([&](const test::RecordedRequest& request) {
    const std::string name = request.target.substr(1);
    // For "/7" the reply is "a7", then a wait at `gates[7]`, then "7," a thousand times. A mix-up
    // of two streams thus shows in the text itself.
    return test::Reply{.steps = {"a" + name, gates[std::stoul(name)], test::Repeat{name + ",", 1000}}};
  });
  std::vector<ClientResponse> responses;
  for (size_t i = 0; i < count; ++i) {
    auto response = send({.url = server.url("/" + std::to_string(i))}, never);
    ASSERT_TRUE(response) << error_of(response);
    responses.push_back(*std::move(response));
  }
  // Counts from 99 down to 0; the test comes before the decrement, so the unsigned index is never
  // used after wrapping. The streams go on in the reverse of the order in which they began.
  for (size_t i = count; i-- > 0;) {
    EXPECT_EQ(responses[i].read(), "a" + std::to_string(i));
    gates[i].open();
  }
  for (size_t i = 0; i < count; ++i) {
    const std::string body = responses[i].read_all(1 << 20).value_or("");
    // For 42 that is 1000 * (2 + 1) = 3000 bytes. The comma in front of the ending below keeps
    // "142," from passing for "42,".
    EXPECT_EQ(body.size(), 1000 * (std::to_string(i).size() + 1));
    EXPECT_TRUE(body.ends_with("," + std::to_string(i) + ","));
  }
}

TEST(Client, ReusesConnectionsUnlessAResponseWasLetGo) {
  test::ModelServer server([](const test::RecordedRequest& request) {
    if (request.target == "/endless") return test::Reply{.steps = {"a", test::Silence{}}};
    return test::Reply{.steps = {"a"}};
  });
  for (const char* path : {"/", "/endless", "/"}) {
    auto response = send({.url = server.url(path)}, never);
    ASSERT_TRUE(response) << error_of(response);
    EXPECT_EQ(response->read(), "a");
    if (path == "/"sv) {
      // Reading up to the end is what frees the connection for the next request. "/endless" is
      // dropped after its first piece instead, so its connection 0 is closed and the third request
      // opens connection 1.
      EXPECT_EQ(response->read(), "");
    }
  }
  EXPECT_TRUE(server.request(1)->hung_up());
  EXPECT_EQ(server.request(1)->connection, 0);
  EXPECT_EQ(server.request(2)->connection, 1);
}

TEST(Client, GetsOverAConnectionThatTheServerClosedMeanwhile) {
  // Nothing in this reply announces a close, so the client may keep the connection for the next
  // request.
  test::ModelServer server({.steps = {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\na"}, .raw = true});
  // Whether the client notices the close before or after it sends again is a matter of timing, and
  // a single round could miss the harder case.
  for (int i = 0; i < 50; ++i) {
    auto response = send({.method = "POST", .url = server.url()}, never);
    ASSERT_TRUE(response) << error_of(response);
    EXPECT_EQ(response->read_all(10), "a");
  }
}

TEST(Client, ReadsWhatIsCompressedThoughNobodyAskedForIt) {
  const test::ModelServer server({.headers = {{"Content-Encoding", "gzip"}}, .steps = {gzip("plain")}});
  EXPECT_EQ(send({.url = server.url()}, never)->read_all(10), "plain");
  // The client decodes by the header of the reply alone; its own request offered no encoding.
  EXPECT_EQ(server.request(0)->header("accept-encoding"), "");
}

TEST(Client, FollowsRedirectsOnlyWhenAsked) {
  test::ModelServer server([](const test::RecordedRequest& request) {
    if (request.target == "/new") return test::Reply{.steps = {"here"}};
    return test::Reply{.status = 302, .headers = {{"Location", "/new"}}, .steps = {"gone"}};
  });
  auto plain = send({.url = server.url()}, never);
  EXPECT_EQ(plain->status(), 302);
  EXPECT_EQ(plain->read_all(10), "gone");
  auto followed = send({.method = "POST", .url = server.url(), .follow_redirects = true}, never);
  EXPECT_EQ(followed->status(), 200);
  EXPECT_EQ(followed->read_all(10), "here");
  // Request 0 is the plain one, 1 the POST that gets the 302, and 2 the one to "/new", which has
  // turned into a GET.
  EXPECT_EQ(server.request(2)->method, "GET");
}

TEST(Client, LetsNobodyElsewhereNameThisMachine) {
  const test::ModelServer server({.steps = {"here"}});
  // Keeps the colon, as in ":8080", so that it can be put right behind a host.
  const std::string port = server.url("").substr(server.url("").rfind(':'));
  const auto ask = [&](const std::optional<Peer>& named_by, const std::string& host) {
    auto response = send({.url = "http://" + host + port, .named_by = named_by}, never);
    return response ? response->read_all(10).value() : error_of(response);
  };
  const Peer far{.host = "far.test", .address = "192.0.2.1"};
  // Several ways to reach this machine: its loopback address, the unspecified one, an IPv4 address
  // inside an IPv6 one, and a name that only the look-up reveals.
  for (const char* host : {"127.0.0.1", "0.0.0.0", "[::ffff:127.0.0.1]", "far.test"})
    EXPECT_EQ(ask(far, host), "far.test may not send requests to this machine") << host;
  // The refusal comes before anything is sent; an error after the fact would leave a count here.
  EXPECT_EQ(server.request_count(), 0);
  EXPECT_EQ(ask(std::nullopt, "far.test"), "here");
  // This peer was itself reached on this machine, so it may name another place on it, unlike
  // `far`.
  EXPECT_EQ(ask(send({.url = "http://far.test" + port}, never)->peer(), "127.0.0.1"), "here");

  // The whole world, as a proxy sees it.
  const test::ModelServer world(
      {.status = 307, .headers = {{"Location", server.url()}, {"Connection", "close"}}, .steps = {""}});
  // Puts the settings back however the test is left, as they would otherwise reach the tests that
  // follow.
  const struct Reset {
    ~Reset() {
      set_process_http_proxy(std::nullopt);
      unsetenv("no_proxy");
    }
  } reset;
  set_process_http_proxy(world.url());
  // Has the port of the proxy but another host, so it must not be taken for the proxy itself.
  const std::string on_its_port = "http://far.test" + world.url("").substr(world.url("").rfind(':'));
  for (const std::string& url : {std::string("http://far.test/"), on_its_port})
    EXPECT_EQ(error_of(send({.url = url, .follow_redirects = true}, never)),
              "far.test may not send requests to this machine");
  // One request for each URL. The redirect was refused before it was sent, through the proxy or
  // past it.
  EXPECT_EQ(world.request_count(), 2);

  // It is asked without the proxy, which has the same port elsewhere.
  set_process_http_proxy("http://proxy.test" + port);
  setenv("no_proxy", "far.test", 1);
  // Had the proxy been used, the error would be another one, as "proxy.test" can't be looked up.
  EXPECT_EQ(ask(far, "far.test"), "far.test may not send requests to this machine");
}

TEST(Client, LetsWhoeverIsAtThisMachinesAddressNameHisNeighbour) {
  if (own_ipv4_addresses().empty()) GTEST_SKIP() << "this machine is in no network";
  const auto start = [] {
    return Server::start({.host = "0.0.0.0", .handle = [](Request&) { return Response{.body = "here"}; }})
        .value();
  };
  const auto server = start(), login = start();
  for (const std::string& own : own_ipv4_addresses()) {
    const auto ask = [&](const Server& one, const std::optional<Peer>& named_by) {
      return send({.url = fmt::format("http://{}:{}/", own, one.port()), .named_by = named_by}, never);
    };
    Peer neighbour = ask(*server, std::nullopt)->peer();
    EXPECT_TRUE(ask(*login, neighbour));
    // The address is no real one; `is_own` alone decides. It opens this machine's network
    // addresses but not its loopback address.
    neighbour = {.address = "another of this machine", .is_own = true};
    EXPECT_TRUE(ask(*login, neighbour));
    EXPECT_FALSE(
        send({.url = fmt::format("http://127.0.0.1:{}/", login->port()), .named_by = neighbour}, never));
    EXPECT_FALSE(ask(*login, Peer{.host = "far.test"}));
  }
}

template <class T>
auto owned(T* object, void (*free)(T*)) {
  return std::unique_ptr<T, void (*)(T*)>(object, free);
}

/// Speaks TLS on "localhost" with a certificate that only it has signed.
class SelfSignedServer {
 public:
  SelfSignedServer() {
    const auto key = owned(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const auto certificate = owned(X509_new(), X509_free);
    // Valid from now on for an hour, so the only thing wrong with it is who signed it.
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
    X509_set_pubkey(certificate.get(), key.get());
    X509_sign(certificate.get(), key.get(), EVP_sha256());
    SSL_CTX_use_certificate(context_.get(), certificate.get());
    SSL_CTX_use_PrivateKey(context_.get(), key.get());
    // Each accepted connection gets a TLS layer of its own from this one; the 0 makes it the
    // server's side.
    BIO_set_accept_bios(listener_.get(), BIO_new_ssl(context_.get(), 0));
    BIO_do_accept(listener_.get());  // the first call only binds
    (void)tasks_.start("tls server", [this] {
      BIO_do_accept(listener_.get());
      // Takes the accepted connection off the listener, so that each is freed by its own owner.
      const auto connection = owned(BIO_pop(listener_.get()), BIO_free_all);
      BIO_do_handshake(connection.get());
    });
  }
  std::string url() const {
    // The system chose the port, so it is known only after the binding in the constructor.
    return fmt::format("https://localhost:{}/", BIO_get_accept_port(listener_.get()));
  }

 private:
  const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context_ =
      owned(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  const std::unique_ptr<BIO, void (*)(BIO*)> listener_ = owned(BIO_new_accept("127.0.0.1:0"), BIO_free_all);
  // Comes last so that it is destroyed first, while the listener and the context its task uses
  // still exist.
  TaskGroup tasks_;
};

TEST(Client, RefusesACertificateThatNobodyVouchesFor) {
  const SelfSignedServer server;
  // Exactly this: no phrase may suggest another try.
  EXPECT_EQ(error_of(send({.url = server.url()}, never)),
            "the certificate of localhost can't be trusted: self-signed certificate");
}

TEST(Client, TakesTheProxyInForceAndHidesItsPassword) {
  // The connection is closed after the reply, so the second request has to open a new one and
  // meets the refusal.
  test::ModelServer proxy({.headers = {{"Connection", "close"}}, .steps = {"through the proxy"}});
  set_process_http_proxy("http://user:secret@" + proxy.url("").substr(7));
  auto response = send({.url = "http://nobody.test/a"}, never);
  proxy.refuse_connections();
  const auto refused = send({.url = "http://somebody.test/"}, never);
  // Reset before the first ASSERT, which would leave the function and keep the proxy in force for
  // later tests.
  set_process_http_proxy(std::nullopt);

  ASSERT_TRUE(response) << error_of(response);
  EXPECT_EQ(response->read_all(100), "through the proxy");
  // The proxy gets the full URL and looks up the host itself; here the look-up of "nobody.test"
  // would fail.
  EXPECT_EQ(proxy.request(0)->target, "http://nobody.test/a");
  EXPECT_EQ(proxy.request(0)->header("Proxy-Authorization"), "Basic dXNlcjpzZWNyZXQ=");
  EXPECT_THAT(error_of(refused),
              AllOf(HasSubstr("connection refused by the proxy"), Not(HasSubstr("secret"))));
}

// In a process of its own, where no request has begun yet.
TEST(ClientDeathTest, SaysSoWhenNoThreadIsLeftForIt) {
  // This style starts the program anew for the death test, so no thread of the client from an
  // earlier test can serve the request.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto ask_without_threads = [] {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, size_t{1} << 46);  // more than there is
    pthread_setattr_default_np(&attributes);
    // The exit code carries the result out of the child process. Nothing has to listen on this
    // port, as the request fails before it connects.
    std::exit(error_of(send({.url = "http://127.0.0.1:9/"}, never)).starts_with("network error") ? 0 : 1);
  };
  EXPECT_EXIT(ask_without_threads(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace corvid::http
