#include "core/models/external_catalog.h"

#include <algorithm>

#include "base/text.h"
#include "base/version.h"
#include "http/client.h"
#include "os/env_text.h"

namespace corvid {

constexpr Field catalog_prices_fields[]{
    field<&CatalogPrices::input>("input", Presence::or_null),
    field<&CatalogPrices::output>("output", Presence::or_null),
    field<&CatalogPrices::cache_read>("cacheRead", Presence::or_null),
    field<&CatalogPrices::cache_write>("cacheWrite", Presence::or_null),
};
constexpr FieldList CatalogPrices::fields = catalog_prices_fields;

constexpr Field catalog_model_fields[]{
    field<&CatalogModel::key>("key"),
    field<&CatalogModel::provider>("provider"),
    field<&CatalogModel::provider_name>("providerName"),
    field<&CatalogModel::id>("id"),
    field<&CatalogModel::name>("name"),
    field<&CatalogModel::cost>("cost"),
    field<&CatalogModel::provider_base_url>("providerBaseUrl"),
    field<&CatalogModel::reasoning>("reasoning"),
    field<&CatalogModel::input>("input", Presence::skip_if_empty),
    field<&CatalogModel::context_window>("contextWindow"),
    field<&CatalogModel::max_tokens>("maxTokens"),
};
constexpr FieldList CatalogModel::fields = catalog_model_fields;

namespace {

const Json* find_path(const Json& json, std::string_view path) {
  boost::system::error_code missing;
  return json.find_pointer(path, missing);
}

std::string text_or(const Json& json, std::string_view key, std::string_view otherwise) {
  const auto text = trim(string_member(json, key).value_or(""));
  return std::string(text.empty() ? otherwise : text);
}

std::optional<double> price(const Json& model, std::string_view path) {
  const Json* value = find_path(model, path);
  if (!value || !value->is_number() || value->to_number<double>() < 0) return std::nullopt;
  return value->to_number<double>() + 0.0;  // -0 becomes 0
}

std::optional<uint64_t> limit(const Json& model, std::string_view path) {
  const Json* value = find_path(model, path);
  if (!value || !value->is_int64() || value->get_int64() <= 0) return std::nullopt;
  return value->get_int64();
}

std::vector<std::string> input_kinds(const Json& model) {
  std::vector<std::string> kinds;
  const Json* list = find_path(model, "/modalities/input");
  if (!list || !list->is_array()) return kinds;
  for (const Json& item : list->get_array()) {
    const std::string kind = item.is_string() ? to_lower_ascii(trim(item.get_string())) : "";
    if ((kind == "text" || kind == "image") && !std::ranges::count(kinds, kind)) kinds.push_back(kind);
  }
  return kinds;
}

void import_provider(CatalogModels& models, std::string_view id, const Json& provider) {
  const Json* list = find_member(provider, "models");
  if (!list || !list->is_object()) return;
  const std::string name = text_or(provider, "name", id), address = text_or(provider, "api", "");
  for (const auto& [key, entry] : list->get_object()) {
    CatalogModel model{.provider = std::string(id), .provider_name = name, .id = text_or(entry, "id", key)};
    if (!entry.is_object() || model.id.empty()) continue;
    model.key = model_key(id, model.id);
    model.name = text_or(entry, "name", model.id);
    model.cost = {price(entry, "/cost/input"), price(entry, "/cost/output"), price(entry, "/cost/cache_read"),
                  price(entry, "/cost/cache_write")};
    if (!address.empty()) model.provider_base_url = address;
    if (const Json* reasoning = find_member(entry, "reasoning"); reasoning && reasoning->is_bool())
      model.reasoning = reasoning->get_bool();
    model.input = input_kinds(entry);
    model.context_window = limit(entry, "/limit/context");
    model.max_tokens = limit(entry, "/limit/output");
    models.push_back(std::move(model));
  }
}

Result<CatalogModels> download(const CancelToken& cancel) {
  const std::string url = external_catalog_url();
  http::ClientRequest request{
      .url = url,
      .headers = {{"Accept", "application/json"}, {"User-Agent", fmt::format("corvid/{}", version)}},
      .connect_timeout = std::chrono::seconds(15),
      .request_timeout = std::chrono::seconds(60),
      .total_timeout = std::chrono::minutes(5),
      .follow_redirects = true};
  auto response = http::send(std::move(request), cancel);
  if (!response) return fail("cannot reach {}: {}", url, response.error().message);
  if (response->status() < 200 || response->status() > 299)
    return fail("{} returned HTTP {}", url, response->status());
  const auto body = response->read_all(64 << 20);
  if (!body) return fail("cannot read {}: {}", url, body.error().message);
  const auto document = parse_json(*body);
  if (!document)
    return fail("{} sent {} bytes of {} that are not JSON: {} (starts with {})", url, body->size(),
                response->headers().find_text("Content-Type").value_or("unknown"), document.error().message,
                collapse_whitespace(to_utf8(body->substr(0, 120))));
  CatalogModels models = import_catalog_models(*document);
  if (models.empty()) return fail("{} returned an empty catalog", url);
  return models;
}

}  // namespace

CatalogModels import_catalog_models(const Json& document) {
  CatalogModels models;
  if (!document.is_object()) return models;
  for (const auto& [id, provider] : document.get_object()) import_provider(models, id, provider);
  return models;
}

std::string external_catalog_url() {
  for (const char* variable : {"NIMBO_MODELS_DEV_URL", "NIMBO_TALLOW_URL"})
    if (const auto url = env_text(variable); url && !trim(*url).empty()) return *url;
  return "https://models.dev/api.json";
}

Result<std::shared_ptr<const CatalogModels>> ExternalCatalog::fetch(const CancelToken& cancel) {
  using Clock = std::chrono::steady_clock;
  const State known = state_.with([](const State& state) { return state; });
  if (known.models && Clock::now() - known.fetched_at < std::chrono::hours(1)) return known.models;
  CatalogModels downloaded = TRY(download(cancel));
  const auto models = std::make_shared<const CatalogModels>(std::move(downloaded));
  state_.with([&](State& state) { state = {models, Clock::now()}; });
  return models;
}

}  // namespace corvid
