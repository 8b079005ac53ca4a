/*
 * Settles without any request why a model can't be asked. The checks run from the protocol to the
 * model's own key, the stored credentials and the environment, and the first that decides returns.
 */
#include "core/models/obstacle.h"

#include "ai/providers/endpoint.h"
#include "ai/providers/http_provider.h"
#include "base/text.h"
#include "core/models/credentials.h"

namespace corvid {

std::optional<Obstacle> find_obstacle(const ModelDef& model, const JsonObject& credentials) {
  const std::string base_url = resolve_base_url(model.base_url);
  if (!speaks_protocol(find_endpoint(model.api, base_url).api)) return Obstacle::protocol;
  if (!trim(model.api_key.value_or("")).empty()) return std::nullopt;
  const Json* stored = credentials.if_contains(model.provider);
  const bool has_token_only = stored && is_account(*stored) && !string_member(*stored, "key");
  // A stored account token without a key doesn't end the search where the address refuses such
  // tokens: the environment may still have a key.
  if (stored && (!has_token_only || takes_account_tokens(base_url))) return std::nullopt;
  if (provider_has_env_key(model.provider)) return std::nullopt;
  return stored ? Obstacle::login : Obstacle::key;
}

}  // namespace corvid
