// Logins to MCP servers that are under way: the browser brings the code back, or a person pastes it.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/turns.h"
#include "core/oauth/oauth.h"
#include "core/settings/paths.h"

namespace corvid {

/// Any thread may call.
class McpSignIns {
 public:
  struct Request {
    std::string server;
    std::string scope;  // as the caller names it
    Json entry;         // of mcp.json
    std::string redirect_uri;
  };
  /// Finds out where the login lies, and introduces us there. Kind not_supported: this server has no login of
  /// this sort. Answers what people need to go on, as do the other functions.
  Result<Json> start(const Request& request, const CancelToken& cancel);

  /// Nothing when there is no such sign-in.
  std::optional<Json> find(const std::string& id) const;
  std::optional<Json> remove(const std::string& id);
  /// The one that sent the browser away with this state.
  std::optional<std::string> id_of_state(const std::string& state) const;

  /// Exchanges the code in what was pasted, and keeps the tokens. Browsers load pages again by themselves,
  /// and a code that is exchanged twice ends the login: the second time only the answer is the same. For that
  /// reason it shouldn't be cancelled just because a page has gone. Kind not_found: no such sign-in.
  Result<Json> complete(const AgentPaths& paths, const std::string& id, const std::string& pasted,
                        const CancelToken& cancel);

 private:
  enum class Phase : uint8_t { authorize, done, cancelled };
  struct Flow {
    std::string id;
    Request request;
    std::string url;  // of the server
    std::string state;
    oauth::PkcePair pkce;
    oauth::ServerMetadata place;
    oauth::Client client;
    Phase phase = Phase::authorize;
    std::string code = {};  // that has brought the tokens
    std::chrono::steady_clock::time_point created_at = std::chrono::steady_clock::now();
  };
  std::optional<Flow> copy(const std::string& id) const;
  static Json view(const Flow& flow);

  Guarded<std::map<std::string, Flow>> flows_;
  Turns exchanges_;  // by sign-in
};

}  // namespace corvid
