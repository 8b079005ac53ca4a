// Which models there are to choose from, and the providers of the user's own.
#include <cstdlib>

#include "base/log.h"
#include "base/text.h"
#include "core/models/catalog_search.h"
#include "core/models/credentials.h"
#include "core/models/custom_providers.h"
#include "core/models/model_map.h"
#include "core/models/patterns.h"
#include "core/models/provider_requests.h"
#include "core/models/provider_usage.h"
#include "core/models/stored_lists.h"
#include "core/settings/json_file.h"
#include "core/settings/settings.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

struct ModelsQuery {
  std::optional<std::string> scope;
  std::optional<std::string> own_agent;  // tells what it can do with them, too
  static const FieldList fields;
};
constexpr Field models_query_fields[]{field<&ModelsQuery::scope>("scope"),
                                      field<&ModelsQuery::own_agent>("ownAgent")};
constexpr FieldList ModelsQuery::fields = models_query_fields;

http::Response get_models(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ModelsQuery>(request));
  const auto stores = state.model_lists.get(state.paths);
  Json answer = to_json(query.scope == "all" ? stores->all : stores->enabled);
  if (!query.own_agent) answer.get_object().erase("ownAgent");
  return json_response(answer);
}

struct DefaultModelBody {
  std::optional<std::string> provider;
  std::optional<std::string> model_id;
  std::optional<std::string> thinking_level;
  static const FieldList fields;
};
constexpr Field default_model_body_fields[]{
    field<&DefaultModelBody::provider>("provider"),
    field<&DefaultModelBody::model_id>("modelId"),
    field<&DefaultModelBody::thinking_level>("thinkingLevel"),
};
constexpr FieldList DefaultModelBody::fields = default_model_body_fields;

http::Response put_default_model(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<DefaultModelBody>(request));
  const bool names_model = body.provider && body.model_id;
  if (!names_model && !body.thinking_level)
    return json_error_response(400, "Expected provider and modelId, or a valid thinkingLevel");
  if (names_model && !resolve_model_reference(state.paths, *body.provider, *body.model_id))
    return json_error_response(404,
                               fmt::format("Model not available: {}/{}", *body.provider, *body.model_id));
  const auto saved =
      names_model ? set_model_defaults(state.paths, *body.provider, *body.model_id, body.thinking_level)
                  : set_default_thinking_level(state.paths, *body.thinking_level);
  if (!saved) return internal_error_response(saved.error());
  state.model_lists.invalidate();
  return json_response({{"ok", true}});
}

Json texts(const Patterns& patterns) {
  return JsonArray(patterns.begin(), patterns.end());
}

ModelKeys keys_of(const ModelStore& store) {
  ModelKeys keys;
  for (const ModelListEntry& model : store.models) keys.push_back(model_key(model.provider, model.id));
  return keys;
}

Json enabled_models_view(AppState& state) {
  const auto stores = state.model_lists.get(state.paths);
  const Patterns patterns = load_settings(state.paths).enabled_models;
  const ModelKeys keys = keys_of(stores->all);
  const auto selected = apply_model_patterns(patterns, keys);
  const auto levels = pattern_thinking_levels(patterns, keys);
  const JsonObject own_providers = load_provider_entries(state.paths);

  JsonArray providers;
  int64_t enabled_count = 0;
  for (size_t i = 0; i < keys.size(); ++i) {
    const ModelListEntry& model = stores->all.models[i];
    if (i == 0 || model.provider != stores->all.models[i - 1].provider) {
      enabled_count = 0;
      providers.push_back({{"id", model.provider},
                           {"name", model.provider_name},
                           {"kind", own_providers.contains(model.provider) ? "custom" : "builtin"},
                           {"enabledCount", 0},
                           {"models", JsonArray()}});
    }
    const bool enabled = selected.contains(keys[i]);
    const auto level = levels.find(keys[i]);
    JsonObject item{{"id", model.id}, {"name", model.name}, {"ref", keys[i]}, {"enabled", enabled}};
    item["thinkingPin"] = level == levels.end() ? Json() : Json(enum_text(level->second));
    if (model.context_window) item["contextWindow"] = *model.context_window;
    JsonObject& provider = providers.back().get_object();
    provider["enabledCount"] = enabled_count += enabled;
    provider["models"].get_array().push_back(std::move(item));
  }
  return {{"allEnabled", patterns.empty()},
          {"patterns", patterns.empty() ? Json() : texts(patterns)},
          {"stalePatterns", texts(stale_patterns(patterns, keys))},
          {"enabledTotal", selected.size()},
          {"availableTotal", keys.size()},
          {"providers", std::move(providers)},
          {"scope", "global"},
          {"settingsPath", to_utf8(settings_json_path(state.paths))},
          {"editable", true}};
}

