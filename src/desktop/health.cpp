/*
 * Sends HTTP requests to a server on this machine and sorts what comes back. Both blocking
 * functions go through one helper with a time limit and a size bound; HttpQuestions runs them in
 * tasks and posts each result to the host. The password is read once, in the constructor, and the
 * tasks only read it. A question whose task can't start is still answered, by the same posting.
 */
#include "desktop/health.h"

#include <cstdlib>

#include "base/json.h"
#include "base/text.h"
#include "http/client.h"
#include "http/url.h"
#include "http/wire.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

constexpr size_t longest_answer = 1 << 20;

struct Answer {
  int status;
  std::string body;
};

// A failed send or read leaves through TRY as an error, but any HTTP status counts as an answer,
// so a caller must check for 200 itself.
Result<Answer> ask(const std::string& url, std::chrono::milliseconds limit,
                   const std::optional<std::string>& password, const CancelToken& cancel) {
  http::Headers headers;
  if (password) headers.set("Authorization", "Basic " + base64_encode("nimbo:" + *password));
  http::ClientResponse response = TRY(http::send(
      {.url = url, .headers = std::move(headers), .connect_timeout = limit, .total_timeout = limit}, cancel));
  std::string body = TRY(response.read_all(longest_answer));
  return Answer{response.status(), std::move(body)};
}

// A missing step yields null, which is no whole number, so {"name":"corvid"} counts as 0 files.
uint64_t count_files(const Json& health) {
  return whole_number(member_or_null(member_or_null(health, "assets"), "files")).value_or(0);
}

}  // namespace

HealthOutcome probe_server_health(const std::string& address, const std::optional<std::string>& password,
                                  Language language, const CancelToken& cancel) {
  const auto url = http::parse_url("http://" + address + "/api/health");
  // The port must be written out and the host must be loopback. Both are checked before the
  // request goes out, as it may carry the password.
  if (!url || url->port.empty() || !http::is_loopback(*url))
    return Failed{texts::invalid_address.fill(language, address)};
  const auto answer = ask(url->text, 600ms, password, cancel);
  // A refused connection or a timeout may pass, unlike the wrong status or foreign body below.
  if (!answer) return NotReady{};
  if (answer->status != 200)
    return Failed{texts::bad_health.fill(
        language, fmt::format("HTTP/1.1 {} {}", answer->status, http::status_reason(answer->status)))};
  const auto health = parse_json(answer->body);
  if (!health || string_member(*health, "name") != "corvid")
    return Failed{std::string(texts::foreign_program.in(language))};
  return Healthy{count_files(*health)};
}

std::optional<std::string> http_get_local(uint16_t port, const LocalQuestion& question,
                                          const std::optional<std::string>& password,
                                          const CancelToken& cancel) {
  auto answer =
      ask(fmt::format("http://127.0.0.1:{}{}", port, question.path), question.patience, password, cancel);
  if (!answer || answer->status != 200) return std::nullopt;
  return std::move(answer->body);
}

HttpQuestions::HttpQuestions(ShellHost& host, uint16_t port, Language language)
    : host_(host), port_(port), language_(language) {
  const char* password = std::getenv("NIMBO_WEB_PASSWORD");
  // An unset, empty or non-UTF-8 value leaves password_ without a value, and ask() then adds no
  // Authorization header.
  if (password && *password && is_utf8(password)) password_ = password;
}

void HttpQuestions::health(const std::string& address, std::function<void(HealthOutcome)> on_answer) {
  // The task may outlive this call, so it copies address and on_answer. It reaches the fields
  // through this; tasks_ is declared last and so is destroyed before them.
  const auto asked = tasks_.start("ask for health", [this, address, on_answer] {
    HealthOutcome outcome = probe_server_health(address, password_, language_, tasks_.token());
    host_.post([on_answer, outcome = std::move(outcome)] { on_answer(outcome); });
  });
  if (!asked) host_.post([on_answer] { on_answer(NotReady{}); });
}

void HttpQuestions::get(const LocalQuestion& question,
                        std::function<void(std::optional<std::string>)> on_answer) {
  const auto asked = tasks_.start("ask server", [this, question, on_answer] {
    auto body = http_get_local(port_, question, password_, tasks_.token());
    host_.post([on_answer, body = std::move(body)] { on_answer(body); });
  });
  if (!asked) host_.post([on_answer] { on_answer(std::nullopt); });
}

}  // namespace corvid::desktop
