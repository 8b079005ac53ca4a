/*
 * Runs the OAuth client against small servers on this machine: it looks for a service's login,
 * reads codes that people paste, and exchanges and renews tokens. The handlers of the servers
 * refer to local variables, so a test changes the next answer by assigning to one of them between
 * two calls. Such variables have to be declared before their server. Requests are looked up by
 * their number, counted from 0, so a call put in between shifts all later ones.
 */
#include "core/oauth/oauth.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "support/model_server.h"

namespace corvid::oauth {
namespace {

using testing::HasSubstr;
using testing::Not;

const CancelToken& none = CancelToken::none();

test::Reply json(std::string_view body, int status = 200) {
  return {.status = status, .steps = {std::string(body)}};
}

TEST(OAuth, FindsTheLoginWhereverAServerKeepsIt) {
  // Keeps its documents for "/tenant" in two places, with the path behind the well-known part and
  // before it. The first has an unusable address and no token endpoint, yet its scopes count: the
  // result combines "a b" from it with the addresses from the second.
  const test::ModelServer login_server([&](const test::RecordedRequest& request) {
    if (request.target == "/.well-known/oauth-authorization-server/tenant")
      return json(R"({"authorization_endpoint": "javascript://x/", "scopes_supported": ["a", "b"]})");
    if (request.target == "/tenant/.well-known/openid-configuration")
      return json(R"({"authorization_endpoint": "http://login/?x=1", "token_endpoint": "http://token"})");
    return test::Reply{.status = 404};
  });
  const std::string resource =
      write_json({{"authorization_servers", JsonArray{login_server.url("/tenant")}}});
  const test::ModelServer service([&](const test::RecordedRequest& request) {
    // The whole target is compared, so a request that took "?key=secret" along would get a 404.
    if (request.target == "/.well-known/oauth-protected-resource") return json(resource);
    return test::Reply{.status = 404};
  });
  const auto metadata = find_server_metadata({.url = service.url("/mcp?key=secret")}, none);
  ASSERT_TRUE(metadata) << metadata.error().message;
  EXPECT_EQ(metadata->scope, "a b");
  // The address has a query already, so the parameters follow with "&". A space becomes "+", and
  // "é" its two bytes in UTF-8, %C3%A9.
  EXPECT_EQ(login_url(metadata->authorization_endpoint, {{"scope", "a b"}, {"state", "é&"}}),
            "http://login/?x=1&scope=a+b&state=%C3%A9%26");
  EXPECT_EQ(login_url("javascript://host/%0Aalert", {}), std::nullopt);
  // Asked about its root, the same server has nothing to offer, for both documents belong to
  // "/tenant".
  EXPECT_EQ(find_server_metadata({.url = login_server.url("/")}, none).error().message,
            "OAuth authorization endpoint not found");
}

TEST(OAuth, AsksTheServiceItselfForItsLogin) {
  const test::ModelServer login([&](const test::RecordedRequest& request) {
    if (request.target != "/.well-known/oauth-authorization-server") return test::Reply{.status = 404};
    return json(R"({"authorization_endpoint": "http://login/", "token_endpoint": "http://token",
                    "scopes_supported": ["all"], "token_endpoint_auth_methods_supported": ["client_secret_basic"]})");
  });
  // Read by the handler at each request. While own_login is empty, the service has no login
  // document of its own.
  std::string challenge, resource, own_login;
  const test::ModelServer service([&](const test::RecordedRequest& request) {
    if (request.target == "/.well-known/oauth-authorization-server" && !own_login.empty())
      return json(own_login);
    if (request.method == "POST")
      return test::Reply{.status = 401, .headers = {{"WWW-Authenticate", challenge}}, .steps = {""}};
    const bool is_document =
        request.target == "/about" || request.target == "/.well-known/oauth-protected-resource/a/mcp";
    if (!is_document) return test::Reply{.status = 404};
    // The scope tells which document was read: five characters from the second on make "about" of
    // "/about" and ".well" of the well-known path.
    return json(write_json({{"resource", resource},
                            {"authorization_servers", {login.url()}},
                            {"scopes_supported", {request.target.substr(1, 5)}}}));
  });
  // What is asked for is always "/a/mcp". A document may speak for that address, for "/a" above it
  // or for the whole server, but not for "/another" or another host. A scope in the challenge goes
  // before that of the document, and "/about" is taken relative to the service.
  const struct {
    std::string challenge, resource;
    const char* found;
  } cases[] = {
      {R"(Bearer error="no", scope="one two", resource_metadata=")" + service.url("/about") + '"',
       service.url("/a/mcp"), "one two"},
      {"Bearer resource_metadata=/about", service.url("/a"), "about"},
      {"Bearer", service.url(""), ".well"},
      // It speaks for another service.
      {"Bearer", service.url("/another"), "OAuth authorization endpoint not found"},
      {"Bearer", "https://elsewhere/a/mcp", "OAuth authorization endpoint not found"},
  };
  for (const auto& row : cases) {
    challenge = row.challenge;
    resource = row.resource;
    const auto found = find_server_metadata({.method = "POST", .url = service.url("/a/mcp")}, none);
    EXPECT_EQ(found ? found->scope : found.error().message, row.found) << challenge << resource;
    EXPECT_TRUE(!found || (found->resource == resource && found->wants_basic));
  }
  // The login is found without it, but wants to hear what its tokens are for.
  own_login = R"({"authorization_endpoint": "http://own/", "token_endpoint": "http://token"})";
  challenge = cases[0].challenge;
  resource = service.url("/a/mcp");
  const auto found = find_server_metadata({.method = "POST", .url = resource}, none).value();
  // Joined like this, the texts also show that the scope is empty, although the challenge names
  // "one two".
  EXPECT_EQ(found.authorization_endpoint + found.scope + found.resource, "http://own/" + resource);
}

TEST(OAuth, ReadsWhatPeoplePaste) {
  using enum BehindHash;
  const struct {
    const char* text;
    // Whether what follows "#" in a bare code is the state or is dropped. In an address it is
    // dropped in either case, as "#x" shows.
    BehindHash behind_hash;
    const char* read;  // "code state"
  } cases[] = {
      {" c#s \n", state, "c s"},
      {"c#", state, "c "},
      {"c#s", nothing, "c -"},
      {"c", state, "c -"},
      {"http://127.0.0.1:1/callback?state=a%20b&code=c+d#x", state, "c d a b"},
      {"code=c&state=s", state, "c s"},
      {"?code=c", nothing, "c -"},
      {"http://host/?error=denied", state, "nothing"},
      {" ", state, "nothing"},
  };
  for (const auto& row : cases) {
    const auto pasted = read_pasted_code(row.text, row.behind_hash);
    // "-" stands for no state at all, so "c#" read with a state gives "c ", an empty one, and "c"
    // gives "c -".
    EXPECT_EQ(pasted ? pasted->code + " " + pasted->state.value_or("-") : "nothing", row.read) << row.text;
  }
}

TEST(OAuth, ExchangesSecretsWithoutTellingThem) {
  test::Reply reply = json(R"({"access_token": "a", "refresh_token": "r", "expires_in": 60})");
  const test::ModelServer server([&](const test::RecordedRequest&) { return reply; });
  const PkcePair pair = new_pkce_pair();
  // A SHA-256 hash has 32 bytes, which make 43 characters of Base64 without padding.
  EXPECT_EQ(pair.challenge.size(), 43u);
  TokenServer tokens{.endpoint = server.url("/token"), .client = {"me", "client's"}};
  const CodeGrant grant{.code = "the-code", .redirect_uri = "http://back", .verifier = pair.verifier};

  const auto got = exchange_code(tokens, grant, none);
  ASSERT_TRUE(got) << got.error().message;
  EXPECT_EQ(got->access + *got->refresh, "ar");
  EXPECT_EQ(got->expires_in, 60);
  EXPECT_EQ(server.request(0)->body,
            "grant_type=authorization_code&code=the-code&redirect_uri=http%3A%2F%2Fback&client_id=me&code_"
            "verifier=" +
                pair.verifier + "&client_secret=client%27s");
  tokens.body = TokenServer::Body::json;
  tokens.client.secret.reset();
  ASSERT_TRUE(renew_token(tokens, "old", none));
  EXPECT_EQ(server.request(1)->body,
            R"({"grant_type":"refresh_token","refresh_token":"old","client_id":"me"})");

  // The id and the secret are encoded each for itself before the colon joins them; otherwise the
  // one in "s:" could be taken for the separator. With Basic neither of them is in the body. The
  // body's format is back at its default, since it isn't named here.
  tokens = {
      .endpoint = tokens.endpoint, .client = {"m e", "s:"}, .resource = "http://r/", .wants_basic = true};
  ASSERT_TRUE(renew_token(tokens, "old", none));
  EXPECT_EQ(server.request(2)->body, "grant_type=refresh_token&refresh_token=old&resource=http%3A%2F%2Fr%2F");
  EXPECT_EQ(server.request(2)->header("authorization"), "Basic " + base64_encode("m%20e:s%3A"));

  // The server repeats both secrets in its error, and the message has to hide each of them.
  reply = json("No the-code, no " + pair.verifier, 400);
  const auto refused = exchange_code(tokens, grant, none);
  EXPECT_EQ(refused.error(),
            (Error{"token exchange HTTP 400 Bad Request: No ***, no ***", ErrorKind::permission_denied}));
  reply = {.status = 307, .headers = {{"Location", server.url("/elsewhere")}}, .steps = {""}};
  const size_t before = server.request_count();
  EXPECT_THAT(exchange_code(tokens, grant, none).error().message, HasSubstr("HTTP 307"));
  // Following a 307 would send the same body, secrets and all, to the other address. One more
  // request means that it wasn't followed.
  EXPECT_EQ(server.request_count(), before + 1);
}

}  // namespace
}  // namespace corvid::oauth