http::Response get_enabled_models(AppState& state, http::Request&) {
  return json_response(enabled_models_view(state));
}

struct RenamePair {
  std::string from;
  std::string to;
  static const FieldList fields;
};
constexpr Field rename_pair_fields[]{field<&RenamePair::from>("from"), field<&RenamePair::to>("to")};
constexpr FieldList RenamePair::fields = rename_pair_fields;

struct EnabledModelsBody {
  std::optional<std::string> op;
  std::optional<bool> enabled;
  std::optional<std::vector<std::string>> refs;
  std::optional<std::string> provider;
  std::vector<RenamePair> renames;  // of providers
  std::vector<RenamePair> model_renames;
  std::vector<std::string> fully_enabled;  // providers all of whose models are to stay on
  static const FieldList fields;
};
constexpr Field enabled_models_body_fields[]{
    field<&EnabledModelsBody::op>("op"),
    field<&EnabledModelsBody::enabled>("enabled"),
    field<&EnabledModelsBody::refs>("refs"),
    field<&EnabledModelsBody::provider>("provider"),
    field<&EnabledModelsBody::renames>("renames", Presence::defaulted),
    field<&EnabledModelsBody::model_renames>("modelRenames", Presence::defaulted),
    field<&EnabledModelsBody::fully_enabled>("fullyEnabled", Presence::defaulted),
};
constexpr FieldList EnabledModelsBody::fields = enabled_models_body_fields;

std::string renamed(const std::vector<RenamePair>& renames, std::string name) {
  const auto pair = std::ranges::find(renames, name, &RenamePair::from);
  return pair == renames.end() ? name : pair->to;
}

// The edits of the enabled models: from the patterns that are stored to those that will be.

Patterns enable_all(const Patterns&, const ModelKeys&, const EnabledModelsBody&) {
  return {};
}

Patterns drop_stale(const Patterns& patterns, const ModelKeys& keys, const EnabledModelsBody&) {
  const Patterns stale = stale_patterns(patterns, keys);
  Patterns kept;
  std::ranges::copy_if(patterns, std::back_inserter(kept),
                       [&](const auto& pattern) { return !std::ranges::count(stale, pattern); });
  return kept;
}

Patterns switch_models(const Patterns& patterns, const ModelKeys& keys, const EnabledModelsBody& body) {
  auto selected = apply_model_patterns(patterns, keys);
  for (const std::string& key :
       body.provider ? keys_of_provider(keys, *body.provider) : body.refs.value_or(ModelKeys()))
    if (!body.enabled.value_or(true))
      selected.erase(key);
    else if (std::ranges::count(keys, key))
      selected.insert(key);
  return render_enabled_models(selected, keys, patterns);
}

