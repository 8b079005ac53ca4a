/*
 * Gives an agent the tools of its MCP servers. McpTools owns a McpRuntime for its session; the
 * first fetch connects all servers side by side and wraps what they list into McpAgentTool
 * objects, and each call of such a tool goes back through the runtime to its client. Connecting,
 * calling and closing take turns, because a client serves one thread at a time and `servers_` has
 * no lock of its own. Tools and runtime hold each other, so close() has to be called to let go of
 * both.
 */
#include "core/mcp/runtime.h"

#include <algorithm>
#include <set>

#include "base/log.h"
#include "base/parallel.h"
#include "base/text.h"
#include "base/turns.h"
#include "core/mcp/client.h"
#include "core/mcp/tokens.h"
#include "core/settings/trust.h"
#include "tools/builtin_tool.h"

namespace corvid {
namespace {

constexpr std::string_view tool_prefix = "mcp__";
constexpr size_t longest_name = 64;
constexpr size_t longest_text = 256 << 10;

// Keeps ASCII letters, digits, "-" and "_", and puts one "_" for each other character, however
// many bytes it has. The bytes that continue a UTF-8 character are skipped: "bü.x" becomes "b__x",
// not "b___x".
std::string sanitize_mcp_name(std::string_view text) {
  std::string name;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    if ((byte & 0xC0) == 0x80) continue;  // one mark for a whole character
    const bool stays = byte < 0x80 && (std::isalnum(byte) != 0 || byte == '-' || byte == '_');
    name += stays ? text[i] : '_';
  }
  return name;
}

// One conversation would never get over a text of any size.
std::string shorten(std::string text) {
  // The limit is for the text alone; the note comes on top of it.
  if (text.size() <= longest_text) return text;
  return fmt::format("{}\n\n[The answer has {} bytes. Only its first {} are shown.]",
                     first_bytes(text, longest_text), text.size(), longest_text);
}

// What a part of an answer gives to read, if it does.
std::optional<std::string> text_of(const Json& block) {
  // A resource that has only bytes gives no text here, and neither does an image. read_content
  // collects images itself and describes the answer when nothing else came of it.
  const auto type = string_member(block, "type");
  if (type == "text") return text_member(block, "text");
  if (type == "resource") return text_member(member_or_null(block, "resource"), "text");
  if (type != "resource_link") return std::nullopt;
  std::vector<std::string> lines;
  for (const char* key : {"name", "description", "uri"})
    if (auto line = text_member(block, key)) lines.push_back(*std::move(line));
  return join(lines, "\n");
}

// Nobody can read Base64, and it can be very long.
void measure_bytes(Json& holder, std::string_view key) {
  Json* bytes = holder.is_object() ? holder.get_object().if_contains(key) : nullptr;
  if (!bytes || !bytes->is_string()) return;
  // "QUJD" becomes "3 bytes". A text that isn't valid Base64 stays as it is.
  const auto decoded = base64_decode(bytes->get_string());
  if (decoded) *bytes = fmt::format("{} bytes", decoded->size());
}

// Works on its own copy, so the bytes it replaces remain in the caller's result.
std::string describe(Json result) {
  Json* blocks = result.is_object() ? result.get_object().if_contains("content") : nullptr;
  if (blocks && blocks->is_array())
    for (Json& block : blocks->get_array()) {
      measure_bytes(block, "data");
      Json* resource = block.is_object() ? block.get_object().if_contains("resource") : nullptr;
      if (resource) measure_bytes(*resource, "blob");
    }
  return write_json(result);
}

// All texts become one, with line breaks between them, and the images follow it, whatever their
// order in the answer was.
std::vector<Content> read_content(const Json& result) {
  std::string text;
  std::vector<Content> images;
  for (const Json& block : list_member(result, "content")) {
    const auto type = string_member(block, "type");
    if (const auto part = text_of(block)) {
      if (!text.empty()) text += '\n';
      text += *part;
    }
    const auto data = string_member(block, "data"), mime_type = string_member(block, "mimeType");
    if (type == "image" && data && mime_type)
      images.emplace_back(ImageContent{.data = *data, .mime_type = std::string(*mime_type)});
  }
  // An answer with nothing to read or see is shown as JSON, so the model still learns what came
  // back. An image without its data or type can end up here.
  if (text.empty() && images.empty()) text = describe(result);
  std::vector<Content> content;
  if (!text.empty()) content.emplace_back(TextContent{.text = shorten(std::move(text))});
  std::ranges::move(images, std::back_inserter(content));
  return content;
}

/// The connections of one agent.
class McpRuntime {
 public:
  explicit McpRuntime(ToolSession session) : session_(std::move(session)) {}

