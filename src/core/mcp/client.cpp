#include "core/mcp/client.h"

#include <set>

#include "base/text.h"
#include "base/version.h"
#include "core/json_child.h"
#include "http/client.h"
#include "http/sse_parser.h"
#include "http/url.h"
#include "http/wire.h"
#include "os/staging_folder.h"

namespace corvid {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t longest_message = 16 << 20;
constexpr size_t longest_errors = 2 << 10;
constexpr std::chrono::milliseconds last_moment{500};
constexpr std::chrono::milliseconds grace{1000};
constexpr int most_pages = 100;
constexpr int most_redirects = 10;
constexpr int no_such_method = -32601;  // as JSON-RPC numbers errors

/// What a server asks of us; nothing when it only tells something. We are no more than there.
std::optional<Json> answer_to(const Json& message) {
  const Json* id = find_member(message, "id");
  const auto method = string_member(message, "method");
  if (!id || !method) return std::nullopt;
  if (method == "ping") return JsonObject{{"jsonrpc", "2.0"}, {"id", *id}, {"result", JsonObject()}};
  return JsonObject{
      {"jsonrpc", "2.0"},
      {"id", *id},
      {"error", {{"code", no_such_method}, {"message", fmt::format("Method not found: {}", *method)}}}};
}

bool answers(const Json& message, const Json& question) {
  const Json* id = find_member(message, "id");
  return id && *id == question.at("id") && !find_member(message, "method");
}

Result<Json> result_of(const std::optional<Json>& answer) {
  if (!answer) return nullptr;
  if (const Json* error = find_member(*answer, "error"))
    return fail(number_member(*error, "code") == no_such_method ? ErrorKind::not_supported : ErrorKind::other,
                "{}", write_json(*error));
  return member_or_null(*answer, "result");
}

// One message, which may take several lines, or those that stand among other lines.
std::vector<Json> read_messages(std::string_view data) {
  std::vector<Json> messages;
  if (auto whole = parse_json(data)) {
    messages.push_back(*std::move(whole));
    return messages;
  }
  for (const std::string_view line : split(data, '\n'))
    if (auto message = parse_json(line)) messages.push_back(*std::move(message));
  return messages;
}

bool is_same_origin(const std::string& one, const std::string& other) {
  const auto a = http::parse_url(one), b = http::parse_url(other);
  return a && b && a->origin() == b->origin();
}

/// In the first of those places where it can be made.
Result<StagingFolder> make_folder(const std::vector<std::string>& places) {
  auto folder = StagingFolder::make(places.front());
  for (size_t i = 1; !folder && i < places.size(); ++i)
    if (auto other = StagingFolder::make(places[i])) return other;
  return folder;
}

// A program that speaks on its standard streams.
class ProgramClient final : public McpClient {
 public:
  ProgramClient(std::vector<std::string> secrets, const McpManners& manners)
      : McpClient(manners), secrets_(std::move(secrets)) {}
  ~ProgramClient() override {
    if (!child_) return;
    child_->stop();
    // While npx fetches a program, it only listens to who asks twice. Killed, it leaves a lock behind, for
    // which the next start waits.
    if (ended_.sleep_for(grace / 2)) child_->ask_to_end();
  }

  Result<> start(ProcessCommand command, const std::vector<std::string>& shelters) {
    if (!shelters.empty()) {
      StagingFolder folder = TRY(make_folder(shelters));
      command.directory = shelter_.emplace(std::move(folder)).path();
      command.environment->try_emplace("PWD", command.directory);
    }
    child_ =
        TRY(JsonChild::start(command, {.on_message = [this](const Json& message, size_t) { hear(message); },
                                       .on_end = [this](const Result<int>&) { ended_.cancel(); },
                                       .on_error_line = [this](std::string_view line) { read_error(line); },
                                       .gone = {std::string(manners_.ended)},
                                       .longest_line = longest_message,
                                       // One that only asks, and reads no answer, would take all memory.
                                       .input_room = 4 * longest_message,
                                       .grace = grace}));
    started_ = child_.get();
    started_.notify_all();
    return {};
  }