Patterns follow_renames(const Patterns& patterns, const ModelKeys& keys, const EnabledModelsBody& body) {
  if (patterns.empty()) return {};
  Patterns followed;
  for (const std::string& pattern : patterns) {
    std::string text = renamed(body.model_renames, pattern);
    if (const size_t slash = text.find('/'); slash != std::string::npos)
      text = renamed(body.renames, text.substr(0, slash)) + text.substr(slash);
    followed.push_back(std::move(text));
  }
  for (const std::string& provider : body.fully_enabled)
    for (std::string& key : keys_of_provider(keys, renamed(body.renames, provider)))
      if (!std::ranges::count(followed, key)) followed.push_back(std::move(key));
  // Once every model had been switched off. That would still hide what has come now.
  if (followed.size() > patterns.size()) std::erase(followed, "!*");
  return followed;
}

struct EnabledModelsEdit {
  std::string_view op;
  Patterns (*apply)(const Patterns& patterns, const ModelKeys& keys, const EnabledModelsBody& body);
};
constexpr EnabledModelsEdit enabled_models_edits[] = {
    {"clear", enable_all},       {"prune", drop_stale},      {"models", switch_models},
    {"provider", switch_models}, {"resync", follow_renames},
};

http::Response put_enabled_models(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<EnabledModelsBody>(request));
  const auto edit = std::ranges::find(enabled_models_edits, body.op.value_or(""), &EnabledModelsEdit::op);
  if (edit == std::end(enabled_models_edits)) return json_error_response(400, "Invalid op");
  const ModelKeys keys = keys_of(state.model_lists.get(state.paths)->all);
  const auto changed = change_enabled_models(
      state.paths, [&](const Patterns& patterns) { return edit->apply(patterns, keys, body); });
  if (!changed) return internal_error_response(changed.error());
  state.model_lists.invalidate();
  return json_response(enabled_models_view(state));
}

struct RefreshBody {
  std::optional<std::string> provider;
  bool only = false;  // no other provider's list may change
  static const FieldList fields;
};
constexpr Field refresh_body_fields[]{
    field<&RefreshBody::provider>("provider"),
    field<&RefreshBody::only>("only", Presence::defaulted),
};
constexpr FieldList RefreshBody::fields = refresh_body_fields;

struct Refreshed {
  bool changed;
  size_t models;
};

Result<Refreshed> refresh_from_provider(AppState& state, const std::string& provider,
                                        const CancelToken& cancel) {
  const auto connection = provider_connection(state.paths, provider, cancel);
  if (!connection) return fail("no credential or model endpoint for this provider");
  const auto models = TRY(fetch_provider_models(*connection, cancel));
  const auto changed = store_discovered_models(state.paths, provider, *connection, models);
  if (!changed) {
    log_warn("corvid::routes::models", "storing the provider's models failed",
             {{"error", changed.error().message}});
    return std::unexpected(changed.error());
  }
  return Refreshed{*changed, models.size()};
}

http::Response refresh_models(AppState& state, http::Request& request) {
  RefreshBody body;
  if (request.headers.has("Content-Type")) body = TRY_OR_ANSWER(http::read_body<RefreshBody>(request));
  const auto refuse = [](std::string_view reason) {
    return json_response({{"completed", false}, {"changed", false}, {"reason", reason}});
  };
  if (std::getenv("NIMBO_OFFLINE")) return refuse("offline");

  std::string provider_failure = "-";
  const std::string provider(trim(body.provider.value_or("")));
  if (!provider.empty()) {
    const auto refreshed = refresh_from_provider(state, provider, request.gone);
    if (refreshed) {
      state.model_lists.invalidate();
      return json_response({{"completed", true},
                            {"changed", refreshed->changed},
                            {"source", "provider"},
                            {"models", refreshed->models}});
    }
    provider_failure = refreshed.error().message;
  }
  const bool only = body.only && !provider.empty();
  if (only && has_own_address(load_provider_entries(state.paths), provider)) return refuse("runtime");
  const auto models = state.external_catalog.fetch(request.gone);
  if (!models) {
    log_warn("corvid::routes::models", "model catalog refresh failed",
             {{"error", models.error().message}, {"provider", provider_failure}});
    return refuse("runtime");
  }
  const CatalogModels own = only ? conversation_models_of(**models, provider) : CatalogModels();
  if (only && own.empty()) return refuse("unknown-provider");
  const auto changed = store_imported_models(state.paths, only ? own : **models);
  if (!changed) return internal_error_response(changed.error());
  state.model_lists.invalidate();
  return json_response({{"completed", true}, {"changed", *changed}});
}