  /// The tools of all servers, which are connected now unless they are already.
  Result<std::vector<SharedTool>> connect(const CancelToken& cancel, const std::shared_ptr<McpRuntime>& self);
  /// One call after another.
  AgentToolOutcome call(const McpClient* server, const std::string& tool, const Json& arguments,
                        const CancelToken& cancel);
  /// Ends the servers, whoever still holds a tool.
  void close();

 private:
  // Without a client it stands for a server that answered but has no tools. That differs from no
  // Connection at all, which means that the server can't be used.
  struct Connection {
    std::unique_ptr<McpClient> client;
    JsonArray tools;
  };
  struct Server {
    std::string name;
    std::unique_ptr<McpClient> client;
  };
  class Use;

  // Names of servers as last told to whoever watches. A server is in neither set once it has
  // connected.
  struct Standing {
    std::set<std::string> connecting, failed;
  };

  static std::optional<Connection> connect(const McpEndpoint& server, const CancelToken& cancel);
  std::vector<std::optional<Connection>> connect(const std::vector<McpEndpoint>& servers,
                                                 const CancelToken& cancel);

  /// Whoever watches is told whom the run waits for, and who can't be used.
  void tell(const std::function<void(Standing&)>& change);

  const ToolSession session_;
  const CancelToken closing_;
  Guarded<Standing> standing_;
  Guarded<std::optional<std::vector<SharedTool>>> tools_;  // there once connected
  Turns turns_;
  std::vector<Server> servers_;  // for whoever has the turn
};

/// Somebody's turn to use the connections. Its token fires with the caller's, and at the agent's end.
class McpRuntime::Use {
 public:
  // Waits until the turn comes or the token fires. There may be no turn then, so callers have to
  // look at token().cancelled() before they touch `servers_`.
  Use(McpRuntime& runtime, const CancelToken& cancel)
      : token_(cancel.child()),
        closing_(runtime.closing_, [this] { token_.cancel(); }),
        turn_(runtime.turns_.take("", token_)) {}
  const CancelToken& token() const { return token_; }

 private:
  // The order of these members matters. The token has to exist before closing_ can fire it, and
  // closing_ has to be in place before the wait for the turn, or close() couldn't end that wait.
  // On the way out the turn is given back first.
  const CancelToken token_;
  const OnCancel closing_;
  const std::optional<Turns::Turn> turn_;
};

// May outlive McpTools, because it shares the runtime. After close() its calls fail with a message
// instead of reaching a client that is gone.
class McpAgentTool final : public AgentTool {
 public:
  McpAgentTool(std::shared_ptr<McpRuntime> runtime, const McpClient* server, std::string tool,
               Tool definition)
      : runtime_(std::move(runtime)),
        server_(server),
        tool_(std::move(tool)),
        definition_(std::move(definition)) {}

  const Tool& definition() const override { return definition_; }
  AgentToolOutcome execute(const std::string&, const Json& arguments, const CancelToken& cancel,
                           const ToolUpdateSink&) const override {
    return runtime_->call(server_, tool_, arguments, cancel);
  }

 private:
  const std::shared_ptr<McpRuntime> runtime_;
  const McpClient* const server_;  // only for the runtime, which knows whether it is still there
  const std::string tool_;         // as the server calls it
  const Tool definition_;
};

void warn(std::string_view message, const std::string& server, const Error& error) {
  log_warn("corvid_core::mcp_runtime", message, {{"server", server}, {"error", error.message}});
}

// The name here is the one that the model sees. It can't be turned back into the server's own,
// which is why McpAgentTool keeps that separately. A tool without a usable schema gets one for an
// object without properties.
Tool define(const std::string& server, const std::string& name, const Json& tool) {
  const Json* schema = find_member(tool, "inputSchema");
  return {.name = mcp_tool_name(server, name),
          .description = text_member(tool, "description").value_or(""),
          .parameters = schema && schema->is_object()
                            ? *schema
                            : Json{{"type", "object"}, {"properties", JsonObject()}}};
}

/// Addresses that have just been silent for all the time that they had, such as an office server without the
/// VPN. The next agents don't wait for them as long.
class SilentAddresses {
 public:
  // An address that was silent within the last ten minutes gets 3 seconds for its greeting, any
  // other the usual limit.
  std::chrono::milliseconds limit(const std::string& url) {
    return times_.with([&](auto& times) {
      const auto time = times.find(url);
      const bool is_silent = time != times.end() && Clock::now() - time->second < std::chrono::minutes(10);
      return is_silent ? std::chrono::seconds(3) : McpManners().greeting_limit;
    });
  }
  // Silence counts only after the full limit. If the short one renewed the time, an address asked
  // every few minutes would stay at 3 seconds for good. So one that was silent at minute 0 and
  // again at minute 5 gets the full limit at minute 11.
  void take(const std::string& url, bool answers, std::chrono::milliseconds limit) {
    times_.with([&](auto& times) {
      if (answers)
        times.erase(url);
      else if (limit == McpManners().greeting_limit)
        times.insert_or_assign(url, Clock::now());
    });
  }