 private:
  void hear(const Json& message) {
    const auto answer = answer_to(message);
    if (!answer) return;
    started_.wait(nullptr);
    (void)started_.load()->send(*answer);
  }

  // What a program says of its troubles stands there.
  void read_error(std::string_view line) {
    last_errors_.with([&](std::string& errors) {
      errors += '\n';
      errors += last_bytes(trim(line), longest_errors - 1);
      if (errors.size() > longest_errors) errors.erase(0, errors.find('\n', errors.size() - longest_errors));
    });
  }

  /// Each line behind a line feed, to stand below a message.
  std::string last_errors() const {
    std::string errors = to_utf8(last_errors_.with(std::identity()));
    for (const std::string& secret : secrets_) errors = replace_all(std::move(errors), secret, "***");
    return errors;
  }

  bool over() const override { return child_->over(); }

  Result<std::optional<Json>> ask(const Json& question, Time deadline, const CancelToken& cancel) override {
    auto answer = child_->request(question, deadline - Clock::now(), cancel);
    if (answer) return *std::move(answer);
    const ErrorKind kind = answer.error().kind;
    if (kind == ErrorKind::timed_out) {
      const bool has_worked = question.at("method") == "tools/call";
      return fail(kind, "{}{}", manners_.timed_out, has_worked ? "" : last_errors());
    }
    // Whether it was gone before we could write, or after that, is chance.
    if (kind != ErrorKind::other) return std::unexpected(answer.error());
    ended_.sleep_for(last_moment);
    return fail("{}{}", manners_.ended, last_errors());
  }
  Result<> tell(const Json& message, Time /*deadline*/, const CancelToken& /*cancel*/) override {
    return child_->send(message);
  }
  void tell_aside(const Json& message) override { (void)child_->send(message); }

  const std::vector<std::string> secrets_;
  Guarded<std::string> last_errors_;
  const CancelToken ended_;                    // fires when all is read that it has said
  std::atomic<JsonChild*> started_ = nullptr;  // a server may speak before we know that it has started
  std::optional<StagingFolder> shelter_;       // goes after the program
  std::unique_ptr<JsonChild> child_;
};

class HttpClient final : public McpClient {
 public:
  HttpClient(const McpEndpoint& endpoint, const McpManners& manners)
      : McpClient(manners), endpoint_(endpoint), url_(endpoint.url) {}

 private:
  Result<std::optional<Json>> ask(const Json& question, Time deadline, const CancelToken& cancel) override {
    const bool begins = question.at("method") == "initialize";
    if (begins) session_.clear();
    auto response = TRY(post(question, deadline, cancel));
    if (begins) session_ = response.headers().get("mcp-session-id");
    const bool streams =
        to_lower_ascii(response.headers().get("content-type")).starts_with("text/event-stream");
    if (streams) return read_stream(std::move(response), question, deadline, cancel);
    const std::string body = to_utf8(TRY(response.read_all(longest_message)));
    if (auto document = parse_json(body)) return *std::move(document);
    http::SseParser events;
    events.add(body);
    events.finish();
    return find_answer(events, question, deadline, cancel);
  }

  Result<> tell(const Json& message, Time deadline, const CancelToken& cancel) override {
    TRY(post(message, deadline, cancel));
    return {};
  }

  void tell_aside(const Json& message) override {
    if (!last_request_) return;
    http::ClientRequest request = *last_request_;
    request.body = std::make_shared<const std::string>(write_json(message));
    request.total_timeout = manners_.limit;
    (void)aside_.start("tell MCP server", [request = std::move(request), cancel = aside_.token()]() mutable {
      (void)http::send(std::move(request), cancel);
    });
  }