http::Response get_models_config(AppState& state, http::Request&) {
  const auto text = read_file(models_json_path(state.paths));
  if (!text && text.error().kind == ErrorKind::not_found) return json_response({{"providers", JsonObject()}});
  if (!text) return internal_error_response(text.error());
  const auto document = parse_json_object_text(*text);
  if (!document || !document->is_object()) return json_error_response(422, "models.json is not valid JSON");
  return json_response(*document);
}

http::Response put_models_config(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  if (!body.is_object()) return json_error_response(400, "Expected a JSON object");
  if (const auto error = check_image_size_limits(body)) return json_error_response(400, *error);
  if (const Json* providers = find_member(body, "providers"); providers && providers->is_object())
    for (const auto& [provider, entry] : providers->get_object())
      if (string_member(entry, "api") == "oauth" && !string_member(entry, "baseUrl"))
        return json_error_response(
            400, fmt::format("Provider {} uses oauth but has no Base URL", std::string_view(provider)));
  const JsonObject earlier = load_provider_entries(state.paths);
  const auto changed = change_json_file(models_json_path(state.paths), [&](JsonObject& document) -> Result<> {
    document = body.get_object();
    return {};
  });
  if (!changed) return internal_error_response(changed.error());
  if (const auto forgotten = forget_outdated_lists(state.paths, earlier); !forgotten)
    log_warn("corvid::routes::models", "old lists of models stay", {{"error", forgotten.error().message}});
  state.model_lists.invalidate();
  return json_response({{"success", true}});
}

struct CatalogQuery {
  std::optional<std::string> text;
  std::optional<std::string> provider;
  std::optional<std::string> base_url;
  std::optional<uint64_t> limit;
  static const FieldList fields;
};
constexpr Field catalog_query_fields[]{
    field<&CatalogQuery::text>("q"),
    field<&CatalogQuery::provider>("provider"),
    field<&CatalogQuery::base_url>("baseUrl"),
    field<&CatalogQuery::limit>("limit"),
};
constexpr FieldList CatalogQuery::fields = catalog_query_fields;

http::Response search_external_catalog(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<CatalogQuery>(request));
  const auto models = state.external_catalog.fetch(request.gone);
  if (!models) return json_error_response(502, models.error().message);
  const auto cut = [](const std::optional<std::string>& text, size_t limit) {
    return std::string(first_chars(text ? *text : "", limit));
  };
  const std::string text = cut(query.text, 120), provider = cut(query.provider, 120);
  return json_response(
      {{"models", to_json(search_catalog_models(**models, text, provider, query.limit.value_or(50)))},
       {"recommendation", recommend_catalog_preset(**models, text, provider, cut(query.base_url, 500))},
       {"source", external_catalog_url()}});
}

/// A provider's settings as they stand in the editor, not yet stored.
struct TrialBody {
  std::optional<std::string> provider_name;
  Json provider;
  Json model;
  bool with_tool = false;  // as the agent's own requests are
  static const FieldList fields;
};
constexpr Field trial_body_fields[]{
    field<&TrialBody::provider_name>("providerName"),
    field<&TrialBody::provider>("provider", Presence::defaulted),
    field<&TrialBody::model>("model", Presence::defaulted),
    field<&TrialBody::with_tool>("withTool", Presence::defaulted),
};
constexpr FieldList TrialBody::fields = trial_body_fields;

