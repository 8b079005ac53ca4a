// One MCP server: JSON-RPC 2.0 with a program that runs here, or with a server somewhere else over HTTP.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string_view>

#include "core/mcp/config.h"

namespace corvid {

/// In what sessions and the connection test differ.
struct McpManners {
  std::string_view protocol_version = "2024-11-05";
  std::chrono::milliseconds limit{20'000};           // of each request
  std::chrono::milliseconds greeting_limit{20'000};  // until it has answered the first
  bool limit_is_total = false;                       // of all requests together
  // What people are told.
  std::string_view timed_out = "MCP request timed out";
  std::string_view ended = "MCP server closed its stdout";
  std::string_view status = "MCP HTTP";
};

/// For one thread at a time.
class McpClient {
 public:
  /// Starts the program; an address isn't asked yet.
  static Result<std::unique_ptr<McpClient>> open(const McpEndpoint& endpoint, const McpManners& manners);
  /// Ends the program with all that it has started.
  virtual ~McpClient() = default;

  /// The program has ended, or speaks no more. An address may always come back.
  virtual bool over() const { return false; }

  /// Introduces us, before anything else is asked. Returns the whole answer; nothing when an address gave
  /// none.
  Result<std::optional<Json>> initialize(const CancelToken& cancel);
  /// From all pages of the list.
  Result<JsonArray> list_tools(const CancelToken& cancel);
  /// The `result` of the answer; null when it has none, or there is none.
  Result<Json> request(std::string_view method, JsonObject params, const CancelToken& cancel);
  /// The result of a tool's call. A server hears of it when nobody waits for that any longer.
  Result<Json> call_tool(std::string_view tool, const Json& arguments, const CancelToken& cancel);

 protected:
  using Time = std::chrono::steady_clock::time_point;

  explicit McpClient(const McpManners& manners) : manners_(manners) {}
  virtual Result<std::optional<Json>> ask(const Json& question, Time deadline, const CancelToken& cancel) = 0;
  virtual Result<> tell(const Json& message, Time deadline, const CancelToken& cancel) = 0;
  /// The same for what nobody waits for.
  virtual void tell_aside(const Json& message) = 0;

  const McpManners manners_;

 private:
  Time next_deadline();
  Result<std::optional<Json>> ask(std::string_view method, const JsonObject& params,
                                  const CancelToken& cancel);

  uint64_t last_id_ = 0;
  std::optional<Time> deadline_;
};

}  // namespace corvid