 private:
  using Clock = std::chrono::steady_clock;
  Guarded<std::map<std::string, Clock::time_point>> times_;
};

// Nothing when the server can't be used: that costs its own tools and a line in the log.
std::optional<McpRuntime::Connection> McpRuntime::connect(const McpEndpoint& server,
                                                          const CancelToken& cancel) {
  // Static, so all agents of this process share what was learnt. Servers connect in parallel,
  // which is why the map inside is guarded.
  static SilentAddresses silent;
  const auto limit = server.command ? McpManners().greeting_limit : silent.limit(server.url);
  auto client = McpClient::open(server, {.greeting_limit = limit});
  const auto greeted = client ? (*client)->initialize(cancel) : std::unexpected(client.error());
  // Any failure but a timeout counts as an answer, since it cost no long wait. A cancelled attempt
  // says nothing about the address.
  if (!server.command && !cancel.cancelled())
    silent.take(server.url, greeted || greeted.error().kind != ErrorKind::timed_out, limit);
  if (!greeted) {
    if (!cancel.cancelled()) warn("MCP server did not connect", server.name, greeted.error());
    return std::nullopt;
  }
  auto tools = (*client)->list_tools(cancel);
  if (!tools) {
    if (!cancel.cancelled()) warn("MCP tools/list failed", server.name, tools.error());
    // One that has only other things to offer isn't missing, but nobody needs it.
    if (tools.error().kind == ErrorKind::not_supported) return Connection{};
    return std::nullopt;
  }
  return Connection{*std::move(client), *std::move(tools)};
}

// Publishes while the lock is held, so that messages from servers that connect side by side go out
// in the order of their changes.
void McpRuntime::tell(const std::function<void(Standing&)>& change) {
  standing_.with([&](Standing& now) {
    change(now);
    if (session_.publish)
      session_.publish({{"type", "mcp_servers"},
                        {"connecting", JsonArray(now.connecting.begin(), now.connecting.end())},
                        {"failed", JsonArray(now.failed.begin(), now.failed.end())}});
  });
}

// Side by side.
std::vector<std::optional<McpRuntime::Connection>> McpRuntime::connect(
    const std::vector<McpEndpoint>& servers, const CancelToken& cancel) {
  // Each worker writes only the place of its own server, so the vector needs no lock and keeps the
  // order of `servers`.
  std::vector<std::optional<Connection>> connected(servers.size());
  if (servers.empty()) return connected;
  tell([&](Standing& now) {
    // Clears what an earlier, cancelled attempt has left.
    now = {};
    for (const McpEndpoint& server : servers) now.connecting.insert(server.name);
  });
  const auto work = [&](size_t i) {
    connected[i] = connect(servers[i], cancel);
    tell([&](Standing& now) {
      now.connecting.erase(servers[i].name);
      if (!connected[i] && !cancel.cancelled()) now.failed.insert(servers[i].name);
    });
  };
  for_each_in_parallel(servers.size(), work, servers.size());
  return connected;
}

Result<std::vector<SharedTool>> McpRuntime::connect(const CancelToken& cancel,
                                                    const std::shared_ptr<McpRuntime>& self) {
  // Once the tools are there, nobody has to wait for a turn, even while a long call is running.
  if (const auto tools = tools_.with(std::identity())) return *tools;
  const Use use(*this, cancel);
  if (use.token().cancelled()) return fail_cancelled();
  // Asked again because somebody else may have connected during the wait; otherwise all servers
  // would be started a second time.
  if (const auto tools = tools_.with(std::identity())) return *tools;

  const McpServerConfigs configs = load_mcp_server_configs(session_.paths, session_.place.cwd);
  std::vector<McpEndpoint> servers;
  for (const auto& [name, config] : configs)
    servers.push_back(mcp_endpoint(session_.paths, name, config, session_.place.cwd));
  auto connected = connect(servers, use.token());
  // Nothing has been kept yet: the new clients end with `connected`, `tools_` stays empty, and the
  // next fetch starts over.
  if (use.token().cancelled()) return fail_cancelled();

  std::vector<SharedTool> tools;
  for (size_t i = 0; i < servers.size(); ++i) {
    if (!connected[i]) continue;
    for (const Json& tool : connected[i]->tools)
      if (const auto name = text_member(tool, "name"))
        tools.push_back(std::make_shared<McpAgentTool>(self, connected[i]->client.get(), *name,
                                                       define(servers[i].name, *name, tool)));
    // Moving the client leaves it at the same address, so the pointers that the tools have just
    // got still fit. A server without tools adds an empty client, to which no tool points.
    servers_.push_back({servers[i].name, std::move(connected[i]->client)});
  }
  tools_.with([&](auto& held) { held = tools; });
  return tools;
}

AgentToolOutcome McpRuntime::call(const McpClient* server, const std::string& tool, const Json& arguments,
                                  const CancelToken& cancel) {
  const Use use(*this, cancel);
  if (use.token().cancelled()) return std::unexpected(AgentLoopError{AgentLoopErrorKind::aborted, ""});
  // The tool's pointer is only compared and not followed, because its client may be gone. After
  // close() the list is empty and nothing is found.
  const auto found =
      std::ranges::find(servers_, server, [](const Server& each) { return each.client.get(); });
  if (found == servers_.end()) return tool_failure("MCP is not available");
  const auto result = found->client->call_tool(tool, arguments, use.token());
  // Only a server that is over is reported as failed; a single call that goes wrong isn't worth
  // that. The server keeps its place in the list and isn't started again here.
  if (!result && found->client->over()) tell([&](Standing& now) { now.failed.insert(found->name); });
  // Failures become the tool's answer instead of ending the run, so the model can react to them.
  // Only a cancelled wait for the turn, above, aborts.
  if (!result) return tool_failure(shorten(result.error().message));
  if (flag_member(*result, "isError") == true) return tool_failure(shorten(write_json(*result)));
  return AgentToolResult{.content = read_content(*result), .details = Json{{"mcp", true}}};
}

void McpRuntime::close() {
  // Has to come before the turn is taken: it stops the call that is running and those that wait,
  // where close() would otherwise wait for all of them. The turn itself is taken with a token that
  // doesn't fire, since the servers mustn't be ended while somebody uses them.
  closing_.cancel();
  const auto turn = turns_.take("", CancelToken::none());
  for_each_in_parallel(servers_.size(), [&](size_t i) { servers_[i].client.reset(); });
  servers_.clear();
  tools_.with([](auto& tools) { tools.reset(); });  // they hold the runtime
}

class McpTools final : public LateTools {
 public:
  explicit McpTools(const ToolSession& session) : runtime_(std::make_shared<McpRuntime>(session)) {}
  // Letting go of the pointer wouldn't be enough: once connected, the runtime holds tools that
  // hold the runtime.
  ~McpTools() override { runtime_->close(); }