ProviderConnection trial_connection(const Json& provider, const CancelToken& cancel) {
  const auto key = string_member(provider, "apiKey");
  return {.api = std::string(string_member(provider, "api").value_or(model_api::openai_completions)),
          .base_url = resolve_base_url(string_member(provider, "baseUrl").value_or("")),
          .key = key ? resolve_api_key_value(*key, cancel) : std::nullopt};
}

http::Response discover_provider_models(AppState&, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<TrialBody>(request));
  if (!body.provider_name) return json_error_response(400, "providerName is required");
  if (string_member(body.provider, "baseUrl").value_or("").empty())
    return json_error_response(400, "Base URL is required");
  auto listing = fetch_model_listing(trial_connection(body.provider, request.gone), request.gone);
  if (!listing) return json_error_response(502, listing.error().message);
  return json_response({{"listing", std::move(listing->answer)}, {"endpoint", listing->endpoint}});
}

http::Response test_provider_connection(AppState&, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<TrialBody>(request));
  if (!body.provider_name) return json_error_response(400, "providerName is required");
  const auto model = string_member(body.model, "id");
  if (!model) return json_error_response(400, "Model ID is required");
  if (string_member(body.provider, "baseUrl").value_or("").empty())
    return json_error_response(400, "Base URL is required");
  const auto refuse = [](std::string_view error) { return json_response({{"ok", false}, {"error", error}}); };
  const ProviderConnection connection = trial_connection(body.provider, request.gone);
  if (!connection.key) return refuse(fmt::format("No API key found for \"{}\"", *body.provider_name));
  const auto test = test_model(connection, {.model = *model, .with_tool = body.with_tool}, request.gone);
  return test ? json_response(*test) : refuse(test.error().message);
}

struct ProviderUsageBody {
  std::optional<std::string> provider_id;
  static const FieldList fields;
};
constexpr Field provider_usage_body_fields[]{field<&ProviderUsageBody::provider_id>("providerId")};
constexpr FieldList ProviderUsageBody::fields = provider_usage_body_fields;

// The key that was saved for the provider, and no other.
std::optional<std::string> saved_key(const AgentPaths& paths, std::string_view provider,
                                     const CancelToken& cancel) {
  const JsonObject credentials = load_credentials(paths);
  const Json* credential = credentials.if_contains(provider);
  const auto text = credential ? string_member(*credential, "key") : std::nullopt;
  return text ? resolve_api_key_value(*text, cancel) : std::nullopt;
}

http::Response query_provider_usage(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<ProviderUsageBody>(request));
  if (!body.provider_id || !publishes_usage(*body.provider_id))
    return json_error_response(400, "Unsupported provider");
  const auto answer = [&](std::string_view status, std::string_view key, Json value) {
    return json_response({{"providerId", *body.provider_id}, {"status", status}, {key, std::move(value)}});
  };
  const auto key = saved_key(state.paths, *body.provider_id, request.gone);
  if (!key || key->empty())
    return answer("auth-unavailable", "message", "Connect this provider before querying usage.");
  const auto report = fetch_provider_usage(state.paths, *body.provider_id, *key, request.gone);
  if (!report) return answer("query-failed", "message", "The provider usage query failed.");
  return answer("ready", "report", to_json(*report));
}

constexpr Route rows[] = {
    {"GET", "/api/models", get_models},
    {"PUT", "/api/models/default", put_default_model},
    {"GET", "/api/models/enabled", get_enabled_models},
    {"PUT", "/api/models/enabled", put_enabled_models},
    {"POST", "/api/models/refresh", refresh_models},
    {"GET", "/api/models-config", get_models_config},
    {"PUT", "/api/models-config", put_models_config},
    {"GET", "/api/models-config/catalog", search_external_catalog},
    {"POST", "/api/models-config/discover", discover_provider_models},
    {"POST", "/api/models-config/test", test_provider_connection},
    {"POST", "/api/provider-usage/query", query_provider_usage},
};

}  // namespace

const std::span<const Route> models_routes = rows;

}  // namespace corvid::server