  // The answer counts as soon as it is there. Some servers never end the stream.
  Result<std::optional<Json>> read_stream(http::ClientResponse response, const Json& question, Time deadline,
                                          const CancelToken& cancel) {
    http::SseParser events;
    std::string all;  // it may be no stream, whatever the server calls it
    while (true) {
      if (auto answer = find_answer(events, question, deadline, cancel)) {
        // Kept until the next question: by then its end has come, and the connection can be used again.
        last_response_ = std::move(response);
        return answer;
      }
      if (events.finished()) {
        auto document = parse_json(to_utf8(all));
        return document ? std::optional(*std::move(document)) : std::nullopt;
      }
      // One that keeps asking us keeps the stream alive.
      if (cancel.cancelled()) return fail_cancelled();
      if (Clock::now() >= deadline) return fail(ErrorKind::timed_out, "{}", manners_.timed_out);
      if (events.unfinished_size() > longest_message)
        return fail(ErrorKind::too_large, "the answer has more than {} bytes", longest_message);
      const std::string bytes = TRY(response.read());
      if (all.size() < longest_message) all += bytes;
      if (bytes.empty())
        events.finish();
      else
        events.add(bytes);
    }
  }

  std::optional<Json> find_answer(http::SseParser& events, const Json& question, Time deadline,
                                  const CancelToken& cancel) {
    while (const auto event = events.next_event())
      for (Json& message : read_messages(event->data)) {
        if (answers(message, question)) return std::move(message);
        const bool has_time = !cancel.cancelled() && Clock::now() < deadline;
        if (const auto answer = has_time ? answer_to(message) : std::nullopt)
          (void)tell(*answer, deadline, cancel);
      }
    return std::nullopt;
  }

  Result<http::ClientResponse> post(const Json& message, Time deadline, const CancelToken& cancel) {
    last_response_.reset();
    http::ClientRequest request{.method = "POST", .headers = headers(deadline, cancel)};
    // Only this server may see them, wherever it had sent us before.
    const bool holds_secrets = endpoint_.headers.size() > 0 || request.headers.has("Authorization");
    const bool begins_anew = holds_secrets && !is_same_origin(url_, endpoint_.url);
    request.url = begins_anew ? endpoint_.url : url_;
    if (!begins_anew) request.named_by = named_by_;
    request.body = std::make_shared<const std::string>(write_json(message));
    for (int redirects = 0;; ++redirects) {
      const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now());
      request.total_timeout = std::max(left, std::chrono::milliseconds(1));
      last_request_ = request;
      auto response = TRY(http::send(request, cancel));
      const int status = response.status();
      if (status / 100 == 2) {
        url_ = request.url;
        named_by_ = request.named_by;
        return response;
      }
      const auto place = status / 100 == 3 && redirects < most_redirects
                             ? http::resolve_url(request.url, response.headers().get("location"))
                             : std::nullopt;
      if (!place || (holds_secrets && !is_same_origin(request.url, place->text))) {
        const bool ends_session = request.headers.has("Mcp-Session-Id") && (status == 404 || status == 400);
        return fail(ends_session ? ErrorKind::not_found : ErrorKind::other, "{} {} {}", manners_.status,
                    status, http::status_reason(status));
      }
      request.url = place->text;
      request.named_by = response.peer();
    }
  }

  http::Headers headers(Time deadline, const CancelToken& cancel) const {
    http::Headers headers{{"Accept", "application/json, text/event-stream"},
                          {"Content-Type", "application/json"}};
    for (const auto& [name, value] : endpoint_.headers) headers.add(name, value);
    if (endpoint_.access_token && !headers.has("Authorization")) {
      // A login may have to be renewed first, which takes its time from the request. Where no thread is left
      // for the clock, it may take longer.
      TaskGroup clock(cancel);
      (void)clock.start("MCP login's time", [&] {
        if (clock.token().sleep_for(deadline - Clock::now())) clock.cancel();
      });
      if (const auto token = endpoint_.access_token(clock.token()))
        headers.add("Authorization", "Bearer " + *token);
    }
    if (!session_.empty()) headers.add("Mcp-Session-Id", session_);
    return headers;
  }