  bool may_include(std::string_view name) const override { return name.starts_with(tool_prefix); }
  Result<std::vector<SharedTool>> fetch(const CancelToken& cancel) override {
    return runtime_->connect(cancel, runtime_);
  }

 private:
  const std::shared_ptr<McpRuntime> runtime_;
};

class McpToolSource final : public ToolSource {
 public:
  // Describes the servers as configured, in the order of their names. References such as "$NAME"
  // stand there unexpanded, so the text doesn't change with the environment. The last item does
  // change when somebody signs in at an address or accepts the folder, even if the files stay the
  // same.
  std::string late_origin(const ToolSession& session) const override {
    const AgentPaths& paths = session.paths;
    const std::string& cwd = session.place.cwd;
    const bool is_accepted = load_trust(paths, cwd).decided == true;
    JsonArray servers;
    for (const auto& [name, server] : load_mcp_server_configs(paths, cwd)) {
      // Who is signed in is offered other tools, and a program starts elsewhere until somebody has said yes.
      const bool is_known =
          server.url ? sends_mcp_token(server) && has_mcp_login(paths, name, *server.url) : is_accepted;
      servers.push_back({name, to_json(server.command), to_json(server.args), to_json(server.env),
                         to_json(server.url), to_json(server.headers), is_known});
    }
    return write_json(servers);
  }
  // Null when the session's options leave MCP out.
  std::unique_ptr<LateTools> late_tools(const ToolSession& session) const override {
    return session.options.mcp ? std::make_unique<McpTools>(session) : nullptr;
  }
};

}  // namespace

std::unique_ptr<ToolSource> new_mcp_tool_source() {
  return std::make_unique<McpToolSource>();
}

std::string mcp_tool_name(std::string_view server, std::string_view tool) {
  std::string name = fmt::format("{}{}__{}", tool_prefix, sanitize_mcp_name(server), sanitize_mcp_name(tool));
  // 55 characters, "_" and 8 digits of the hash make exactly 64. The hash is taken from the whole
  // name, so two long names that share their first 55 characters still differ. Cutting by bytes is
  // fine because sanitizing has left only ASCII.
  if (name.size() > longest_name) name = name.substr(0, 55) + "_" + sha256_hex(name).substr(0, 8);
  return name;
}

}  // namespace corvid
