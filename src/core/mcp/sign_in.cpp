#include "core/mcp/sign_in.h"

#include "base/ids.h"
#include "base/time.h"
#include "core/mcp/config.h"
#include "core/mcp/tokens.h"

namespace corvid {
namespace {

constexpr std::chrono::milliseconds lifetime{600'000};

}  // namespace

Json McpSignIns::view(const Flow& flow) {
  constexpr const char* phases[] = {"authorize", "done", "cancelled"};
  const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() -
                                                                         flow.created_at);
  JsonObject view{{"flowId", flow.id},
                  {"name", flow.request.server},
                  {"scope", flow.request.scope},
                  {"configKey", mcp_config_key(flow.request.entry)},
                  {"phase", phases[static_cast<size_t>(flow.phase)]},
                  {"expiresInMs", std::max((lifetime - age).count(), std::chrono::milliseconds::rep{0})}};
  if (flow.phase == Phase::authorize) {
    oauth::Pairs values{{"response_type", "code"},
                        {"client_id", flow.client.id},
                        {"redirect_uri", flow.request.redirect_uri},
                        {"state", flow.state},
                        {"code_challenge", flow.pkce.challenge},
                        {"code_challenge_method", "S256"}};
    if (!flow.place.scope.empty()) values.emplace_back("scope", flow.place.scope);
    if (!flow.place.resource.empty()) values.emplace_back("resource", flow.place.resource);
    if (const auto url = oauth::login_url(flow.place.authorization_endpoint, values))
      view["authorizationUrl"] = *url;
    view["redirectUrl"] = flow.request.redirect_uri;
  }
  if (flow.phase == Phase::done)
    view["result"] = {{"state", "connected"},
                      {"tools", JsonArray()},
                      {"toolCount", 0},
                      {"durationMs", 0},
                      {"testedAt", now_ms()}};
  return view;
}

Result<Json> McpSignIns::start(const Request& request, const CancelToken& cancel) {
  const auto url = text_member(request.entry, "url");
  if (!url) return fail(ErrorKind::not_supported, "Only an HTTP MCP server can sign in with OAuth");
  const Json& headers = member_or_null(request.entry, "headers");
  if (find_member(headers, "Authorization"))
    return fail(ErrorKind::not_supported, "This server already has an Authorization header");
  oauth::ServerMetadata place = TRY(find_mcp_login(*url, cancel));
  const Json& own = member_or_null(request.entry, "auth");
  oauth::Client client{text_member(own, "clientId").value_or(""), text_member(own, "clientSecret")};
  if (client.id.empty()) {
    if (place.registration_endpoint.empty())
      return fail("The OAuth server does not support dynamic client registration; configure auth.clientId");
    client = TRY(oauth::register_client(place, request.redirect_uri, cancel));
  }
  const Flow flow{.id = random_uuid(),
                  .request = request,
                  .url = *url,
                  .state = random_uuid(),
                  .pkce = oauth::new_pkce_pair(),
                  .place = std::move(place),
                  .client = std::move(client)};
  flows_.with([&](auto& flows) { flows.insert_or_assign(flow.id, flow); });
  return view(flow);
}

std::optional<McpSignIns::Flow> McpSignIns::copy(const std::string& id) const {
  return flows_.with([&](const auto& flows) -> std::optional<Flow> {
    const auto found = flows.find(id);
    return found == flows.end() ? std::nullopt : std::optional(found->second);
  });
}

std::optional<Json> McpSignIns::find(const std::string& id) const {
  const auto flow = copy(id);
  return flow ? std::optional(view(*flow)) : std::nullopt;
}

std::optional<Json> McpSignIns::remove(const std::string& id) {
  auto removed = flows_.with([&](auto& flows) { return flows.extract(id); });
  if (removed.empty()) return std::nullopt;
  removed.mapped().phase = Phase::cancelled;
  return view(removed.mapped());
}

std::optional<std::string> McpSignIns::id_of_state(const std::string& state) const {
  return flows_.with([&](const auto& flows) -> std::optional<std::string> {
    for (const auto& [id, flow] : flows)
      if (flow.state == state) return id;
    return std::nullopt;
  });
}

Result<Json> McpSignIns::complete(const AgentPaths& paths, const std::string& id, const std::string& pasted,
                                  const CancelToken& cancel) {
  const auto turn = exchanges_.take(id, cancel);
  if (!turn) return fail_cancelled();
  auto flow = copy(id);
  if (!flow) return fail(ErrorKind::not_found, "No sign-in has that id");
  // An address without a code may still be one: codes have no form.
  const auto login =
      oauth::read_pasted_code(pasted, oauth::BehindHash::nothing)
          .value_or(oauth::PastedCode{.code = pasted.substr(0, std::min(pasted.find('#'), pasted.size()))});
  if (login.state && *login.state != flow->state) return fail("OAuth state mismatch");
  if (flow->phase == Phase::done && login.code == flow->code) return view(*flow);
  if (login.issuer) TRY(oauth::check_issuer(*login.issuer, flow->place, cancel));
  const oauth::TokenServer server = oauth::token_server(flow->place, flow->client);
  const auto tokens = TRY(oauth::exchange_code(
      server,
      {.code = login.code, .redirect_uri = flow->request.redirect_uri, .verifier = flow->pkce.verifier},
      cancel));
  TRY(store_mcp_login(paths, flow->request.server, flow->url, tokens.answer, server));
  flow->phase = Phase::done;
  flow->code = login.code;
  flows_.with([&](auto& flows) {
    if (const auto known = flows.find(id); known != flows.end()) known->second = *flow;
  });
  return view(*flow);
}

}  // namespace corvid