  const McpEndpoint endpoint_;
  std::string url_;                     // where redirects have led
  std::optional<http::Peer> named_by_;  // by the last of them, if there were any
  std::string session_;                 // as the server calls it, if it does
  std::optional<http::ClientRequest> last_request_;
  std::optional<http::ClientResponse> last_response_;
  TaskGroup aside_;
};

}  // namespace

Result<std::unique_ptr<McpClient>> McpClient::open(const McpEndpoint& endpoint, const McpManners& manners) {
  if (!endpoint.command) return std::make_unique<HttpClient>(endpoint, manners);
  auto client = std::make_unique<ProgramClient>(endpoint.secrets, manners);
  TRY(client->start(*endpoint.command, endpoint.shelters));
  return client;
}

McpClient::Time McpClient::next_deadline() {
  const auto limit = last_id_ <= 1 ? std::min(manners_.limit, manners_.greeting_limit) : manners_.limit;
  if (!deadline_ || !manners_.limit_is_total) deadline_ = Clock::now() + limit;
  return *deadline_;
}

Result<std::optional<Json>> McpClient::ask(std::string_view method, const JsonObject& params,
                                           const CancelToken& cancel) {
  const uint64_t id = ++last_id_;
  auto answer = ask(Json{{"jsonrpc", "2.0"}, {"id", id}, {"method", method}, {"params", params}},
                    next_deadline(), cancel);
  if (answer || method != "tools/call") return answer;
  const ErrorKind kind = answer.error().kind;
  if (kind == ErrorKind::cancelled || kind == ErrorKind::timed_out)
    tell_aside({{"jsonrpc", "2.0"},
                {"method", "notifications/cancelled"},
                {"params", {{"requestId", id}, {"reason", answer.error().message}}}});
  return answer;
}

Result<std::optional<Json>> McpClient::initialize(const CancelToken& cancel) {
  auto answer = TRY(ask("initialize",
                        {{"protocolVersion", manners_.protocol_version},
                         {"capabilities", JsonObject()},
                         {"clientInfo", {{"name", "corvid"}, {"version", version}}}},
                        cancel));
  TRY(result_of(answer));
  // Some servers refuse it over HTTP, and work all the same.
  (void)tell({{"jsonrpc", "2.0"}, {"method", "notifications/initialized"}, {"params", JsonObject()}},
             next_deadline(), cancel);
  return answer;
}

Result<Json> McpClient::request(std::string_view method, JsonObject params, const CancelToken& cancel) {
  return result_of(TRY(ask(method, std::move(params), cancel)));
}

Result<Json> McpClient::call_tool(std::string_view tool, const Json& arguments, const CancelToken& cancel) {
  const JsonObject params{{"name", tool}, {"arguments", arguments}};
  auto answer = ask("tools/call", params, cancel);
  // A server that has started anew knows nothing of the session that it had given us.
  if (!answer && answer.error().kind == ErrorKind::not_found && initialize(cancel))
    answer = ask("tools/call", params, cancel);
  if (!answer) return std::unexpected(answer.error());
  if (!*answer) return fail("MCP server sent no reply");
  return result_of(*answer);
}

Result<JsonArray> McpClient::list_tools(const CancelToken& cancel) {
  JsonArray tools;
  std::set<std::string> cursors;
  JsonObject params;
  size_t size = 0;
  for (int page = 0; page < most_pages; ++page) {
    const Json result = TRY(request("tools/list", params, cancel));
    size += write_json(result).size();
    if (size > longest_message)
      return fail(ErrorKind::too_large, "the list of tools has more than {} bytes", longest_message);
    for (const Json& tool : list_member(result, "tools")) tools.push_back(tool);
    const auto cursor = text_member(result, "nextCursor");
    if (!cursor || !cursors.insert(*cursor).second) break;
    params["cursor"] = *cursor;
  }
  return tools;
}

}  // namespace corvid
